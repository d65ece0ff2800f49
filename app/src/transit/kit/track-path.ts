import { distancesAlong, type PlanPoint } from '../../core/plan';
import type { TrackPoint, TrackRange, TrackStop } from './network-data';

/** A track below this height counts as underground. */
const UNDERGROUND_BELOW_M = -0.5;

export type TrackRecord = {
  points: readonly Readonly<TrackPoint>[];
  stations?: Record<string, TrackStop>;
  references?: Record<string, TrackStop>;
  tunnel_ranges?: readonly TrackRange[];
  visible_range?: TrackRange;
  piers?: readonly number[] | undefined;
};

/** A path on which vehicles can be placed. */
export type SampledPath = {
  length: number;
  /** Returns the point at `distance`, clamped to the path's ends. Per-frame code passes `into` to avoid allocations. */
  sample(distance: number, into?: TrackPoint): TrackPoint;
};

export type TrackPath<Source extends TrackRecord = TrackRecord> = Source &
  SampledPath & {
    /** Horizontal distance from the path's start to each of its points. */
    distances: number[];
    isUnderground(distance: number): boolean;
    /** Returns a station's distance along the path. */
    anchor(stationId: string): number | undefined;
  };

export const toPlan = (points: readonly Readonly<TrackPoint>[]): PlanPoint[] => points.map(([x, , z]) => [x, z]);

export function createTrackPath<Source extends TrackRecord>(record: Source): TrackPath<Source> {
  const { points, stations, references, tunnel_ranges: tunnels = [] } = record;
  const distances = distancesAlong(toPlan(points));
  const length = distances[distances.length - 1];
  const probe: TrackPoint = [0, 0, 0];

  function sample(distance: number, into: TrackPoint = [0, 0, 0]): TrackPoint {
    const along = Math.max(0, Math.min(length, distance));
    let low = 0;
    let high = points.length - 1;
    while (high - low > 1) {
      const middle = (low + high) >> 1;
      if (distances[middle] <= along) low = middle;
      else high = middle;
    }
    const from = points[low];
    const to = points[high];
    const share = (along - distances[low]) / (distances[high] - distances[low] || 1);
    into[0] = from[0] + (to[0] - from[0]) * share;
    into[1] = from[1] + (to[1] - from[1]) * share;
    into[2] = from[2] + (to[2] - from[2]) * share;
    return into;
  }

  function isUnderground(distance: number): boolean {
    for (let i = 0; i < tunnels.length; i++) if (distance >= tunnels[i][0] && distance <= tunnels[i][1]) return true;
    return sample(distance, probe)[1] < UNDERGROUND_BELOW_M;
  }

  // A Map, because reading a fractional number from an object allocates memory, and every frame reads these.
  const stationDistances = new Map<string, number>();
  for (const stops of [stations, references]) for (const id in stops) stationDistances.set(id, stops[id].distance);
  const distanceOfStation = (stationId: string) => stationDistances.get(stationId);

  return { ...record, distances, length, sample, isUnderground, anchor: distanceOfStation };
}

const SIMPLIFY = { toleranceM: 0.04, maxSkipped: 24 };

/** Simplifies a track for drawing: leaves out points that lie on a straight line between their neighbours. */
export function simplifyTrack({ points, distances }: TrackPath): TrackPoint[] {
  function isStraight(from: number, to: number): boolean {
    for (let i = from + 1; i < to; i++) {
      const share = (distances[i] - distances[from]) / (distances[to] - distances[from] || 1);
      for (let axis = 0; axis < 3; axis++) {
        const onChord = points[from][axis] + (points[to][axis] - points[from][axis]) * share;
        if (Math.abs(points[i][axis] - onChord) > SIMPLIFY.toleranceM) return false;
      }
    }
    return true;
  }
  const keptIndices = [0];
  for (let i = 2; i < points.length; i++) {
    const from = keptIndices[keptIndices.length - 1];
    if (i - from > SIMPLIFY.maxSkipped || !isStraight(from, i)) keptIndices.push(i - 1);
  }
  return [...keptIndices, points.length - 1].map((i) => [...points[i]]);
}

/**
 * Finds the point of a track that is horizontally nearest to a given point, the first one if several are equally near.
 * `distance` is measured between the two points, `at` along the track from its start.
 */
export function nearestTrackPoint(
  { points, distances }: Pick<TrackPath, 'points' | 'distances'>,
  [x, , z]: Readonly<TrackPoint>,
): { distance: number; at: number; point: TrackPoint } {
  let nearestSquared = Infinity;
  let segmentEnd = 1;
  let share = 0;
  for (let i = 1; i < points.length; i++) {
    const from = points[i - 1];
    const dx = points[i][0] - from[0];
    const dz = points[i][2] - from[2];
    const projectedShare = Math.max(
      0,
      Math.min(1, ((x - from[0]) * dx + (z - from[2]) * dz) / (dx * dx + dz * dz || 1)),
    );
    const squared = (from[0] + dx * projectedShare - x) ** 2 + (from[2] + dz * projectedShare - z) ** 2;
    if (squared < nearestSquared) {
      nearestSquared = squared;
      segmentEnd = i;
      share = projectedShare;
    }
  }
  const at = distances[segmentEnd - 1] + (distances[segmentEnd] - distances[segmentEnd - 1]) * share;
  return {
    distance: Math.sqrt(nearestSquared),
    at,
    point: lerpPoint(points[segmentEnd - 1], points[segmentEnd], share),
  };
}

export const lerpPoint = (from: Readonly<TrackPoint>, to: Readonly<TrackPoint>, share: number): TrackPoint => [
  from[0] + (to[0] - from[0]) * share,
  from[1] + (to[1] - from[1]) * share,
  from[2] + (to[2] - from[2]) * share,
];

const behind: TrackPoint = [0, 0, 0];
const ahead: TrackPoint = [0, 0, 0];

/** Returns the yaw that turns +x along the path, measured between the points `reachM` before and after `distance`. */
export function trackYaw(path: SampledPath, distance: number, reachM = 1): number {
  path.sample(distance - reachM, behind);
  path.sample(distance + reachM, ahead);
  return -Math.atan2(ahead[2] - behind[2], ahead[0] - behind[0]);
}

/**
 * Returns the fraction of a run's length that a train has covered after the fraction `progress` of the run's time. The
 * train accelerates during the first fraction `ramp` of the time, and brakes during the last.
 */
export function easeProgress(progress: number, ramp: number): number {
  const scale = 2 * ramp * (1 - ramp);
  if (progress < ramp) return progress ** 2 / scale;
  if (progress > 1 - ramp) return 1 - (1 - progress) ** 2 / scale;
  return (progress - ramp / 2) / (1 - ramp);
}

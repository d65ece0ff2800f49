import type { TrackPoint, TrackRange, TrackStop } from './network-data';

/** What lies deeper than this is under the ground. */
export const UNDERGROUND_BELOW_M = -0.5;

export type TrackRecord = {
  points: readonly Readonly<TrackPoint>[];
  stations?: Record<string, TrackStop>;
  references?: Record<string, TrackStop>;
  tunnel_ranges?: readonly TrackRange[];
  visible_range?: TrackRange;
};

/** Anything that a vehicle can be placed on. */
export type SampledPath = {
  length: number;
  /** The point so far along, held to the path's ends. Code that runs every frame hands in `into`. */
  sample(distance: number, into?: TrackPoint): TrackPoint;
};

export type TrackPath<Source extends TrackRecord = TrackRecord> = Source &
  SampledPath & {
    /** For each point, the way to it in plan; heights do not count. */
    distances: number[];
    isUnderground(distance: number): boolean;
    /** Where a station lies along the path. */
    anchor(stationId: string): number | undefined;
  };

export function createTrackPath<Source extends TrackRecord>(record: Source): TrackPath<Source> {
  const { points, stations, references, tunnel_ranges: tunnels = [] } = record;
  const distances = [0];
  for (let i = 1; i < points.length; i++) {
    distances.push(distances[i - 1] + Math.hypot(points[i][0] - points[i - 1][0], points[i][2] - points[i - 1][2]));
  }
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

  const anchor = (stationId: string) => references?.[stationId]?.distance ?? stations?.[stationId]?.distance;

  return { ...record, distances, length, sample, isUnderground, anchor };
}

const behind: TrackPoint = [0, 0, 0];
const ahead: TrackPoint = [0, 0, 0];

/** The yaw of something whose +x points along the path, judged from `reachM` before to `reachM` after. */
export function trackYaw(path: SampledPath, distance: number, reachM = 1): number {
  path.sample(distance - reachM, behind);
  path.sample(distance + reachM, ahead);
  return -Math.atan2(ahead[2] - behind[2], ahead[0] - behind[0]);
}

/** The share of a way that is done at `progress` of its time, when `ramp` of that goes on starting and on braking. */
export function easeRun(progress: number, ramp: number): number {
  const scale = 2 * ramp * (1 - ramp);
  if (progress < ramp) return progress ** 2 / scale;
  if (progress > 1 - ramp) return 1 - (1 - progress) ** 2 / scale;
  return (progress - ramp / 2) / (1 - ramp);
}

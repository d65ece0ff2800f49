import {
  boundsOf,
  distance,
  distancesAlong,
  lerpPlanPoint,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  pointAlongPolyline,
  polylineLength,
} from '../../app/src/core/plan';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { round2, roundPoint } from '../lib/plan';
import { indexRings } from '../surroundings/land-use';
import { findCrossing } from './taxi-network';

// Elevations of roads on viaducts and under taxiways, in metres from the ground, and the slope of the ramps.
const VIADUCT_M = 6.5;
const UNDERPASS_M = -6.2;
const SLOPE = 0.06;
const JUNCTION_M = 7; // at both ends, a ramp is level across the width of the road that it meets
const RAMP_M = VIADUCT_M / SLOPE + 2 * JUNCTION_M;
// the steepest allowed ramp, which is used if a longer one would cross a junction
const MIN_RAMP_M = VIADUCT_M / 0.12 + 2 * JUNCTION_M;
const STEP_M = 12;
const RAMP_STEP_M = 6;

/**
 * Raises the bridges that cross other roads, and adds ramps to the roads that are connected to them. A ramp ends at a
 * junction if that is far enough away, because it would otherwise be a hump in the road there. Bridges over brooks stay
 * at ground level.
 */
export function liftBridges(roads: readonly RoadSegment[]): RoadSegment[] {
  const overRoads = findOverpasses(roads);
  const onViaducts: string[] = [];
  const neighbours = new Map<string, { key: string; length: number }[]>();
  for (const road of roads) {
    const keys = road.points.map(String);
    keys.forEach((key, index) => {
      if (index) {
        const length = distance(road.points[index - 1], road.points[index]);
        link(neighbours, keys[index - 1], key, length);
        link(neighbours, key, keys[index - 1], length);
      }
      if (overRoads.has(road)) onViaducts.push(key);
    });
  }
  const isJunction = (key: string) => new Set(neighbours.get(key)?.map((next) => next.key)).size > 2;
  const isRampEnd = (key: string, distanceM: number) => distanceM >= MIN_RAMP_M && isJunction(key);
  const metresFromViaduct = measureDistances(neighbours, onViaducts, isRampEnd);
  const rampEnds = [...metresFromViaduct].filter(([key, distanceM]) => isRampEnd(key, distanceM)).map(([key]) => key);
  const metresFromRampEnd = measureDistances(neighbours, rampEnds, (key) => !metresFromViaduct.has(key));

  const rampPositionOf = (point: PlanPoint): RampPosition => {
    const fromViaductM = metresFromViaduct.get(String(point)) ?? RAMP_M;
    return { fromViaductM, length: Math.min(RAMP_M, fromViaductM + (metresFromRampEnd.get(String(point)) ?? RAMP_M)) };
  };
  return roads.map((road) => {
    if (road.tunnel) return road;
    if (overRoads.has(road)) return { ...road, elevations: road.points.map(() => VIADUCT_M) };
    const rampPositions = road.points.map(rampPositionOf);
    return rampPositions.every(({ fromViaductM, length }) => fromViaductM >= length)
      ? road
      : addRampElevations(road, rampPositions);
  });
}

/**
 * Returns the distances along roads from the nearest of `starts`, for all points within the length of a ramp. Does not
 * continue beyond points for which `shouldStopAt` is true.
 */
function measureDistances(
  neighbours: ReadonlyMap<string, readonly { key: string; length: number }[]>,
  starts: readonly string[],
  shouldStopAt: (key: string, distanceM: number) => boolean,
): Map<string, number> {
  const distances = new Map<string, number>();
  const queue = starts.map((key) => ({ key, away: 0 }));
  while (queue.length) {
    const { key, away } = queue.shift()!;
    if (away >= (distances.get(key) ?? RAMP_M)) continue;
    distances.set(key, away);
    if (away > 0 && shouldStopAt(key, away)) continue;
    for (const next of neighbours.get(key) ?? []) queue.push({ key: next.key, away: away + next.length });
  }
  return distances;
}

/** A position on a ramp: the distance from its viaduct, and the length of the whole ramp. */
type RampPosition = { fromViaductM: number; length: number };

function elevationOnRamp({ fromViaductM, length }: RampPosition, furtherM = 0): number {
  const toFoot = length - JUNCTION_M - fromViaductM - furtherM;
  return VIADUCT_M * Math.min(Math.max(toFoot / (length - 2 * JUNCTION_M), 0), 1);
}

/** Adds elevations to a road near a viaduct, and points that are close enough for its slope. */
function addRampElevations(road: RoadSegment, rampPositions: readonly RampPosition[]): RoadSegment {
  const points: PlanPoint[] = [road.points[0]];
  const elevations = [round2(elevationOnRamp(rampPositions[0]))];
  for (let index = 1; index < road.points.length; index++) {
    const [from, to] = [road.points[index - 1], road.points[index]];
    const [previous, next] = [rampPositions[index - 1], rampPositions[index]];
    const length = distance(from, to);
    const steps = elevationOnRamp(previous) + elevationOnRamp(next) > 0 ? Math.ceil(length / RAMP_STEP_M) : 1;
    for (let step = 1; step <= steps; step++) {
      const share = step / steps;
      points.push(step === steps ? to : roundPoint(lerpPlanPoint(from, to, share)));
      elevations.push(
        round2(Math.max(elevationOnRamp(previous, length * share), elevationOnRamp(next, length * (1 - share)))),
      );
    }
  }
  return { ...road, points, elevations };
}

function link(
  neighbours: Map<string, { key: string; length: number }[]>,
  from: string,
  to: string,
  length: number,
): void {
  const known = neighbours.get(from);
  if (known) known.push({ key: to, length });
  else neighbours.set(from, [{ key: to, length }]);
}

/** Returns the bridges that cross another road, other than at a common end. */
function findOverpasses(roads: readonly RoadSegment[]): Set<RoadSegment> {
  const segments = roads.flatMap((road) =>
    road.tunnel ? [] : road.points.slice(1).map((to, index) => ({ road, from: road.points[index], to })),
  );
  const index = indexRings(segments.map(({ from, to }) => [from, to]));
  const overpasses = new Set<RoadSegment>();
  for (const { road, from, to } of segments) {
    if (!road.bridge || overpasses.has(road)) continue;
    const [minX, maxX, minZ, maxZ] = boundsOf([from, to]);
    for (const found of index.search(minX, minZ, maxX, maxZ)) {
      const below = segments[found];
      const crossing = below.road.bridge ? null : findCrossing(from, to, below.from, below.to);
      const isCommonEnd = crossing && [below.from, below.to, from, to].some((end) => distance(end, crossing) <= 0.5);
      if (crossing && !isCommonEnd) overpasses.add(road);
    }
  }
  return overpasses;
}

export type Underpass = {
  /** One point on the road for each taxiway above it. */
  under: Polyline;
  /** Half the length of each covered piece, in metres. */
  halfCover: number;
  /** Ids of the covered pieces, in the order of the road. */
  ids: readonly string[];
};

/**
 * Lowers the road that passes under the given points. If it is too short for its ramps, the roads that continue it
 * become part of it.
 */
export function sinkUnderpass(roads: readonly RoadSegment[], underpass: Underpass, name: string): RoadSegment[] {
  const road = roads.find(
    (candidate) =>
      candidate.name === name &&
      underpass.under.every((point) => nearestPointOnPolyline(candidate.points, point).distance < MAX_DISTANCE_M),
  );
  if (!road) throw new Error(`No road ${name} passes ${underpass.under.join(' and ')}`);
  const others = roads.filter((candidate) => candidate !== road);
  const extendStart = (line: Polyline): Polyline => {
    if (distanceBefore(line, underpass) >= -UNDERPASS_M / SLOPE + underpass.halfCover) return line;
    const next = findContinuation(line, others);
    if (!next) return line;
    others.splice(others.indexOf(next.road), 1);
    return extendStart([...next.points.slice(0, -1), ...line]);
  };
  const extendEnd = (line: Polyline): Polyline => extendStart(line.toReversed()).toReversed();
  const points = extendEnd(extendStart(road.points));
  return [...others, ...sinkRoad({ ...road, points }, underpass)];
}

const MAX_DISTANCE_M = 15;

function distanceBefore(points: Polyline, { under }: Underpass): number {
  return Math.min(...under.map((point) => nearestPointOnPolyline(points, point).along));
}

/** Returns the road that ends at the start of a line and continues it most directly. */
function findContinuation(line: Polyline, roads: readonly RoadSegment[]) {
  let best: { road: RoadSegment; points: Polyline; straightness: number } | null = null;
  for (const road of roads) {
    if (road.elevations) continue;
    for (const points of [road.points, [...road.points].reverse()]) {
      const end = points[points.length - 1];
      if (distance(end, line[0]) > 0.02) continue;
      const previous = points[points.length - 2];
      const lengths = distance(previous, end) * distance(line[0], line[1]);
      const straightness =
        ((end[0] - previous[0]) * (line[1][0] - line[0][0]) + (end[1] - previous[1]) * (line[1][1] - line[0][1])) /
        lengths;
      if (straightness > 0.7 && (!best || straightness > best.straightness)) best = { road, points, straightness };
    }
  }
  return best;
}

/** Splits a road that passes under taxiways into ramps, open cuttings and covered pieces. */
function sinkRoad(road: RoadSegment, { under, halfCover, ids }: Underpass): RoadSegment[] {
  const length = polylineLength(road.points);
  const covers = under
    .map((point) => nearestPointOnPolyline(road.points, point).along)
    .sort((left, right) => left - right)
    .map((along) => [Math.max(along - halfCover, 0), Math.min(along + halfCover, length)]);
  const rampM = -UNDERPASS_M / SLOPE;
  const [firstCover] = covers;
  const lastCover = covers[covers.length - 1];
  const levelAt = (along: number) => {
    const beyond = Math.max(firstCover[0] - along, along - lastCover[1], 0);
    return round2(Math.min(UNDERPASS_M + SLOPE * beyond, 0));
  };
  const cuts = [0, firstCover[0] - rampM, ...covers.flat(), lastCover[1] + rampM, length].filter(
    (cut) => cut >= 0 && cut <= length,
  );
  const pieces: RoadSegment[] = [];
  let nextId = 0;
  for (let index = 1; index < cuts.length; index++) {
    const [from, to] = [cuts[index - 1], cuts[index]];
    if (to - from < 0.5) continue;
    const points = slicePolyline(road.points, from, to);
    const { tunnel: _, layer: __, ...open } = road;
    const isCovered = covers.some(([start, end]) => start === from && end === to);
    const elevations = points.map((point) => levelAt(nearestPointOnPolyline(road.points, point).along));
    pieces.push({
      ...open,
      id: isCovered ? ids[nextId++] : `${road.id}:${index}`,
      points,
      ...(elevations.some((level) => level < 0) && { elevations }),
      ...(isCovered && { buried: true, tunnel: true, layer: '-1' }),
    });
  }
  return pieces;
}

/** Returns the part of a line between two distances along it, with a point at least every 12 m. */
function slicePolyline(line: Polyline, from: number, to: number): Polyline {
  const positions = new Set([from, to]);
  for (let along = from + STEP_M; along < to - 1; along += STEP_M) positions.add(along);
  const distances = distancesAlong(line);
  for (const along of distances) if (along > from + 0.5 && along < to - 0.5) positions.add(along);
  return [...positions]
    .sort((left, right) => left - right)
    .map((along) => roundPoint(pointAlongPolyline(line, along, distances).point));
}

import { MathUtils } from 'three';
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
  segmentsOf,
} from '../../app/src/core/plan';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { neighboursByPoint } from '../lib/lines';
import { round2, roundPoint } from '../lib/plan';
import { indexRings } from '../surroundings/land-use';
import { measureRoadDistances } from './road-distances';
import { findCrossing } from './taxi-network';

// Elevations of roads on viaducts and under taxiways, in metres from the ground, and the slope of the ramps.
const VIADUCT_M = 6.5;
const UNDERPASS_M = -6.2;
const SLOPE = 0.06;
const UNDERPASS_RAMP_M = -UNDERPASS_M / SLOPE;
const JUNCTION_M = 7; // at both ends, a ramp is level across the width of the road that it meets
const RAMP_M = VIADUCT_M / SLOPE + 2 * JUNCTION_M;
// the steepest allowed ramp, which is used if a longer one would cross a junction
const MIN_RAMP_M = VIADUCT_M / 0.12 + 2 * JUNCTION_M;
const STEP_M = 12;
const MIN_PIECE_M = 0.5; // shorter pieces of a lowered road are rounding errors
const RAMP_STEP_M = 6;

/**
 * Raises the bridges that cross other roads, and adds ramps to the roads that are connected to them. A ramp ends at the
 * first junction that is far enough from the bridge. If it continued, the crossing road would have a hump. Bridges over
 * brooks stay at ground level.
 */
export function liftBridges(roads: readonly RoadSegment[]): RoadSegment[] {
  const viaducts = findOverpasses(roads);
  const findRampPosition = createRampPositionLookup(roads, viaducts);
  return roads.map((road) => {
    if (road.tunnel) return road;
    if (viaducts.has(road)) return { ...road, elevations: road.points.map(() => VIADUCT_M) };
    const positions = road.points.map(findRampPosition);
    const isOnRamp = positions.some(({ fromViaductM, rampM }) => fromViaductM < rampM);
    return isOnRamp ? addRampElevations(road, positions) : road;
  });
}

/** A point on a ramp: its distance from the viaduct along the roads, and the length of the whole ramp. */
type RampPosition = { fromViaductM: number; rampM: number };

/** Returns a function that finds a road point's position on a ramp. Beyond all ramps, `fromViaductM` is `rampM`. */
function createRampPositionLookup(roads: readonly RoadSegment[], viaducts: ReadonlySet<RoadSegment>) {
  const neighbours = neighboursByPoint(roads);
  const isJunction = (point: PlanPoint) => new Set(neighbours.get(String(point))?.map(String)).size > 2;
  // A ramp ends at the first junction that is far enough from the viaduct. Without one, its length is `RAMP_M`.
  const isRampEnd = (point: PlanPoint, fromViaductM: number) => fromViaductM >= MIN_RAMP_M && isJunction(point);

  const viaductPoints = roads.filter((road) => viaducts.has(road)).flatMap(({ points }) => points);
  const distancesFromViaduct = measureRoadDistances(neighbours, viaductPoints, RAMP_M, isRampEnd);
  // Measures back from these junctions, because a ramp's length is the sum of both distances.
  const rampEnds = [...distancesFromViaduct.values()].filter(({ point, metres }) => isRampEnd(point, metres));
  const isBeyondRamps = (point: PlanPoint) => !distancesFromViaduct.has(String(point));
  const distancesFromRampEnds = measureRoadDistances(
    neighbours,
    rampEnds.map(({ point }) => point),
    RAMP_M,
    isBeyondRamps,
  );
  return (point: PlanPoint): RampPosition => {
    const fromViaductM = distancesFromViaduct.get(String(point))?.metres ?? RAMP_M;
    const toRampEndM = distancesFromRampEnds.get(String(point))?.metres ?? RAMP_M;
    return { fromViaductM, rampM: Math.min(RAMP_M, fromViaductM + toRampEndM) };
  };
}

/** Returns the height of a ramp at a position. Both ends of a ramp are level. */
function heightOnRamp({ fromViaductM, rampM }: RampPosition): number {
  const toFootM = rampM - JUNCTION_M - fromViaductM;
  return VIADUCT_M * MathUtils.clamp(toFootM / (rampM - 2 * JUNCTION_M), 0, 1);
}

/** Adds elevations to a road near a viaduct, and points that are close enough for its slope. */
function addRampElevations(road: RoadSegment, positions: readonly RampPosition[]): RoadSegment {
  const points: PlanPoint[] = [road.points[0]];
  const elevations = [round2(heightOnRamp(positions[0]))];
  for (let index = 1; index < road.points.length; index++) {
    const [from, to] = [road.points[index - 1], road.points[index]];
    const [start, end] = [positions[index - 1], positions[index]];
    const length = distance(from, to);
    const isFlat = heightOnRamp(start) === 0 && heightOnRamp(end) === 0;
    const steps = isFlat ? 1 : Math.ceil(length / RAMP_STEP_M);
    for (let step = 1; step <= steps; step++) {
      const share = step / steps;
      points.push(step === steps ? to : roundPoint(lerpPlanPoint(from, to, share)));
      // The way to a viaduct can lead over either end of the segment. The shorter way gives the greater height.
      const viaStart = { ...start, fromViaductM: start.fromViaductM + length * share };
      const viaEnd = { ...end, fromViaductM: end.fromViaductM + length * (1 - share) };
      elevations.push(round2(Math.max(heightOnRamp(viaStart), heightOnRamp(viaEnd))));
    }
  }
  return { ...road, points, elevations };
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
  const atStart = extendForRamp(road.points, others, underpass);
  const atEnd = extendForRamp(atStart.line.toReversed(), atStart.otherRoads, underpass);
  return [...atEnd.otherRoads, ...sinkRoad({ ...road, points: atEnd.line.toReversed() }, underpass)];
}

/**
 * Extends a line at its start by the roads that lead there, until the ramp to the first covered piece fits.
 * `otherRoads` are the roads that have not become part of the line.
 */
function extendForRamp(line: Polyline, roads: readonly RoadSegment[], underpass: Underpass) {
  let extended = { line, otherRoads: roads };
  while (distanceBefore(extended.line, underpass) < UNDERPASS_RAMP_M + underpass.halfCover) {
    const previous = findContinuation(extended.line, extended.otherRoads);
    if (!previous) break;
    extended = {
      line: [...previous.points.slice(0, -1), ...extended.line],
      otherRoads: extended.otherRoads.filter((road) => road !== previous.road),
    };
  }
  return extended;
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
    .map((along, index) => ({
      from: Math.max(along - halfCover, 0),
      to: Math.min(along + halfCover, length),
      id: ids[index],
    }));
  const lowFrom = covers[0].from;
  const lowTo = covers[covers.length - 1].to;
  const elevationAt = (point: PlanPoint) => {
    const { along } = nearestPointOnPolyline(road.points, point);
    const upRampM = Math.max(lowFrom - along, along - lowTo, 0);
    return round2(Math.min(UNDERPASS_M + SLOPE * upRampM, 0));
  };
  const rampTops = [lowFrom - UNDERPASS_RAMP_M, lowTo + UNDERPASS_RAMP_M];
  const coverEnds = covers.flatMap(({ from, to }) => [from, to]);
  const cuts = [0, rampTops[0], ...coverEnds, rampTops[1], length].filter((cut) => cut >= 0 && cut <= length);
  const { tunnel: _, layer: __, ...openRoad } = road;
  return segmentsOf(cuts).flatMap(([from, to], index): RoadSegment[] => {
    if (to - from < MIN_PIECE_M) return [];
    const points = slicePolyline(road.points, from, to);
    const elevations = points.map(elevationAt);
    const cover = covers.find((candidate) => candidate.from === from && candidate.to === to);
    return [
      {
        ...openRoad,
        id: cover ? cover.id : `${road.id}:${index + 1}`,
        points,
        ...(elevations.some((elevation) => elevation < 0) && { elevations }),
        ...(cover && { buried: true, tunnel: true, layer: '-1' }),
      },
    ];
  });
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

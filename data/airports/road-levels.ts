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
import { turningAngle } from './surfaces';
import { findCrossing } from './taxi-network';

// Elevations of roads on viaducts and under taxiways, in metres from the ground, and the slope of the ramps.
const VIADUCT_M = 6.5;
const UNDERPASS_M = -6.2;
const SLOPE = 0.06;
const UNDERPASS_RAMP_M = -UNDERPASS_M / SLOPE;
const JUNCTION_M = 7; // at both ends, a ramp is level across the width of the road that it meets
const MAX_RAMP_M = VIADUCT_M / SLOPE + 2 * JUNCTION_M; // length of a ramp that no junction shortens
// the steepest allowed ramp, which is used if a longer one would cross a junction
const MIN_RAMP_M = VIADUCT_M / 0.12 + 2 * JUNCTION_M;
const RAMP_STEP_M = 6; // distance between the points of a ramp to a viaduct
const UNDERPASS_STEP_M = 12; // maximum distance between the points of a road through an underpass
// Where a road is cut into the ramps and the covered parts of an underpass, shorter pieces are rounding errors.
const MIN_PIECE_M = 0.5;

/**
 * Raises viaducts, which are bridges that cross other roads, and adds ramps to the roads that are connected to them. A
 * ramp ends at the first junction that is far enough from the viaduct. If it continued, the crossing road would have a
 * hump. Bridges over brooks stay at ground level.
 */
export function raiseViaducts(roads: readonly RoadSegment[]): RoadSegment[] {
  const viaducts = findViaducts(roads);
  const findRampPosition = createRampPositionLookup(roads, viaducts);
  return roads.map((road) => {
    if (road.tunnel) return road;
    if (viaducts.has(road)) return { ...road, elevations: road.points.map(() => VIADUCT_M) };
    const positions = road.points.map(findRampPosition);
    const isOnRamp = positions.some(({ fromViaductM, rampLengthM }) => fromViaductM < rampLengthM);
    return isOnRamp ? subdivideRamp(road, positions) : road;
  });
}

/**
 * A point on a ramp: its distance from the viaduct along the roads, and the length of the whole ramp. Points beyond all
 * ramps count as the lower end of a ramp, so their two values are equal.
 */
type RampPosition = { fromViaductM: number; rampLengthM: number };

/** Returns a function that finds a road point's position on a ramp. */
function createRampPositionLookup(roads: readonly RoadSegment[], viaducts: ReadonlySet<RoadSegment>) {
  const neighbours = neighboursByPoint(roads);
  const isJunction = (point: PlanPoint) => new Set(neighbours.get(String(point))?.map(String)).size > 2;
  // A ramp ends at the first junction that is far enough from the viaduct. Without one, its length is `MAX_RAMP_M`.
  const isRampEnd = (point: PlanPoint, fromViaductM: number) => fromViaductM >= MIN_RAMP_M && isJunction(point);

  const viaductPoints = roads.filter((road) => viaducts.has(road)).flatMap(({ points }) => points);
  const distancesFromViaduct = measureRoadDistances(neighbours, viaductPoints, MAX_RAMP_M, { shouldStopAt: isRampEnd });
  const isReachedFromViaduct = (point: PlanPoint) => distancesFromViaduct.has(String(point));
  // At each point of a ramp, the distances to the viaduct and to the ramp's end add up to the ramp's length.
  const rampEnds = [...distancesFromViaduct.values()].filter(({ point, metres }) => isRampEnd(point, metres));
  const distancesFromRampEnds = measureRoadDistances(
    neighbours,
    rampEnds.map(({ point }) => point),
    MAX_RAMP_M,
    { shouldStopAt: (point) => !isReachedFromViaduct(point) },
  );
  return (point: PlanPoint): RampPosition => {
    const fromViaductM = distancesFromViaduct.get(String(point))?.metres ?? MAX_RAMP_M;
    const toRampEndM = distancesFromRampEnds.get(String(point))?.metres ?? MAX_RAMP_M;
    return { fromViaductM, rampLengthM: Math.min(MAX_RAMP_M, fromViaductM + toRampEndM) };
  };
}

/** Returns the height of a ramp at a position. The first and the last `JUNCTION_M` metres of a ramp are level. */
function heightOnRamp({ fromViaductM, rampLengthM }: RampPosition): number {
  const toFootM = rampLengthM - JUNCTION_M - fromViaductM;
  return VIADUCT_M * MathUtils.clamp(toFootM / (rampLengthM - 2 * JUNCTION_M), 0, 1);
}

/** Returns the height within a segment of a ramp, at a share of its length. */
function heightWithinSegment(start: RampPosition, end: RampPosition, lengthM: number, share: number): number {
  // The way to a viaduct can lead over either end of the segment. The shorter way gives the greater height.
  const reachedFromStart = { ...start, fromViaductM: start.fromViaductM + lengthM * share };
  const reachedFromEnd = { ...end, fromViaductM: end.fromViaductM + lengthM * (1 - share) };
  return Math.max(heightOnRamp(reachedFromStart), heightOnRamp(reachedFromEnd));
}

/** Adds elevations to a road that climbs to a viaduct, and points between its own, so that the slope is smooth. */
function subdivideRamp(road: RoadSegment, positions: readonly RampPosition[]): RoadSegment {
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
      elevations.push(round2(heightWithinSegment(start, end, length, share)));
    }
  }
  return { ...road, points, elevations };
}

/** Returns the bridges that cross another road, other than at a common end. */
function findViaducts(roads: readonly RoadSegment[]): Set<RoadSegment> {
  const segments = roads.flatMap((road) =>
    road.tunnel ? [] : road.points.slice(1).map((to, index) => ({ road, from: road.points[index], to })),
  );
  const index = indexRings(segments.map(({ from, to }) => [from, to]));
  const viaducts = new Set<RoadSegment>();
  for (const { road, from, to } of segments) {
    if (!road.bridge || viaducts.has(road)) continue;
    const [minX, maxX, minZ, maxZ] = boundsOf([from, to]);
    for (const found of index.search(minX, minZ, maxX, maxZ)) {
      const below = segments[found];
      const crossing = below.road.bridge ? null : findCrossing(from, to, below.from, below.to);
      const isCommonEnd = crossing && [below.from, below.to, from, to].some((end) => distance(end, crossing) <= 0.5);
      if (crossing && !isCommonEnd) viaducts.add(road);
    }
  }
  return viaducts;
}

export type Underpass = {
  /** One point on the road for each taxiway above it. */
  pointsBelowTaxiways: Polyline;
  /** Half the length of each covered piece. */
  halfCoverM: number;
  /** Ids of the covered pieces, in the order of the road. */
  ids: readonly string[];
};

/**
 * Lowers the road with this name that passes under the taxiways. If it is too short for its ramps, the roads that
 * continue it become part of it.
 */
export function sinkUnderpass(roads: readonly RoadSegment[], underpass: Underpass, name: string): RoadSegment[] {
  const road = roads.find(
    (candidate) =>
      candidate.name === name &&
      underpass.pointsBelowTaxiways.every(
        (point) => nearestPointOnPolyline(candidate.points, point).distance < MAX_DISTANCE_M,
      ),
  );
  if (!road) throw new Error(`No road ${name} passes ${underpass.pointsBelowTaxiways.join(' and ')}`);
  const others = roads.filter((candidate) => candidate !== road);
  const withFirstRamp = joinRoadsBeforeUnderpass(road.points, others, underpass);
  // The other ramp is at the line's end, so the line is reversed meanwhile.
  const withBothRamps = joinRoadsBeforeUnderpass(withFirstRamp.line.toReversed(), withFirstRamp.otherRoads, underpass);
  return [...withBothRamps.otherRoads, ...sinkRoad({ ...road, points: withBothRamps.line.toReversed() }, underpass)];
}

/**
 * Extends a line at its start by the roads that lead there, until the ramp to the first covered piece fits.
 * `otherRoads` are the roads that have not become part of the line.
 */
function joinRoadsBeforeUnderpass(line: Polyline, roads: readonly RoadSegment[], underpass: Underpass) {
  let extended = { line, otherRoads: roads };
  while (distanceBefore(extended.line, underpass) < UNDERPASS_RAMP_M + underpass.halfCoverM) {
    const previous = findRoadLeadingInto(extended.line, extended.otherRoads);
    if (!previous) break;
    extended = {
      line: [...previous.points.slice(0, -1), ...extended.line],
      otherRoads: extended.otherRoads.filter((road) => road !== previous.road),
    };
  }
  return extended;
}

const MAX_DISTANCE_M = 15;

/** Returns the distance from a line's start to the first taxiway above it. */
function distanceBefore(line: Polyline, { pointsBelowTaxiways }: Underpass): number {
  return Math.min(...pointsBelowTaxiways.map((point) => nearestPointOnPolyline(line, point).along));
}

const MAX_TURN = Math.acos(0.7); // a road that turns more does not continue another one

/** Returns the road that ends where a line starts. If there are several, it is the one with the smallest turn. */
function findRoadLeadingInto(line: Polyline, roads: readonly RoadSegment[]) {
  let best: { road: RoadSegment; points: Polyline; turn: number } | null = null;
  for (const road of roads) {
    if (road.elevations) continue;
    for (const points of [road.points, [...road.points].reverse()]) {
      const [beforeEnd, end] = points.slice(-2);
      if (distance(end, line[0]) > 0.02) continue;
      const turn = turningAngle(beforeEnd, end, line[1]);
      if (turn < (best?.turn ?? MAX_TURN)) best = { road, points, turn };
    }
  }
  return best;
}

/** Splits a road that passes under taxiways into ramps, open cuttings and covered pieces. */
function sinkRoad(road: RoadSegment, { pointsBelowTaxiways, halfCoverM, ids }: Underpass): RoadSegment[] {
  const length = polylineLength(road.points);
  const covers = pointsBelowTaxiways
    .map((point) => nearestPointOnPolyline(road.points, point).along)
    .sort((left, right) => left - right)
    .map((along, index) => ({
      from: Math.max(along - halfCoverM, 0),
      to: Math.min(along + halfCoverM, length),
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
    const points = resamplePart(road.points, from, to);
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

const MIN_TO_END_M = { addedPoint: 1, ownPoint: 0.5 };

/**
 * Returns the part of a line between two distances along it: its own points, and one every `UNDERPASS_STEP_M`. Leaves
 * out those that almost coincide with an end of the part.
 */
function resamplePart(line: Polyline, fromM: number, toM: number): Polyline {
  const distances = distancesAlong(line);
  const ownPoints = distances.filter(
    (along) => along > fromM + MIN_TO_END_M.ownPoint && along < toM - MIN_TO_END_M.ownPoint,
  );
  const positions = new Set([fromM, ...ownPoints, toM]);
  const lastAddedM = toM - MIN_TO_END_M.addedPoint;
  for (let along = fromM + UNDERPASS_STEP_M; along < lastAddedM; along += UNDERPASS_STEP_M) positions.add(along);
  return [...positions]
    .sort((left, right) => left - right)
    .map((along) => roundPoint(pointAlongPolyline(line, along, distances).point));
}

import type { DeparturePlan } from '../../aircraft/motion/ground/departure-segments';
import { inflateFootprint } from '../../aircraft/motion/ground/occupancy';
import {
  aircraftFootprint,
  boundsOfParts,
  createMovingFootprint,
  type Footprint,
} from '../../aircraft/placement/footprints';
import { footprintsOverlap } from '../../aircraft/placement/ground-obstacles';
import { aircraftProfileFor } from '../../aircraft/types/profiles';
import { distance, distanceToSegment, type PlanPoint } from '../../core/plan';

/** The route of a departing aircraft. `distance` is how far the aircraft has moved along it, in metres. */
type DepartingAircraft = Pick<DeparturePlan, 'segments' | 'model'> & Partial<Pick<DeparturePlan, 'distance'>>;

const ENVELOPE_STEP_M = 4;

/** Returns the area that an aircraft sweeps over during its pushback. */
export function buildManeuverEnvelope({ segments: [{ stations }], model }: DepartingAircraft): Footprint {
  let last = -Infinity;
  const spacedStations = stations.filter(({ distance }, index) => {
    if (distance - last < ENVELOPE_STEP_M && index !== stations.length - 1) return false;
    last = distance;
    return true;
  });
  const parts = spacedStations.flatMap(
    ({ point, yaw }) => aircraftFootprint(model, point, [Math.cos(yaw), -Math.sin(yaw)]).parts,
  );
  const bounds = boundsOfParts(parts);
  const center: PlanPoint = [(bounds.minX + bounds.maxX) / 2, (bounds.minZ + bounds.maxZ) / 2];
  return { model, center, u: [1, 0], bounds, wheels: [], parts };
}

/** A straight piece of a departure route. */
type RoutePiece = {
  from: PlanPoint;
  to: PlanPoint;
  direction: PlanPoint;
  lengthM: number;
  /** Whether the aircraft is pushed backwards on this piece. */
  reverse: boolean;
  /** Distance along the route from the stand to the end of this piece, metres. */
  endM: number;
};

const CLEARANCE_M = 5;
const radiusOf = (model: string): number => {
  const { length, span } = aircraftProfileFor(model);
  return Math.hypot(length, span) / 2;
};

/**
 * Whether a departing aircraft will come too close to a parked one. Checks the part of the route that still lies ahead.
 */
export function passesTooClose(
  { segments, model, distance: travelledM = 0 }: DepartingAircraft,
  parked: Footprint,
): boolean {
  const protectedArea = inflateFootprint(parked);
  const footprintAt = createMovingFootprint(model);
  const maxConflictDistanceM = radiusOf(model) + radiusOf(parked.model) + CLEARANCE_M;
  let startM = 0;
  let noConflictBeforeM = travelledM;
  for (const { stations, length } of segments) {
    for (const { point, yaw, distance: along } of stations) {
      if (startM + along < noConflictBeforeM) continue;
      noConflictBeforeM = startM + along + distance(point, parked.center) - maxConflictDistanceM;
      if (footprintsOverlap(protectedArea, footprintAt(point[0], point[1], Math.cos(yaw), -Math.sin(yaw)))) return true;
    }
    startM += length;
  }
  return false;
}

const MIN_PIECE_M = 8;
const ZERO_M = 1e-6;
/** The key is the list of segments, because several departure plans at Kaohsiung share it. */
const piecesOfSegments = new WeakMap<DepartingAircraft['segments'], RoutePiece[]>();

/** Returns the route as straight pieces. They are at least 8 m long, except at the end of a segment. */
export function departureSweepSegments({ segments }: DepartingAircraft): readonly RoutePiece[] {
  let routePieces = piecesOfSegments.get(segments);
  if (!routePieces) {
    const pushM = segments[0].length;
    routePieces = segments.flatMap(({ stations }, index) => {
      const piecesOfSegment: RoutePiece[] = [];
      let from: PlanPoint = stations[0].point;
      for (let stationIndex = 1; stationIndex < stations.length; stationIndex++) {
        const to: PlanPoint = stations[stationIndex].point;
        const length = distance(to, from);
        if (length < MIN_PIECE_M && stationIndex < stations.length - 1) continue;
        const direction: PlanPoint = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
        const reverse = index === 0;
        const endM = stations[stationIndex].distance + (reverse ? 0 : pushM);
        if (length >= ZERO_M) piecesOfSegment.push({ from, to, direction, lengthM: length, reverse, endM });
        from = to;
      }
      return piecesOfSegment;
    });
    piecesOfSegments.set(segments, routePieces);
  }
  return routePieces;
}

const WING_CLEARANCE_M = 6;
/**
 * Two taxiing aircraft meet head-on if the cosine of the angle between their directions is lower than this. Otherwise
 * one can wait for the other.
 */
const MAX_HEAD_ON_COS = -0.5;
/** Cached results of `conflictEndM` for pairs of departures. */
const conflictEnds = new WeakMap<DepartingAircraft, WeakMap<DepartingAircraft, number>>();

/** Whether a departure must wait for another one, because that has not yet passed the place where their routes meet. */
export function departurePlansConflict(plan: DepartingAircraft, other: DepartingAircraft): boolean {
  let knownEnds = conflictEnds.get(plan);
  if (!knownEnds) conflictEnds.set(plan, (knownEnds = new WeakMap()));
  let endM = knownEnds.get(other);
  if (endM === undefined) knownEnds.set(other, (endM = conflictEndM(plan, other)));
  return (other.distance ?? 0) < endM;
}

/**
 * Returns the distance along the other aircraft's route after which it is no longer in the way, in metres. 0 if the
 * routes never meet.
 */
function conflictEndM(plan: DepartingAircraft, other: DepartingAircraft): number {
  const [own, their] = [aircraftProfileFor(plan.model), aircraftProfileFor(other.model)];
  const clearance = (own.span + their.span) / 2 + WING_CLEARANCE_M;
  const pieces = departureSweepSegments(plan);
  const last = departureSweepSegments(other).findLast((piece) => isNearRoute(pieces, piece, clearance));
  return last ? last.endM + their.length / 2 : 0;
}

/**
 * Whether a piece of one route comes too close to another route. Where the two are far apart, the next pieces are
 * skipped, because they cannot be near yet.
 */
function isNearRoute(route: readonly RoutePiece[], piece: RoutePiece, clearance: number): boolean {
  let routeM = 0;
  let noConflictBeforeM = 0;
  for (const routePiece of route) {
    const startM = routeM;
    routeM += routePiece.lengthM;
    if (routeM <= noConflictBeforeM) continue;
    noConflictBeforeM = startM + distance(routePiece.from, piece.from) - piece.lengthM - clearance;
    if (routeM > noConflictBeforeM && piecesConflict(routePiece, piece, clearance)) return true;
  }
  return false;
}

function piecesConflict(a: RoutePiece, b: RoutePiece, clearance: number): boolean {
  const isHeadOn = a.direction[0] * b.direction[0] + a.direction[1] * b.direction[1] < MAX_HEAD_ON_COS;
  const isPushback = a.reverse || b.reverse;
  if (!isPushback && !isHeadOn) return false;
  const isNear = ({ from, to }: RoutePiece, [x, z]: PlanPoint) => distanceToSegment(from, to, x, z) < clearance;
  return piecesCross(a, b) || isNear(a, b.from) || isNear(a, b.to) || isNear(b, a.from) || isNear(b, a.to);
}

/** Whether two pieces cross. They do if each has one end on either side of the other. */
function piecesCross(a: RoutePiece, b: RoutePiece): boolean {
  const side = ({ from, to }: RoutePiece, [x, z]: PlanPoint) =>
    (to[0] - from[0]) * (z - from[1]) - (to[1] - from[1]) * (x - from[0]);
  return side(a, b.from) * side(a, b.to) < 0 && side(b, a.from) * side(b, a.to) < 0;
}

import type { DeparturePlan, DepartureSegment } from '../../aircraft/motion/ground/departure-segments';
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

/** A departing aircraft and its route. `distance` is how far the aircraft has moved along the route, in metres. */
type DepartingAircraft = Pick<DeparturePlan, 'segments' | 'model'> & Partial<Pick<DeparturePlan, 'distance'>>;

const ENVELOPE_STEP_M = 4;

/** Returns the area that an aircraft sweeps over during its pushback. */
export function buildManeuverEnvelope({ segments: [pushback], model }: DepartingAircraft): Footprint {
  const parts: Footprint['parts'][number][] = [];
  const { stations: poses } = pushback;
  const lastPose = poses[poses.length - 1];
  let lastKeptM = -Infinity;
  for (const pose of poses) {
    const { point, yaw, distance: pushedM } = pose;
    if (pushedM - lastKeptM < ENVELOPE_STEP_M && pose !== lastPose) continue;
    lastKeptM = pushedM;
    const noseDirection: PlanPoint = [Math.cos(yaw), -Math.sin(yaw)];
    parts.push(...aircraftFootprint(model, point, noseDirection).parts);
  }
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
  const reachOfBothM = radiusOf(model) + radiusOf(parked.model) + CLEARANCE_M;
  let segmentStartM = 0;
  // Until the departing aircraft has come this far along its route, it cannot touch the parked one.
  let noContactBeforeM = travelledM;
  for (const { stations, length } of segments) {
    for (const { point, yaw, distance: alongSegmentM } of stations) {
      const alongRouteM = segmentStartM + alongSegmentM;
      if (alongRouteM < noContactBeforeM) continue;
      const freeGapM = distance(point, parked.center) - reachOfBothM;
      noContactBeforeM = alongRouteM + freeGapM;
      if (footprintsOverlap(protectedArea, footprintAt(point[0], point[1], Math.cos(yaw), -Math.sin(yaw)))) return true;
    }
    segmentStartM += length;
  }
  return false;
}

const MIN_PIECE_M = 8;
const NEGLIGIBLE_M = 1e-6;
/** Results of `departureSweepSegments`. Several departure plans at Kaohsiung have the same list of segments. */
const piecesBySegments = new WeakMap<DepartingAircraft['segments'], RoutePiece[]>();

/** Returns the route as straight pieces. They are at least 8 m long, except at the end of a segment. */
export function departureSweepSegments({ segments }: DepartingAircraft): readonly RoutePiece[] {
  const cachedPieces = piecesBySegments.get(segments);
  if (cachedPieces) return cachedPieces;
  const [pushback, taxi] = segments;
  const pieces = [
    ...splitIntoPieces(pushback, { reverse: true, startM: 0 }),
    ...splitIntoPieces(taxi, { reverse: false, startM: pushback.length }),
  ];
  piecesBySegments.set(segments, pieces);
  return pieces;
}

/** `startM` is the distance along the route at which the segment begins. */
function splitIntoPieces(
  { stations }: DepartureSegment,
  { reverse, startM }: { reverse: boolean; startM: number },
): RoutePiece[] {
  const pieces: RoutePiece[] = [];
  const lastStation = stations[stations.length - 1];
  let from = stations[0].point;
  for (const station of stations.slice(1)) {
    const to = station.point;
    const lengthM = distance(to, from);
    if (lengthM < MIN_PIECE_M && station !== lastStation) continue;
    const direction: PlanPoint = [(to[0] - from[0]) / lengthM, (to[1] - from[1]) / lengthM];
    if (lengthM >= NEGLIGIBLE_M)
      pieces.push({ from, to, direction, lengthM, reverse, endM: startM + station.distance });
    from = to;
  }
  return pieces;
}

const WING_CLEARANCE_M = 6;
/**
 * Two taxiing aircraft meet head-on if the cosine of the angle between their directions is lower than this. Otherwise
 * one can wait for the other.
 */
const MAX_HEAD_ON_COS = -0.5;

/** Whether a departure must wait, because the other one has not yet passed the place where their routes meet. */
export function departurePlansConflict(aircraft: DepartingAircraft, other: DepartingAircraft): boolean {
  const { distance: otherTravelledM = 0 } = other;
  const isOtherClear = otherTravelledM >= cachedDistanceUntilOtherIsClearM(aircraft, other);
  return !isOtherClear;
}

/** Results of `findDistanceUntilOtherIsClearM` for pairs of departures. */
const clearDistances = new WeakMap<DepartingAircraft, WeakMap<DepartingAircraft, number>>();

function cachedDistanceUntilOtherIsClearM(aircraft: DepartingAircraft, other: DepartingAircraft): number {
  const knownDistanceM = clearDistances.get(aircraft)?.get(other);
  if (knownDistanceM !== undefined) return knownDistanceM;
  const distanceUntilClearM = findDistanceUntilOtherIsClearM(aircraft, other);
  const distancesOfOthers = clearDistances.get(aircraft) ?? new WeakMap<DepartingAircraft, number>();
  clearDistances.set(aircraft, distancesOfOthers.set(other, distanceUntilClearM));
  return distanceUntilClearM;
}

/**
 * Returns how far the other aircraft must move along its route until it is no longer in the way, in metres. 0 if the
 * routes never meet.
 */
function findDistanceUntilOtherIsClearM(aircraft: DepartingAircraft, other: DepartingAircraft): number {
  const ownProfile = aircraftProfileFor(aircraft.model);
  const otherProfile = aircraftProfileFor(other.model);
  const clearanceM = (ownProfile.span + otherProfile.span) / 2 + WING_CLEARANCE_M;
  const ownRoute = departureSweepSegments(aircraft);
  const otherRoute = departureSweepSegments(other);
  const lastConflict = otherRoute.findLast((otherPiece) => conflictsWithRoute(otherPiece, ownRoute, clearanceM));
  return lastConflict ? lastConflict.endM + otherProfile.length / 2 : 0;
}

/** Whether a piece of one departure's route comes too close to another departure's route. */
function conflictsWithRoute(otherPiece: RoutePiece, route: readonly RoutePiece[], clearanceM: number): boolean {
  let startM = 0;
  let noContactBeforeM = 0; // up to this distance, the route cannot come near `otherPiece`
  for (const routePiece of route) {
    const endM = startM + routePiece.lengthM;
    if (endM > noContactBeforeM) {
      const freeGapM = distance(routePiece.from, otherPiece.from) - otherPiece.lengthM - clearanceM;
      noContactBeforeM = startM + freeGapM;
      const canBeNear = endM > noContactBeforeM;
      if (canBeNear && piecesConflict(routePiece, otherPiece, clearanceM)) return true;
    }
    startM = endM;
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
  /** Positive for points on one side of the piece, negative for those on the other. */
  const sideOf = ({ from, to }: RoutePiece, [x, z]: PlanPoint) =>
    (to[0] - from[0]) * (z - from[1]) - (to[1] - from[1]) * (x - from[0]);
  const separatesEndsOf = (piece: RoutePiece, other: RoutePiece) =>
    sideOf(piece, other.from) * sideOf(piece, other.to) < 0;
  return separatesEndsOf(a, b) && separatesEndsOf(b, a);
}

import type { AirportCode } from '../../../app/src/core/capabilities';
import { distanceToSegment } from '../../../app/src/core/plan';
import { distanceBetween, offsetPoint, type RegionPoint } from '../region';
import type { Performance } from '../timetable/fleet';
import { areBoxesClose, type Box, touchesParked } from '../timetable/reservations';
import { isHeadwind, prevailingWindDirection } from '../weather';
import { type Airfield, airfieldOf, type RunwayEnd, type Stand } from './airfield';
import { createArrivalMove, createDepartureMove, type GroundMove, parkedCourse, parkedPoint } from './ground-moves';
import { FLIGHT_VARIATIONS } from './manners';

type MoveKind = GroundMove['kind'];

/** Where and how an aircraft type is parked on a stand, with its outline. */
export type ParkingPose = {
  stand: Stand;
  performance: Performance;
  point: RegionPoint;
  box: Box;
  index: number;
  moves: Map<string, GroundMove | undefined>;
};

const poses = new Map<Stand, Map<Performance, ParkingPose>>();
const MAX_POSES = 2 ** 20;
let poseCount = 0;

/**
 * Returns how an aircraft type is parked on a stand. The result is stored, because the planning of a day needs it very
 * often.
 */
export function parkingPoseOn(stand: Stand, performance: Performance): ParkingPose {
  let posesOnStand = poses.get(stand);
  if (!posesOnStand) poses.set(stand, (posesOnStand = new Map()));
  let pose = posesOnStand.get(performance);
  if (!pose) {
    const { length, span } = performance;
    const course = (parkedCourse(stand) * Math.PI) / 180;
    pose = {
      stand,
      performance,
      point: parkedPoint(stand, performance),
      box: { length, span, sin: Math.sin(course), cos: Math.cos(course) },
      index: poseCount++,
      moves: new Map(),
    };
    posesOnStand.set(performance, pose);
  }
  return pose;
}

/**
 * Returns an aircraft's movement between a stand and a runway. Each movement is calculated only once and then stored.
 */
export function groundMoveFor(
  airfield: Airfield,
  { stand, performance, moves }: ParkingPose,
  end: RunwayEnd,
  kind: MoveKind,
  variation = FLIGHT_VARIATIONS[0],
) {
  const key = `${end.name} ${kind} ${FLIGHT_VARIATIONS.indexOf(variation)}`;
  if (!moves.has(key))
    moves.set(
      key,
      (kind === 'arrival' ? createArrivalMove : createDepartureMove)(airfield, stand, end, performance, variation),
    );
  return moves.get(key);
}

/**
 * Returns for each runway the direction in which it is used, so that aircraft take off and land against the wind. The
 * preferred runway comes first. At airports with two runways, one is preferred for arrivals and the other for
 * departures.
 */
export function runwaysInUse({ icao, runways }: Airfield, seconds: number, kind: MoveKind): RunwayEnd[] {
  const wind = prevailingWindDirection(icao, seconds);
  const facing = runways.map((ends) => ends.find(({ course }) => isHeadwind(course, wind)) ?? ends[0]);
  // the first runway is the preferred one for arrivals, the last one for departures
  return kind === 'arrival' ? facing : facing.reverse();
}

const PUSHBACK_M = 90; // length of the area behind a parked aircraft that it needs for its pushback
const BESIDE_M = 24;
const nearPairs = new Map<number, boolean>();

/**
 * Whether one parked aircraft is close to the path on which the other leaves its stand. This quick test avoids
 * calculating exact paths for aircraft that are far apart.
 */
function canMeet(one: ParkingPose, other: ParkingPose, key: number): boolean {
  let areNear = nearPairs.get(key);
  if (areNear === undefined) {
    areNear = isNearPushbackArea(one, other) || isNearPushbackArea(other, one);
    nearPairs.set(key, areNear);
  }
  return areNear;
}

/** Whether a parked aircraft is close to another one that moves, or to the area behind that one. */
function isNearPushbackArea(parked: ParkingPose, moving: ParkingPose): boolean {
  const { sin, cos, length } = moving.box;
  const boxWithPushback = { ...moving.box, length: length + PUSHBACK_M };
  // the longer box extends only backwards, so its middle lies farther back than the aircraft's
  const east = parked.point[0] - moving.point[0] + (sin * PUSHBACK_M) / 2;
  const north = parked.point[1] - moving.point[1] + (cos * PUSHBACK_M) / 2;
  return areBoxesClose(boxWithPushback, parked.box, east, north, 0, BESIDE_M);
}

const NEIGHBOUR_M = 220;

/** Whether two stands are so close together that aircraft on them could be in each other's way. */
export const areNeighbours = (one: Stand, other: Stand): boolean =>
  distanceBetween(one.leadInLine[0], other.leadInLine[0]) <= NEIGHBOUR_M;

const blockedPairs = new Map<string, Map<number, boolean>>();

/**
 * Whether one of two parked aircraft could not reach or leave its stand while the other is there. Paths depend on the
 * runways that are in use at the time `seconds`.
 */
export function blockEachOther(icao: AirportCode, one: ParkingPose, other: ParkingPose, seconds: number): boolean {
  const key = Math.min(one.index, other.index) * MAX_POSES + Math.max(one.index, other.index);
  if (!canMeet(one, other, key)) return false;
  const airfield = airfieldOf(icao);
  const [arrival] = runwaysInUse(airfield, seconds, 'arrival');
  const [departure] = runwaysInUse(airfield, seconds, 'departure');
  const ends = { arrival, departure };
  let pairs = blockedPairs.get(arrival.name);
  if (!pairs) blockedPairs.set(arrival.name, (pairs = new Map()));
  let blocks = pairs.get(key);
  if (blocks === undefined) {
    const isPathBlocked = (parked: ParkingPose, moving: ParkingPose) =>
      (['arrival', 'departure'] as const).some((kind) => {
        const move = groundMoveFor(airfield, moving, ends[kind], kind);
        return move !== undefined && touchesParked(move, moving.performance, parked);
      });
    pairs.set(key, (blocks = isPathBlocked(one, other) || isPathBlocked(other, one)));
  }
  return blocks;
}

const PASSING_M = 4.5;
// half the wingspan of a 777-300ER; the few wider types, such as the A380, are not considered
const WIDEST_WING_M = 32.4;
const freeLanes = new Map<ParkingPose, boolean>();

/**
 * Whether other aircraft can taxi past an aircraft that is parked on a stand. The taxiway behind its tail must have
 * room for every type that fits on the stand. Some stands also have a taxiway in front, which must have room for a
 * 777-300ER.
 */
export function leavesTaxiwaysFree(icao: AirportCode, pose: ParkingPose): boolean {
  let isFree = freeLanes.get(pose);
  if (isFree === undefined) {
    const { stand, point, performance } = pose;
    const nose = offsetPoint(point, parkedCourse(stand), performance.length / 2);
    const tail = offsetPoint(point, parkedCourse(stand) + 180, performance.length / 2);
    isFree = airfieldOf(icao).taxiways.segments.every(
      ([from, to]) =>
        distanceToSegment(from, to, ...tail) > stand.span / 2 + PASSING_M &&
        distanceToSegment(from, to, ...nose) > WIDEST_WING_M + PASSING_M,
    );
    freeLanes.set(pose, isFree);
  }
  return isFree;
}

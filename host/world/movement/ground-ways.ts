import type { AirportCode } from '../../../app/src/core/capabilities';
import { distanceToSegment } from '../../../app/src/core/plan';
import { memoize } from '../../../data/lib/once';
import { distanceBetween, offsetPoint, type RegionPoint, toRadians } from '../region';
import type { Performance } from '../timetable/fleet';
import { areBoxesClose, type Box, comesTooCloseToParked } from '../timetable/reservations';
import { findEndAgainstWind } from '../weather';
import { type Airfield, airfieldOf, type RunwayEnd, type Stand } from './airfield';
import { createArrivalMove, createDepartureMove, type GroundMove, parkedCourse, parkedPoint } from './ground-moves';
import { FLIGHT_VARIATIONS, type FlightVariation } from './manners';

type MoveKind = GroundMove['kind'];

/** Where and how an aircraft type is parked on a stand, with its outline. */
export type ParkingPose = {
  stand: Stand;
  performance: Performance;
  point: RegionPoint;
  box: Box;
  /** Number of this pose. Each pose has a different one. */
  index: number;
};

let poseCount = 0;

function createParkingPose(stand: Stand, performance: Performance): ParkingPose {
  const { length, span } = performance;
  const course = toRadians(parkedCourse(stand));
  return {
    stand,
    performance,
    point: parkedPoint(stand, performance),
    box: { length, span, sin: Math.sin(course), cos: Math.cos(course) },
    index: poseCount++,
  };
}

// stored by stand, and then by aircraft type, because the planning of a day needs the poses very often
const posesByStand = memoize((stand: Stand) =>
  memoize((performance: Performance) => createParkingPose(stand, performance)),
);

/** Returns how an aircraft type is parked on a stand. */
export function parkingPoseOn(stand: Stand, performance: Performance): ParkingPose {
  const poseByType = posesByStand(stand);
  return poseByType(performance);
}

/** Returns an aircraft's movement between a stand and a runway. */
export const groundMoveFor = (
  airfield: Airfield,
  pose: ParkingPose,
  runwayEnd: RunwayEnd,
  kind: MoveKind,
  variation = FLIGHT_VARIATIONS[0],
): GroundMove | undefined => storedGroundMove({ airfield, pose, runwayEnd, kind, variation });

type GroundMoveOptions = {
  airfield: Airfield;
  pose: ParkingPose;
  runwayEnd: RunwayEnd;
  kind: MoveKind;
  variation: FlightVariation;
};

const storedGroundMove = memoize(
  ({ airfield, pose, runwayEnd, kind, variation }: GroundMoveOptions) => {
    const createMove = kind === 'arrival' ? createArrivalMove : createDepartureMove;
    return createMove(airfield, pose.stand, runwayEnd, pose.performance, variation);
  },
  ({ pose, runwayEnd, kind, variation }) =>
    `${pose.index} ${runwayEnd.name} ${kind} ${FLIGHT_VARIATIONS.indexOf(variation)}`,
);

/**
 * Returns for each runway the direction in which it is used, so that aircraft take off and land against the wind. The
 * preferred runway comes first. At airports with two runways, one is preferred for arrivals and the other for
 * departures.
 */
export function runwaysInUse({ icao, runways }: Airfield, seconds: number, kind: MoveKind): RunwayEnd[] {
  const endsInUse = runways.map((ends) => findEndAgainstWind(ends, icao, seconds));
  const prefersFirstRunway = kind === 'arrival'; // of the airport's data; departures prefer the last one
  return prefersFirstRunway ? endsInUse : endsInUse.reverse();
}

const NEIGHBOUR_M = 220;

/** Whether two stands are so close together that aircraft on them could be in each other's way. */
export const areNeighbours = (one: Stand, other: Stand): boolean =>
  distanceBetween(one.leadInLine[0], other.leadInLine[0]) <= NEIGHBOUR_M;

/**
 * Whether one of two parked aircraft could not reach or leave its stand while the other is there. Paths depend on the
 * runways that are in use at the time `seconds`.
 */
export function blockEachOther(icao: AirportCode, one: ParkingPose, other: ParkingPose, seconds: number): boolean {
  if (!couldBlockEachOther(one, other)) return false;
  const airfield = airfieldOf(icao);
  const [arrivalEnd] = runwaysInUse(airfield, seconds, 'arrival');
  const [departureEnd] = runwaysInUse(airfield, seconds, 'departure');
  const isPathBlocked = pathCheckFor({ airfield, arrivalEnd, departureEnd });
  return isPathBlocked(one, other);
}

/**
 * Whether one parked aircraft is close to the area in which the other is pushed back. This quick test avoids
 * calculating exact paths for aircraft that are far apart.
 */
const couldBlockEachOther = memoizeForPairs(
  (one, other) => isNearPushbackArea(one, other) || isNearPushbackArea(other, one),
);

const PUSHBACK_M = 90; // length of the area behind a parked aircraft that it needs for its pushback
/** How close a parked aircraft may be to this area. */
const PUSHBACK_MARGIN_M = { ahead: 0, beside: 24 };

/** Whether a parked aircraft is close to another one that moves, or to the area behind that one. */
function isNearPushbackArea(parked: ParkingPose, moving: ParkingPose): boolean {
  const area = { ...moving.box, length: moving.box.length + PUSHBACK_M };
  // the area extends only backwards from the aircraft, so its centre lies behind the aircraft's
  const areaCentre = offsetPoint(moving.point, parkedCourse(moving.stand) + 180, PUSHBACK_M / 2);
  const east = parked.point[0] - areaCentre[0];
  const north = parked.point[1] - areaCentre[1];
  return areBoxesClose(area, parked.box, east, north, PUSHBACK_MARGIN_M.ahead, PUSHBACK_MARGIN_M.beside);
}

type RunwayUse = { airfield: Airfield; arrivalEnd: RunwayEnd; departureEnd: RunwayEnd };

/** Returns a function that tells whether one of two parked aircraft blocks the other's path from or to the runways. */
const pathCheckFor = memoize(
  ({ airfield, arrivalEnd, departureEnd }: RunwayUse) => {
    const isInTheWay = (parked: ParkingPose, moving: ParkingPose) => {
      const arrival = groundMoveFor(airfield, moving, arrivalEnd, 'arrival');
      if (arrival && comesTooCloseToParked(arrival, moving.performance, parked)) return true;
      const departure = groundMoveFor(airfield, moving, departureEnd, 'departure');
      return departure !== undefined && comesTooCloseToParked(departure, moving.performance, parked);
    };
    return memoizeForPairs((one, other) => isInTheWay(one, other) || isInTheWay(other, one));
  },
  ({ arrivalEnd }) => arrivalEnd, // the same wind decides about both runways, so one of them identifies both
);

/** Stores the results of a test for two parked aircraft. Their order does not matter. */
function memoizeForPairs(test: (one: ParkingPose, other: ParkingPose) => boolean) {
  const maxPoseCount = 2 ** 20;
  const results = new Map<number, boolean>();
  return (one: ParkingPose, other: ParkingPose): boolean => {
    const key = Math.min(one.index, other.index) * maxPoseCount + Math.max(one.index, other.index);
    const known = results.get(key);
    if (known !== undefined) return known;
    const result = test(one, other);
    results.set(key, result);
    return result;
  };
}

const PASSING_M = 4.5; // minimum distance between a parked aircraft and the wing tip of one that passes it
const SPAN_777_M = 64.8; // wingspan of a 777-300ER; the few wider types, such as the A380, are not considered

/**
 * Whether other aircraft can taxi past an aircraft that is parked on a stand. The taxiway behind its tail must have
 * room for every type that fits on the stand. Some stands also have a taxiway in front, which must have room for a
 * 777-300ER.
 */
export const leavesTaxiwaysFree = memoize(
  ({ airport, pose }: { airport: AirportCode; pose: ParkingPose }): boolean => {
    const { stand, point, performance } = pose;
    const nose = offsetPoint(point, parkedCourse(stand), performance.length / 2);
    const tail = offsetPoint(point, parkedCourse(stand) + 180, performance.length / 2);
    const widestBehindTailM = stand.span;
    const widestInFrontM = SPAN_777_M;
    return airfieldOf(airport).taxiways.segments.every(
      (taxiway) => canPass(tail, taxiway, widestBehindTailM) && canPass(nose, taxiway, widestInFrontM),
    );
  },
  ({ pose }) => pose,
);

/** Whether an aircraft with this wingspan can taxi past a point. */
const canPass = (point: RegionPoint, [from, to]: readonly [RegionPoint, RegionPoint], wingspanM: number): boolean =>
  distanceToSegment(from, to, ...point) > wingspanM / 2 + PASSING_M;

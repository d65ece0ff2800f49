import type { AirportCode } from '../../../app/src/core/capabilities';
import { distanceToSegment } from '../../../app/src/core/plan';
import { memoize } from '../../../data/lib/once';
import { distanceBetween, offsetPoint, type RegionPoint, toRadians } from '../region';
import type { AircraftSpecs } from '../timetable/fleet';
import { type Box, comesTooCloseToParkedAircraft, isBoxWithinMargins } from '../timetable/reservations';
import { findEndAgainstWind } from '../weather';
import { type Airfield, airfieldOf, type RunwayEnd, type Stand } from './airfield';
import {
  createArrivalMove,
  createDepartureMove,
  type GroundMove,
  noseWheelMarkOf,
  parkedAircraftCentre,
  parkedCourse,
} from './ground-moves';
import { FLIGHT_VARIATIONS, type FlightVariation } from './manners';

type MoveKind = GroundMove['kind'];

/** Where and how an aircraft type is parked on a stand, with its outline. */
export type ParkingPose = {
  stand: Stand;
  specs: AircraftSpecs;
  point: RegionPoint;
  box: Box;
  /** Number of this pose. Each pose has a different one. */
  index: number;
};

let poseCount = 0;

function createParkingPose(stand: Stand, specs: AircraftSpecs): ParkingPose {
  const { length, span } = specs;
  const course = toRadians(parkedCourse(stand));
  return {
    stand,
    specs,
    point: parkedAircraftCentre(stand, specs),
    box: { length, span, sinHeading: Math.sin(course), cosHeading: Math.cos(course) },
    index: poseCount++,
  };
}

// stored by stand, and then by aircraft type, because the planning of a day needs the poses very often
const posesByStand = memoize((stand: Stand) => memoize((specs: AircraftSpecs) => createParkingPose(stand, specs)));

/** Returns how an aircraft type is parked on a stand. */
export function parkingPoseOn(stand: Stand, specs: AircraftSpecs): ParkingPose {
  const poseByType = posesByStand(stand);
  return poseByType(specs);
}

/** Returns an aircraft's movement between a stand and a runway. */
export const groundMoveFor = (
  airfield: Airfield,
  pose: ParkingPose,
  runwayEnd: RunwayEnd,
  kind: MoveKind,
  variation = FLIGHT_VARIATIONS[0],
): GroundMove | undefined => createGroundMove({ airfield, pose, runwayEnd, kind, variation });

type GroundMoveOptions = {
  airfield: Airfield;
  pose: ParkingPose;
  runwayEnd: RunwayEnd;
  kind: MoveKind;
  variation: FlightVariation;
};

const createGroundMove = memoize(
  ({ airfield, pose, runwayEnd, kind, variation }: GroundMoveOptions) => {
    const createMove = kind === 'arrival' ? createArrivalMove : createDepartureMove;
    return createMove(airfield, pose.stand, runwayEnd, pose.specs, variation);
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
  // arrivals prefer the runway that is listed first in the airport's data, and departures the last one
  return kind === 'arrival' ? endsInUse : endsInUse.reverse();
}

const NEIGHBOUR_M = 220;

/** Whether two stands are so close together that aircraft on them could be in each other's way. */
export const areNeighbours = (one: Stand, other: Stand): boolean =>
  distanceBetween(noseWheelMarkOf(one), noseWheelMarkOf(other)) <= NEIGHBOUR_M;

/**
 * Whether one of two parked aircraft could not reach or leave its stand while the other is there. Paths depend on the
 * runways that are in use at the time `seconds`.
 */
export function areBlockingEachOther(
  icao: AirportCode,
  one: ParkingPose,
  other: ParkingPose,
  seconds: number,
): boolean {
  if (!areCloseEnoughToBlock(one, other)) return false;
  const airfield = airfieldOf(icao);
  const [arrivalEnd] = runwaysInUse(airfield, seconds, 'arrival');
  const [departureEnd] = runwaysInUse(airfield, seconds, 'departure');
  const isEitherPathBlocked = pathCheckFor({ airfield, arrivalEnd, departureEnd });
  return isEitherPathBlocked(one, other);
}

/**
 * Whether one parked aircraft is close to the area in which the other is pushed back. This quick test avoids
 * calculating exact paths for aircraft that are far apart.
 */
const areCloseEnoughToBlock = memoizeForPairs(
  (one, other) => isNearPushbackArea(one, other) || isNearPushbackArea(other, one),
);

const PUSHBACK_M = 90; // length of the area behind a parked aircraft into which it is pushed back
/** Minimum distances of other parked aircraft from this area and the aircraft in front of it: at the ends and sides. */
const PUSHBACK_MARGIN_M = { ahead: 0, beside: 24 };

/**
 * Whether a parked aircraft is too close to an aircraft that is pushed back, or to the area into which it is pushed.
 */
function isNearPushbackArea(parked: ParkingPose, moving: ParkingPose): boolean {
  const area = { ...moving.box, length: moving.box.length + PUSHBACK_M };
  // the area extends only backwards from the aircraft, so its centre lies behind the aircraft's
  const areaCentre = offsetPoint(moving.point, parkedCourse(moving.stand) + 180, PUSHBACK_M / 2);
  const east = parked.point[0] - areaCentre[0];
  const north = parked.point[1] - areaCentre[1];
  return isBoxWithinMargins(area, parked.box, east, north, PUSHBACK_MARGIN_M.ahead, PUSHBACK_MARGIN_M.beside);
}

type RunwayUse = { airfield: Airfield; arrivalEnd: RunwayEnd; departureEnd: RunwayEnd };

/** Returns a function that tells whether one of two parked aircraft blocks the other's path from or to the runways. */
const pathCheckFor = memoize(
  ({ airfield, arrivalEnd, departureEnd }: RunwayUse) => {
    const isInTheWay = (parked: ParkingPose, moving: ParkingPose) => {
      const arrival = groundMoveFor(airfield, moving, arrivalEnd, 'arrival');
      if (arrival && comesTooCloseToParkedAircraft(arrival, moving.specs, parked)) return true;
      const departure = groundMoveFor(airfield, moving, departureEnd, 'departure');
      return departure !== undefined && comesTooCloseToParkedAircraft(departure, moving.specs, parked);
    };
    return memoizeForPairs((one, other) => isInTheWay(one, other) || isInTheWay(other, one));
  },
  // the key of the stored functions: the wind decides about both runway ends, so one of them identifies both
  ({ arrivalEnd }) => arrivalEnd,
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
    const { stand, point, specs } = pose;
    const nose = offsetPoint(point, parkedCourse(stand), specs.length / 2);
    const tail = offsetPoint(point, parkedCourse(stand) + 180, specs.length / 2);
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

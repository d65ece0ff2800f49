import type { Place } from '../places';
import {
  courseBetween,
  distanceBetween,
  latitudeOf,
  longitudeOf,
  offsetPoint,
  type RegionPoint,
  toDegrees,
  toRadians,
  toRegion,
  turnBetween,
} from '../region';
import type { RunwayEnd } from './airfield';

// Points where the airways cross the border of Taiwan's airspace. The positions are estimates.
const BORDER_CROSSINGS: readonly RegionPoint[] = [
  toRegion(26.9, 123.5),
  toRegion(26.95, 121.9),
  toRegion(26.3, 119.6),
  toRegion(24.7, 118.1),
  toRegion(22.5, 117.5),
  toRegion(21, 118.7),
  toRegion(21, 120.9),
  toRegion(22.3, 123.9),
  toRegion(25.4, 123.9),
];
// aircraft fly this far to the right of an airway's middle, so that opposite traffic stays apart
const LANE_OFFSET_M = 7000;

// All distances are those of a jet. Slower aircraft turn closer to the runway.
/** From the end of the runway to the first turn after lift-off, metres. */
const FIRST_TURN_M = 5500;
/** From the last turn before landing to the start of the runway, metres. */
const LAST_TURN_M = 19_500;
/** How far beside the runway's line an aircraft flies before it turns towards the line, metres. */
const SIDE_OFFSET_M = 10_500;
/** After lift-off, an aircraft makes a turn of more than this many degrees in two steps. */
const WIDE_TURN_DEG = 95;
/**
 * Limits of the angle between the straight approach and the direction from which an aircraft comes, degrees. Below
 * `min`, it comes almost straight in; between the two, from the side; from `max` on, from beyond the runway.
 */
const APPROACH_FROM_SIDE_DEG = { min: 50, max: 105 };
/**
 * An aircraft that comes almost straight in makes only a slight last turn, of `angleDeg`. The straight leg before this
 * turn is `LAST_TURN_M` * `lengthShare` long.
 */
const STRAIGHT_IN_JOINING = { angleDeg: 25, lengthShare: 0.65 };

/**
 * Returns the points that an aircraft flies over between lift-off and `nextPoint`. The first is straight ahead. If
 * `nextPoint` lies behind the aircraft, a wide turn follows.
 */
export function departureWaypoints(
  runwayEnd: RunwayEnd,
  nextPoint: RegionPoint,
  turnDistanceFactor: number,
): RegionPoint[] {
  const firstTurn = offsetPoint(runwayEnd.farEnd, runwayEnd.course, FIRST_TURN_M * turnDistanceFactor);
  const turn = turnBetween(runwayEnd.course, courseBetween(firstTurn, nextPoint));
  if (Math.abs(turn) < WIDE_TURN_DEG) return [firstTurn];
  const sideCourse = runwayEnd.course + Math.sign(turn) * 90;
  return [firstTurn, offsetPoint(firstTurn, sideCourse, SIDE_OFFSET_M * turnDistanceFactor)];
}

/**
 * Returns the points that an aircraft flies over between `previousPoint` and its landing. The last one is its last
 * turn, from which it flies straight to the runway:
 *
 *     besideRunway ─────── besideLastTurn      from beyond the runway: three turns
 *                                │
 *       runway ◄──────────── lastTurn          from the side: joins at besideLastTurn
 *                                  ╲
 *                                 joiningPoint      almost straight in: hardly any turn
 */
export function approachWaypoints(
  runwayEnd: RunwayEnd,
  previousPoint: RegionPoint,
  turnDistanceFactor: number,
): RegionPoint[] {
  const outboundCourse = runwayEnd.course + 180;
  const lastTurnM = LAST_TURN_M * turnDistanceFactor;
  const lastTurn = offsetPoint(runwayEnd.start, outboundCourse, lastTurnM);

  // 0° if the aircraft can fly straight in, and ±180° if it comes from beyond the far end of the runway
  const angle = turnBetween(outboundCourse, courseBetween(runwayEnd.start, previousPoint));
  const comesStraightIn = Math.abs(angle) < APPROACH_FROM_SIDE_DEG.min;
  const comesFromBeyondRunway = Math.abs(angle) >= APPROACH_FROM_SIDE_DEG.max;

  if (comesStraightIn) {
    const joiningCourse = outboundCourse + Math.sign(angle) * STRAIGHT_IN_JOINING.angleDeg;
    const joiningPoint = offsetPoint(lastTurn, joiningCourse, lastTurnM * STRAIGHT_IN_JOINING.lengthShare);
    return [joiningPoint, lastTurn];
  }

  const sideCourse = outboundCourse + Math.sign(angle) * 90;
  const sideOffsetM = SIDE_OFFSET_M * turnDistanceFactor;
  const besideLastTurn = offsetPoint(lastTurn, sideCourse, sideOffsetM);
  if (comesFromBeyondRunway) {
    const besideRunway = offsetPoint(runwayEnd.start, sideCourse, sideOffsetM);
    return [besideRunway, besideLastTurn, lastTurn];
  }
  return [besideLastTurn, lastTurn];
}

/**
 * Returns where the simulated part of a flight to or from a foreign airport ends or begins. This is the border of
 * Taiwan's airspace, or the foreign airport itself if it lies before the border. Flights in the two directions cross
 * the border at different points.
 */
export function findBorderPoint(
  airport: RegionPoint,
  foreignAirport: Place,
  direction: 'outbound' | 'inbound',
): RegionPoint {
  const crossing = findBorderCrossing(airport, foreignAirport);
  const foreignPoint = toRegion(foreignAirport.latitude, foreignAirport.longitude);
  const isForeignAirportCloser = distanceBetween(airport, foreignPoint) < distanceBetween(airport, crossing);
  if (isForeignAirportCloser) return foreignPoint;

  const crossingCourse = courseBetween(airport, crossing);
  const courseToRightSide = direction === 'outbound' ? crossingCourse + 90 : crossingCourse - 90;
  return offsetPoint(crossing, courseToRightSide, LANE_OFFSET_M);
}

/** Returns the border crossing whose direction from an airport differs least from that of the foreign airport. */
function findBorderCrossing(airport: RegionPoint, foreignAirport: Place): RegionPoint {
  const directCourse = greatCircleCourse(airport, foreignAirport);
  const angleFromDirectCourse = (crossing: RegionPoint) =>
    Math.abs(turnBetween(directCourse, courseBetween(airport, crossing)));
  return BORDER_CROSSINGS.reduce((closest, crossing) =>
    angleFromDirectCourse(crossing) < angleFromDirectCourse(closest) ? crossing : closest,
  );
}

/** Returns the initial direction of the shortest way over the globe, from −180 to 180 degrees. */
function greatCircleCourse(from: RegionPoint, to: Place): number {
  const fromLatitude = toRadians(latitudeOf(from[1]));
  const toLatitude = toRadians(to.latitude);
  const longitudeDifference = toRadians(to.longitude - longitudeOf(from[0]));
  const east = Math.sin(longitudeDifference) * Math.cos(toLatitude);
  const north =
    Math.cos(fromLatitude) * Math.sin(toLatitude) -
    Math.sin(fromLatitude) * Math.cos(toLatitude) * Math.cos(longitudeDifference);
  return toDegrees(Math.atan2(east, north));
}

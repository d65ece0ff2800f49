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
const AIRWAY_EXITS: readonly RegionPoint[] = [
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

/**
 * Returns the points that an aircraft flies to after lift-off. The first is straight ahead. If the next waypoint `next`
 * lies behind the aircraft, a wide turn follows.
 */
export function departureWaypoints(runwayEnd: RunwayEnd, next: RegionPoint, distanceFactor: number): RegionPoint[] {
  const firstTurn = offsetPoint(runwayEnd.farEnd, runwayEnd.course, FIRST_TURN_M * distanceFactor);
  const turn = turnBetween(runwayEnd.course, courseBetween(firstTurn, next));
  const isNextBehind = Math.abs(turn) >= 95;
  if (!isNextBehind) return [firstTurn];
  const sideCourse = runwayEnd.course + Math.sign(turn) * 90;
  return [firstTurn, offsetPoint(firstTurn, sideCourse, SIDE_OFFSET_M * distanceFactor)];
}

/**
 * Returns the points that an aircraft flies over before landing. `origin` is where it comes from. The last point is its
 * last turn, from which it flies straight to the runway:
 *
 *     besideRunway ─────── besideLastTurn      from behind the runway: three turns
 *                                │
 *       runway ◄──────────── lastTurn          from the side: joins at besideLastTurn
 *                                  ╲
 *                                 joiningPoint      from straight ahead: hardly any turn
 */
export function approachWaypoints(runwayEnd: RunwayEnd, origin: RegionPoint, distanceFactor: number): RegionPoint[] {
  const outboundCourse = runwayEnd.course + 180;
  const lastTurnM = LAST_TURN_M * distanceFactor;
  const lastTurn = offsetPoint(runwayEnd.start, outboundCourse, lastTurnM);

  // 0° if the aircraft comes straight towards the runway, and ±180° if it comes from behind
  const originAngle = turnBetween(outboundCourse, courseBetween(runwayEnd.start, origin));
  const comesFromAhead = Math.abs(originAngle) < 50;
  if (comesFromAhead) {
    const joiningCourse = outboundCourse + Math.sign(originAngle) * 25;
    const joiningPoint = offsetPoint(lastTurn, joiningCourse, lastTurnM * 0.65);
    return [joiningPoint, lastTurn];
  }

  const sideCourse = outboundCourse + Math.sign(originAngle) * 90;
  const sideOffsetM = SIDE_OFFSET_M * distanceFactor;
  const besideLastTurn = offsetPoint(lastTurn, sideCourse, sideOffsetM);
  const comesFromBehind = Math.abs(originAngle) >= 105;
  if (!comesFromBehind) return [besideLastTurn, lastTurn];

  const besideRunway = offsetPoint(runwayEnd.start, sideCourse, sideOffsetM);
  return [besideRunway, besideLastTurn, lastTurn];
}

/**
 * Returns where the simulated part of a flight to or from a foreign airport ends or begins. This is the border of
 * Taiwan's airspace, or the foreign airport itself if it lies before the border. Flights in the two directions cross the
 * border at different points.
 */
export function outermostPoint(
  airport: RegionPoint,
  foreignAirport: Place,
  direction: 'outbound' | 'inbound',
): RegionPoint {
  const courseAbroad = greatCircleCourse(airport, foreignAirport);
  const detourAngle = (exit: RegionPoint) => Math.abs(turnBetween(courseAbroad, courseBetween(airport, exit)));
  const exit = AIRWAY_EXITS.reduce((best, other) => (detourAngle(other) < detourAngle(best) ? other : best));

  const foreignPoint = toRegion(foreignAirport.latitude, foreignAirport.longitude);
  const isBeforeBorder = distanceBetween(airport, foreignPoint) < distanceBetween(airport, exit);
  if (isBeforeBorder) return foreignPoint;

  const exitCourse = courseBetween(airport, exit);
  const courseToLane = direction === 'outbound' ? exitCourse + 90 : exitCourse - 90;
  return offsetPoint(exit, courseToLane, LANE_OFFSET_M);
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

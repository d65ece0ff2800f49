import type { Place } from '../places';
import {
  courseBetween,
  distanceBetween,
  latitudeOf,
  longitudeOf,
  offsetPoint,
  type RegionPoint,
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

/**
 * Distances between the runway and the first or last turn of a jet, metres. Slower aircraft turn closer to the runway.
 */
const STRAIGHT_AHEAD_M = 5500;
const LAST_TURN_M = 19_500;
const SIDE_OFFSET_M = 10_500;

/**
 * Returns the points that an aircraft flies to after lift-off. The first is straight ahead. If the next waypoint `next`
 * lies behind the aircraft, a wide turn follows.
 */
export function departureWaypoints(end: RunwayEnd, next: RegionPoint, distanceFactor: number): RegionPoint[] {
  const ahead = offsetPoint(end.farEnd, end.course, STRAIGHT_AHEAD_M * distanceFactor);
  const turn = turnBetween(end.course, courseBetween(ahead, next));
  if (Math.abs(turn) < 95) return [ahead];
  return [ahead, offsetPoint(ahead, end.course + Math.sign(turn) * 90, SIDE_OFFSET_M * distanceFactor)];
}

/**
 * Returns the points that an aircraft from `from` flies over before landing. The last one is its last turn before the
 * runway.
 */
export function approachWaypoints(end: RunwayEnd, from: RegionPoint, distanceFactor: number): RegionPoint[] {
  const outboundCourse = end.course + 180;
  const lastTurn = offsetPoint(end.start, outboundCourse, LAST_TURN_M * distanceFactor);
  const arrivalAngle = turnBetween(outboundCourse, courseBetween(end.start, from));
  const sideCourse = outboundCourse + (Math.sign(arrivalAngle) || 1) * 90;
  const comesFromAhead = Math.abs(arrivalAngle) < 50;
  const comesFromSide = Math.abs(arrivalAngle) < 105;
  if (comesFromAhead) {
    const joiningCourse = outboundCourse + Math.sign(arrivalAngle) * 25;
    return [offsetPoint(lastTurn, joiningCourse, LAST_TURN_M * distanceFactor * 0.65), lastTurn];
  }
  const besideLastTurn = offsetPoint(lastTurn, sideCourse, SIDE_OFFSET_M * distanceFactor);
  if (comesFromSide) return [besideLastTurn, lastTurn];
  const besideRunway = offsetPoint(end.start, sideCourse, SIDE_OFFSET_M * distanceFactor);
  return [besideRunway, besideLastTurn, lastTurn];
}

/**
 * Returns where a flight from or to a foreign airport crosses the border of Taiwan's airspace. Flights in the two
 * directions cross it at different points.
 */
export function borderPoint(airport: RegionPoint, place: Place, direction: 'in' | 'out'): RegionPoint {
  const course = greatCircleCourse(airport, place);
  const angleTo = (exit: RegionPoint) => Math.abs(turnBetween(course, courseBetween(airport, exit)));
  const exit = AIRWAY_EXITS.reduce((best, candidate) => (angleTo(candidate) < angleTo(best) ? candidate : best));
  const destination = toRegion(place.latitude, place.longitude);
  const isDestinationInside = distanceBetween(airport, destination) < distanceBetween(airport, exit);
  if (isDestinationInside) return destination;
  const laneSide = courseBetween(airport, exit) + (direction === 'out' ? 90 : -90);
  return offsetPoint(exit, laneSide, LANE_OFFSET_M);
}

function greatCircleCourse(from: RegionPoint, { latitude, longitude }: Place): number {
  const degrees = [latitudeOf(from[1]), latitude, longitude - longitudeOf(from[0])];
  const [start, target, difference] = degrees.map((angle) => (angle * Math.PI) / 180);
  const east = Math.sin(difference) * Math.cos(target);
  const north = Math.cos(start) * Math.sin(target) - Math.sin(start) * Math.cos(target) * Math.cos(difference);
  return (Math.atan2(east, north) * 180) / Math.PI;
}

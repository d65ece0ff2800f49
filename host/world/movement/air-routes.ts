import type { Place } from '../places';
import {
  apart,
  courseBetween,
  latitudeOf,
  longitudeOf,
  moved,
  type RegionPoint,
  toRegion,
  turnBetween,
} from '../region';
import type { RunwayEnd } from './airfield';

// Where the airways leave the airspace round Taiwan: estimates of the reporting points on its border.
const GATES: readonly RegionPoint[] = [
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
const LANE_M = 7000; // traffic keeps this far to the right of an airway's middle

/** Distances for jets; slower aircraft need less room. */
const STRAIGHT_AHEAD_M = 5500;
const LAST_TURN_M = 19_500;
const ASIDE_M = 10_500;

/** Fixes after lift-off: straight ahead first, then round to the next fix, on a wide way where that lies behind. */
export function leave(end: RunwayEnd, next: RegionPoint, room: number): RegionPoint[] {
  const ahead = moved(end.to, end.course, STRAIGHT_AHEAD_M * room);
  const turn = turnBetween(end.course, courseBetween(ahead, next));
  if (Math.abs(turn) < 95) return [ahead];
  return [ahead, moved(ahead, end.course + Math.sign(turn) * 90, ASIDE_M * room)];
}

/** Fixes from the side that the flight comes from to the last turn before the runway. */
export function approach(end: RunwayEnd, from: RegionPoint, room: number): RegionPoint[] {
  const outwards = end.course + 180;
  const lastTurn = moved(end.from, outwards, LAST_TURN_M * room);
  const offset = turnBetween(outwards, courseBetween(end.from, from));
  const side = outwards + (Math.sign(offset) || 1) * 90;
  if (Math.abs(offset) < 50)
    return [moved(lastTurn, outwards + Math.sign(offset) * 25, LAST_TURN_M * room * 0.65), lastTurn];
  const base = moved(lastTurn, side, ASIDE_M * room);
  return Math.abs(offset) < 105 ? [base, lastTurn] : [moved(end.from, side, ASIDE_M * room), base, lastTurn];
}

/** The border gate nearest to the way to a place abroad, with the lanes of both directions apart. */
export function borderGate(airport: RegionPoint, place: Place, direction: 'in' | 'out'): RegionPoint {
  const wanted = greatCircleCourse(airport, place);
  const off = (gate: RegionPoint) => Math.abs(turnBetween(wanted, courseBetween(airport, gate)));
  const near = toRegion(place.latitude, place.longitude);
  const gate = GATES.reduce((best, one) => (off(one) < off(best) ? one : best));
  if (apart(airport, near) < apart(airport, gate)) return near;
  return moved(gate, courseBetween(airport, gate) + (direction === 'out' ? 90 : -90), LANE_M);
}

function greatCircleCourse(from: RegionPoint, { latitude, longitude }: Place): number {
  const degrees = [latitudeOf(from[1]), latitude, longitude - longitudeOf(from[0])];
  const [a, b, turn] = degrees.map((angle) => (angle * Math.PI) / 180);
  const east = Math.sin(turn) * Math.cos(b);
  const north = Math.cos(a) * Math.sin(b) - Math.sin(a) * Math.cos(b) * Math.cos(turn);
  return (Math.atan2(east, north) * 180) / Math.PI;
}

import { MathUtils } from 'three';
import {
  distanceToSegment,
  nearestOnSegment,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
} from '../../core/plan';
import type { BusArrivalReport } from './network';
import { distancesOf } from './roads/road-pose';

/** The next bus of a line at a stop, which may have no place in the scene. */
export type DueBus = BusArrivalReport & { stop: PlanPoint | null | undefined; dueAt: number };

const ON_ROUTE_M = 35;
/** Coaches may halt on the street before a station. */
const STOP_M = 60;
/** What speaks against a passage, as metres of distance from it. */
const AGAINST_M = 12;
const UNEXPECTED = { share: 0.01, mostM: 8 };
const LATER_SHARE = 0.0001;
/** A bus on its way, stops included; an estimate. */
const USUAL_MS = 6;

/** Where on its route a coach should be that was seen at `offset` so many seconds ago. */
export const expectSeen = (offset: number, agoS: number): number => offset + USUAL_MS * agoS;

/** Where on its route a coach may be that was not seen yet: it has just come, or is due at a stop. */
export const expectDue = (points: Polyline, due: readonly DueBus[], time: number): number[] => [
  0,
  ...due.flatMap(({ stop, dueAt }) =>
    stop && dueAt ? nearestPointOnPolyline(points, stop).along - USUAL_MS * (dueAt - time) : [],
  ),
];

/** The next stop after `offset` at which the line calls. */
export const nextStop = (points: Polyline, offset: number, due: readonly DueBus[]): number =>
  due
    .flatMap(({ stop }) => (stop ? nearestPointOnPolyline(points, stop) : []))
    .filter(({ along, distance }) => along > offset && distance < STOP_M)
    .reduce((next, { along }) => Math.min(next, along), Infinity);

/**
 * Where on its route a coach is. That may use a road twice, there and back or in a loop: then the passage counts that
 * agrees with the coach's direction, and after that the one where it is expected. Who is expected at neither has passed
 * all stops, and is on the later one.
 */
export function likeliestPassage(
  points: Polyline,
  [x, z]: PlanPoint,
  facing: PlanPoint | undefined,
  expected: readonly number[],
) {
  const distances = distancesOf(points);
  const likeliest = { cost: Infinity, along: 0 };
  for (let i = 1; i < points.length; i++) {
    const [from, to] = [points[i - 1], points[i]];
    const distance = distanceToSegment(from, to, x, z);
    if (distance >= ON_ROUTE_M) continue;
    const along = MathUtils.lerp(distances[i - 1], distances[i], nearestOnSegment(from, to, x, z));
    const isAgainst = facing !== undefined && facing[0] * (to[0] - from[0]) + facing[1] * (to[1] - from[1]) < 0;
    const leap = Math.min(...expected.map((place) => Math.abs(along - place)));
    const cost =
      distance +
      (isAgainst ? AGAINST_M : 0) +
      Math.min(UNEXPECTED.mostM, leap * UNEXPECTED.share) -
      along * LATER_SHARE;
    if (cost < likeliest.cost) Object.assign(likeliest, { cost, along });
  }
  return likeliest;
}

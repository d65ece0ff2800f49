import { MathUtils } from 'three';
import {
  distance,
  distanceToSegment,
  nearestPointOnPolyline,
  nearestShareOnSegment,
  type PlanPoint,
  type Polyline,
} from '../../core/plan';
import type { BusArrivalReport } from './network';
import { cachedDistances, findIndexAtDistance } from './roads/road-pose';

/** An arrival report with the position of its stop, if the scene has it. */
export type DueBus = BusArrivalReport & { stop: PlanPoint | null | undefined; dueAt: number };
/** `along` is the distance along the route at which a coach stops, `dueAt` when a bus of its route is due there. */
type NextStop = { along: number; dueAt: number };

const MAX_ROUTE_DISTANCE_M = 35;
/** Maximum distance between a stop and its route. Coaches may stop in the street in front of a station. */
const MAX_STOP_DISTANCE_M = 60;
/** Maximum distance along the road between a stop's position and a coach's own bay. At Taoyuan it is 84 m. */
export const MAX_BAY_OFFSET_M = 90;
/** Estimated distance to the bay for a coach that is already beyond the stop's position. */
const ESTIMATED_DISTANCE_TO_BAY_M = 35;
/**
 * How many metres farther away a road counts if it runs at a right angle to the coach's heading. A road in the opposite
 * direction counts twice as many.
 */
const WRONG_HEADING_COST_M = 12;
const UNEXPECTED_COST = { perMetre: 0.01, maxM: 8 };
const LATER_PASSAGE_BONUS = 0.0001;
/** Estimated average speed of a bus, including its stops. */
const AVERAGE_SPEED_MPS = 6;

type NearestRoutePoint = ReturnType<typeof nearestPointOnPolyline>;
const nearestPointCache = new WeakMap<Polyline, Map<string, NearestRoutePoint>>();

/** Returns the point of a route nearest to a stop. Cached, because each response needs it again for every coach. */
function findNearestRoutePoint(points: Polyline, stop: PlanPoint): NearestRoutePoint {
  const nearestPoints = nearestPointCache.get(points) ?? new Map<string, NearestRoutePoint>();
  nearestPointCache.set(points, nearestPoints);
  const stopKey = stop.join();
  const nearestPoint = nearestPoints.get(stopKey) ?? nearestPointOnPolyline(points, stop);
  nearestPoints.set(stopKey, nearestPoint);
  return nearestPoint;
}

/** Returns how far along its route a coach should be `elapsedS` seconds after it was reported at `reportedDistance`. */
export const estimateDistanceAfter = (reportedDistance: number, elapsedS: number): number =>
  reportedDistance + AVERAGE_SPEED_MPS * elapsedS;

/**
 * Returns possible positions of a new coach, as distances along its route. The coach is at the start, or on its way to
 * a stop where a bus is due: as far before the stop as a bus drives in the remaining time.
 */
export function possibleDistancesFromDueTimes(points: Polyline, due: readonly DueBus[], time: number): number[] {
  const startOfRoute = 0;
  const distancesBeforeStops = due.flatMap(({ stop, dueAt }) => {
    if (!stop || !dueAt) return [];
    const remainingS = dueAt - time;
    return findNearestRoutePoint(points, stop).along - AVERAGE_SPEED_MPS * remainingS;
  });
  return [startOfRoute, ...distancesBeforeStops];
}

/**
 * Returns the next stop of a coach that was reported at `coachDistance` along its route. A coach may stop a little
 * before or beyond the mapped position of a stop. So it has served a stop only if it was last standing near it. A new
 * coach, whose `lastStandingDistance` is undefined, is assumed to have served all stops behind it.
 */
export function findNextStop(
  route: Polyline,
  coachDistance: number,
  due: readonly DueBus[],
  lastStandingDistance: number | undefined,
): NextStop {
  function hasServed(stopDistance: number): boolean {
    const isNewCoach = lastStandingDistance === undefined;
    if (isNewCoach) return stopDistance <= coachDistance;
    const isFarBehind = stopDistance <= coachDistance - MAX_BAY_OFFSET_M;
    const hasStoodThere = Math.abs(stopDistance - lastStandingDistance) <= MAX_BAY_OFFSET_M;
    return isFarBehind || hasStoodThere;
  }
  let next: NextStop = { along: Infinity, dueAt: Number.NaN };
  for (const { stop, dueAt } of due) {
    if (!stop) continue;
    const { along: stopDistance, distance: distanceToRoute } = findNearestRoutePoint(route, stop);
    if (distanceToRoute >= MAX_STOP_DISTANCE_M || hasServed(stopDistance)) continue;
    // A coach beyond the mapped position of a stop that it has not served is still on its way to its bay there.
    const isBeyondMappedStop = stopDistance <= coachDistance;
    const bayDistance = isBeyondMappedStop ? coachDistance + ESTIMATED_DISTANCE_TO_BAY_M : stopDistance;
    if (bayDistance < next.along) next = { along: bayDistance, dueAt };
  }
  return next;
}

/**
 * Finds where on its route a coach is. If the route uses a road twice, in both directions or in a loop, the passage in
 * the coach's direction wins, and then the one nearest to an expected distance. If no expected distance is near, the
 * coach has probably passed its last stop, so the later passage wins.
 */
export function findLikeliestPassage(
  points: Polyline,
  [x, z]: PlanPoint,
  facing: PlanPoint | undefined,
  expectedDistances: readonly number[],
) {
  const distances = cachedDistances(points);
  const likeliest = { cost: Infinity, along: 0 };
  for (let i = 1; i < points.length; i++) {
    const from = points[i - 1];
    const to = points[i];
    const distance = distanceToSegment(from, to, x, z);
    if (distance >= MAX_ROUTE_DISTANCE_M) {
      // Skips the part of the route that is certainly too far away.
      i = findIndexAtDistance(distances, distances[i] + distance - MAX_ROUTE_DISTANCE_M, i + 1) - 1;
      continue;
    }
    const along = MathUtils.lerp(distances[i - 1], distances[i], nearestShareOnSegment(from, to, x, z));
    const unexpectedM = Math.min(...expectedDistances.map((expected) => Math.abs(along - expected)));
    const headingCost = facing ? (1 - cosineBetween(facing, from, to)) * WRONG_HEADING_COST_M : 0;
    const unexpectedCost = Math.min(UNEXPECTED_COST.maxM, unexpectedM * UNEXPECTED_COST.perMetre);
    const cost = distance + headingCost + unexpectedCost - along * LATER_PASSAGE_BONUS;
    if (cost < likeliest.cost) Object.assign(likeliest, { cost, along });
  }
  return likeliest;
}

const cosineBetween = ([x, z]: PlanPoint, from: PlanPoint, to: PlanPoint): number =>
  (x * (to[0] - from[0]) + z * (to[1] - from[1])) / (Math.hypot(x, z) * distance(from, to) || 1);

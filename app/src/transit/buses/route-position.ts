import { MathUtils } from 'three';
import {
  distance,
  distanceToSegment,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  shareAtNearestPoint,
} from '../../core/plan';
import type { BusArrivalReport } from './network';
import { cachedDistances, findFirstIndexAtOrAfter } from './roads/road-pose';

/** An arrival report with the position of its stop, if the scene has it. */
export type DueBus = BusArrivalReport & { stop: PlanPoint | null | undefined; dueAt: number };
/** `distance` is where along the route a coach stops, `dueAt` when a bus of its route is due there. */
type NextStop = { distance: number; dueAt: number };

const MAX_ROUTE_DISTANCE_M = 35;
/** Maximum distance between a stop and its route. Coaches may stop in the street in front of a station. */
const MAX_STOP_DISTANCE_M = 60;
/** Maximum distance along the road between a stop's position and a coach's own bay. At Taoyuan it is 84 m. */
export const MAX_BAY_OFFSET_M = 90;
/** Estimated distance to the bay for a coach that is already beyond the stop's position. */
const ESTIMATED_DISTANCE_TO_BAY_M = 35;
/**
 * To find the nearest road, this is added to the distance of a road at a right angle to the coach's heading, and twice
 * as much to that of a road in the opposite direction.
 */
const WRONG_HEADING_COST_M = 12;
const UNEXPECTED_COST = { perMetre: 0.01, maxM: 8 };
const LATER_POSITION_BONUS = 0.0001;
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
 * Returns the possible positions of a newly reported coach, as distances along its route. One is the start, in case the
 * coach has not departed yet. The others are on the way to each stop where a bus is due: as far before the stop as a
 * bus drives in the remaining time.
 */
export function estimateCoachDistancesAlongRoute(route: Polyline, dueBuses: readonly DueBus[], time: number): number[] {
  const distanceIfNotDeparted = 0;
  const distancesIfUnderWay = dueBuses.flatMap(({ stop, dueAt }) => {
    if (!stop || !dueAt) return [];
    const remainingS = dueAt - time;
    return findNearestRoutePoint(route, stop).along - AVERAGE_SPEED_MPS * remainingS;
  });
  return [distanceIfNotDeparted, ...distancesIfUnderWay];
}

/**
 * Returns the next stop of a coach that was reported at `coachDistance` along its route. This can be a stop that the
 * coach has just passed, because coaches often halt a little beyond a stop's mapped position. A stop counts as served
 * if it is far behind, or if the coach was last reported standing near it, at `distanceOfLastHalt`. If that is
 * undefined, because the coach has just appeared, all stops behind it count as served.
 */
export function findNextStop(
  route: Polyline,
  coachDistance: number,
  dueBuses: readonly DueBus[],
  distanceOfLastHalt: number | undefined,
): NextStop {
  function hasServed(stopDistance: number): boolean {
    const hasJustAppeared = distanceOfLastHalt === undefined;
    if (hasJustAppeared) return stopDistance <= coachDistance;
    const isFarBehind = stopDistance <= coachDistance - MAX_BAY_OFFSET_M;
    const hasHaltedThere = Math.abs(stopDistance - distanceOfLastHalt) <= MAX_BAY_OFFSET_M;
    return isFarBehind || hasHaltedThere;
  }
  let next: NextStop = { distance: Infinity, dueAt: Number.NaN };
  for (const { stop, dueAt } of dueBuses) {
    if (!stop) continue;
    const { along: stopDistance, distance: distanceToRoute } = findNearestRoutePoint(route, stop);
    if (distanceToRoute >= MAX_STOP_DISTANCE_M || hasServed(stopDistance)) continue;
    // A coach that has passed the stop's mapped position without serving it is still on its way to its bay.
    const isBayBeyondMappedStop = stopDistance <= coachDistance;
    const bayDistance = isBayBeyondMappedStop ? coachDistance + ESTIMATED_DISTANCE_TO_BAY_M : stopDistance;
    if (bayDistance < next.distance) next = { distance: bayDistance, dueAt };
  }
  return next;
}

/**
 * Finds the distance along its route at which a coach is. If the route passes this place several times, in both
 * directions or in a loop, prefers the coach's own direction, and then the distance nearest to one of
 * `expectedDistances`, which are estimated from earlier reports or due times. If the coach is near none of them, it has
 * probably passed its last stop, so the largest distance is chosen.
 */
export function findLikeliestPosition(
  route: Polyline,
  [x, z]: PlanPoint,
  facing: PlanPoint | undefined,
  expectedDistances: readonly number[],
) {
  const distances = cachedDistances(route);
  const likeliest = { cost: Infinity, distance: 0 };
  let i = 1;
  while (i < route.length) {
    const from = route[i - 1];
    const to = route[i];
    const toRouteM = distanceToSegment(from, to, x, z);
    if (toRouteM >= MAX_ROUTE_DISTANCE_M) {
      const isTooFarUntil = distances[i] + toRouteM - MAX_ROUTE_DISTANCE_M;
      i = findFirstIndexAtOrAfter(distances, isTooFarUntil, i + 1);
      continue;
    }
    const distance = MathUtils.lerp(distances[i - 1], distances[i], shareAtNearestPoint(from, to, x, z));
    const unexpectedM = Math.min(...expectedDistances.map((expected) => Math.abs(distance - expected)));
    const headingCost = facing ? (1 - cosineBetween(facing, from, to)) * WRONG_HEADING_COST_M : 0;
    const unexpectedCost = Math.min(UNEXPECTED_COST.maxM, unexpectedM * UNEXPECTED_COST.perMetre);
    const cost = toRouteM + headingCost + unexpectedCost - distance * LATER_POSITION_BONUS;
    if (cost < likeliest.cost) Object.assign(likeliest, { cost, distance });
    i++;
  }
  return likeliest;
}

const cosineBetween = ([x, z]: PlanPoint, from: PlanPoint, to: PlanPoint): number =>
  (x * (to[0] - from[0]) + z * (to[1] - from[1])) / (Math.hypot(x, z) * distance(from, to) || 1);

import { MathUtils } from 'three';
import { distanceToSegment, type PlanPoint, shareAtNearestPoint } from '../../../core/plan';
import type { GuideRoute } from './guide-lines';
import { stationIndexAfter } from './route-stations';

const MIN_LENGTH_M = 0.01;

/**
 * Joins two routes. A second route without length is left out, because all its stations lie at one point. The last two
 * stations of a route must be apart, because they show the direction in which it continues.
 */
export function joinRoutes(first: GuideRoute, second: GuideRoute): GuideRoute {
  if (second.length < MIN_LENGTH_M) return first;
  const added = second.stations.slice(1).map(({ point, distance }) => ({ point, distance: distance + first.length }));
  return { stations: [...first.stations, ...added], length: first.length + second.length };
}

/** Finds the point of a route nearest to a position. Returns its distances from the route's start and the position. */
export function findNearestOnRoute({ stations }: GuideRoute, [x, z]: PlanPoint): { alongM: number; offRouteM: number } {
  const nearest = { alongM: 0, offRouteM: Infinity };
  for (let index = 1; index < stations.length; index++) {
    const [from, to] = [stations[index - 1], stations[index]];
    const t = shareAtNearestPoint(from.point, to.point, x, z);
    const offRouteM = distanceToSegment(from.point, to.point, x, z);
    if (offRouteM >= nearest.offRouteM) continue;
    nearest.offRouteM = offRouteM;
    nearest.alongM = MathUtils.lerp(from.distance, to.distance, t);
  }
  return nearest;
}

/** Returns the yaw of a route at a distance from its start, or the fallback for a route without length. */
export function yawAt({ stations }: GuideRoute, distance: number, fallbackYaw: number): number {
  const index = stationIndexAfter(stations, distance);
  const [from, to] = [stations[Math.max(0, index - 1)].point, stations[index].point];
  if (from[0] === to[0] && from[1] === to[1]) return fallbackYaw;
  return Math.atan2(from[1] - to[1], to[0] - from[0]);
}

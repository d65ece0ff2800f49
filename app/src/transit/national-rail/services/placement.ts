import { easeProgress, nearestTrackPoint } from '../../kit/track-path';
import type { StationRoute } from '../network/station-routes';
import { RAIL_SYSTEMS } from '../rail-data';

/** `center` is the distance of the train's middle along the route, `sign` its direction of travel there, +1 or −1. */
export type Placement = { route: StationRoute; center: number; sign: number };
/** A train's stop at one station, in Unix seconds. `sign` is its direction of travel along that station's route. */
export type StationStop = {
  route: StationRoute;
  arrivesAt: number;
  departsAt: number;
  sign: number;
  isOrigin: boolean;
};

export const SHOWN_AFTER_S = 150;
const SHOWN_BEFORE_S = 180;
const ACCELERATION = 0.7; // m/s²
const MAX_STATION_OFFSET_M = 55;
const RUN = { maxDurationS: 3600, minLengthM: 80, rampShare: 0.15, rampS: 25 };

/** Returns the distance that a train covers from a standstill until it has run for `seconds`. */
function rampDistance(seconds: number, cruiseMps: number): number {
  const acceleratingS = Math.min(seconds, cruiseMps / ACCELERATION);
  return (ACCELERATION / 2) * acceleratingS ** 2 + cruiseMps * (seconds - acceleratingS);
}

/**
 * Places a train that approaches, stands at or departs from a station. Returns false and leaves `into` unchanged if the
 * train is not shown at `now`, or beyond the route's end.
 */
export function placeNearStation(
  { route, arrivesAt, departsAt, sign, isOrigin }: StationStop,
  now: number,
  into: Placement,
): boolean {
  const shownFrom = isOrigin ? arrivesAt : arrivesAt - SHOWN_BEFORE_S;
  if (now < shownFrom || now > departsAt + SHOWN_AFTER_S) return false;
  const { cruiseMps } = RAIL_SYSTEMS[route.stop.system];
  const offset =
    now > departsAt ? rampDistance(now - departsAt, cruiseMps) : -rampDistance(Math.max(0, arrivesAt - now), cruiseMps);
  const center = route.center + sign * offset;
  if (center < 0 || center > route.path.length) return false;
  into.route = route;
  into.center = center;
  into.sign = sign;
  return true;
}

/** Returns the distance along `route` of another route's station. Null if the route does not pass it. */
function findStationDistance(route: StationRoute, other: StationRoute): number | null {
  if (!route.projections.has(other)) {
    const { at: distanceAlong, distance: offsetM } = nearestTrackPoint(route.path, other.path.sample(other.center));
    route.projections.set(other, offsetM <= MAX_STATION_OFFSET_M ? distanceAlong : null);
  }
  return route.projections.get(other)!;
}

/**
 * Places a train that departs from one station at `departsAt` and arrives at the next at `arrivesAt`. Returns false if
 * the train is not under way at `now`.
 */
export function moveBetweenStations(
  startRoute: StationRoute,
  destinationRoute: StationRoute,
  departsAt: number,
  arrivesAt: number,
  now: number,
  into: Placement,
): boolean {
  const durationS = arrivesAt - departsAt;
  const isUnderWay = now >= departsAt && now <= arrivesAt;
  const isDurationPlausible = durationS > 0 && durationS <= RUN.maxDurationS;
  if (!isUnderWay || !isDurationPlausible) return false;
  const rampShare = Math.min(RUN.rampShare, RUN.rampS / durationS);
  const progress = easeProgress((now - departsAt) / durationS, rampShare);
  const destinationOnStartRoute = findStationDistance(startRoute, destinationRoute);
  const startOnDestinationRoute = findStationDistance(destinationRoute, startRoute);
  const canUseStartRoute = destinationOnStartRoute !== null;
  const canUseDestinationRoute = startOnDestinationRoute !== null;
  // A station's route is reliable only near that station. Farther away, it may follow the wrong track. So if both
  // routes connect the stations, the train changes half way from the start's route to the destination's.
  const isInFirstHalf = progress <= 0.5;
  if (canUseStartRoute && (isInFirstHalf || !canUseDestinationRoute))
    return placeAlong(startRoute, startRoute.center, destinationOnStartRoute, progress, into);
  if (canUseDestinationRoute)
    return placeAlong(destinationRoute, startOnDestinationRoute, destinationRoute.center, progress, into);
  return false;
}

/** Places a train between two distances along a route. Returns false if they are too near to each other. */
function placeAlong(route: StationRoute, start: number, end: number, progress: number, into: Placement): boolean {
  if (Math.abs(end - start) < RUN.minLengthM) return false;
  into.route = route;
  into.center = start + (end - start) * progress;
  into.sign = Math.sign(end - start);
  return true;
}

import { easeProgress, nearestTrackPoint } from '../../kit/track-path';
import type { StationRoute } from '../network/station-routes';
import { RAIL_SYSTEMS } from '../rail-data';

/** `center` is the distance of the train's middle along the route, `sign` its direction of travel there, +1 or −1. */
export type Placement = { route: StationRoute; center: number; sign: number };
/** A train's stop at one station, in Unix seconds. `sign` is its direction of travel along that station's route. */
export type Stay = { route: StationRoute; arrives: number; leaves: number; sign: number; isOrigin: boolean };

export const SHOWN_AFTER_S = 150;
const SHOWN_BEFORE_S = 180;
const ACCELERATION = 0.7; // m/s²
const RUN = { maxDurationS: 3600, minLengthM: 80, besideM: 55, rampShare: 0.15, rampS: 25 };

/** Returns the distance covered in the first seconds after a standstill. */
function rampDistance(seconds: number, cruiseMps: number): number {
  const speeding = Math.min(seconds, cruiseMps / ACCELERATION);
  return (ACCELERATION / 2) * speeding ** 2 + cruiseMps * (seconds - speeding);
}

/**
 * Places a train that approaches, stands at or departs from a station. Returns false and leaves `into` unchanged if the
 * train is not shown at `now`, or beyond the route's end.
 */
export function placeNearStation(
  { route, arrives, leaves, sign, isOrigin }: Stay,
  now: number,
  into: Placement,
): boolean {
  if (now < arrives - (isOrigin ? 0 : SHOWN_BEFORE_S) || now > leaves + SHOWN_AFTER_S) return false;
  const { cruiseMps } = RAIL_SYSTEMS[route.stop.system];
  const offset =
    now > leaves ? rampDistance(now - leaves, cruiseMps) : -rampDistance(Math.max(0, arrives - now), cruiseMps);
  const center = route.center + sign * offset;
  if (center < 0 || center > route.path.length) return false;
  into.route = route;
  into.center = center;
  into.sign = sign;
  return true;
}

function stationAlong(route: StationRoute, other: StationRoute): number | null {
  if (!route.projections.has(other)) {
    const { along, distance } = nearestTrackPoint(route.path, other.path.sample(other.center));
    route.projections.set(other, distance <= RUN.besideM ? along : null);
  }
  return route.projections.get(other)!;
}

/**
 * Places a train that departs from one station at `leaves` and arrives at the next at `arrives`. Returns false if it is
 * not under way at `now`.
 */
export function moveBetweenStations(
  from: StationRoute,
  to: StationRoute,
  leaves: number,
  arrives: number,
  now: number,
  into: Placement,
): boolean {
  const seconds = arrives - leaves;
  if (!(now >= leaves && now <= arrives && seconds > 0 && seconds <= RUN.maxDurationS)) return false;
  const gone = easeProgress((now - leaves) / seconds, Math.min(RUN.rampShare, RUN.rampS / seconds));
  const target = stationAlong(from, to);
  const source = stationAlong(to, from);
  // The two routes may use different tracks through a station. The train arrives on that of the second route.
  const isComingIn = source !== null && (target === null || gone > 0.5);
  const start = isComingIn ? source : from.center;
  const end = isComingIn ? to.center : target;
  if (end === null || Math.abs(end - start) < RUN.minLengthM) return false;
  into.route = isComingIn ? to : from;
  into.center = start + (end - start) * gone;
  into.sign = Math.sign(end - start);
  return true;
}

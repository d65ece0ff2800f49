import { easeProgress, nearestTrackPoint } from '../../kit/track-path';
import type { StationRoute } from '../network/station-routes';
import { RAIL_SYSTEMS } from '../rail-data';

/** `sign` is the direction of travel along the route's path. */
export type Placement = { route: StationRoute; center: number; sign: number };
/** A train's stay at one station; Unix seconds. `sign` is its direction along that station's route. */
export type Stay = { route: StationRoute; arrives: number; leaves: number; sign: number; isOrigin: boolean };

export const SHOWN_AFTER_S = 150;
const SHOWN_BEFORE_S = 180;
const ACCELERATION = 0.7; // m/s²
const RUN = { maxDurationS: 3600, minLengthM: 80, besideM: 55, rampShare: 0.15, rampS: 25 };

/** Metres covered so many seconds after a standstill. */
function rampDistance(seconds: number, cruiseMps: number): number {
  const speeding = Math.min(seconds, cruiseMps / ACCELERATION);
  return (ACCELERATION / 2) * speeding ** 2 + cruiseMps * (seconds - speeding);
}

/** A train that approaches, stands or leaves. False, and `into` as it was, when it is not there or off the path. */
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
    const { at, distance } = nearestTrackPoint(route.path, other.path.sample(other.center));
    route.projections.set(other, distance <= RUN.besideM ? at : null);
  }
  return route.projections.get(other)!;
}

/** A train that left one station at `leaves` and reaches the next at `arrives`. */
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
  // The routes may take different tracks through a station: it comes in on that of the second.
  const isComingIn = source !== null && (target === null || gone > 0.5);
  const start = isComingIn ? source : from.center;
  const end = isComingIn ? to.center : target;
  if (end === null || Math.abs(end - start) < RUN.minLengthM) return false;
  into.route = isComingIn ? to : from;
  into.center = start + (end - start) * gone;
  into.sign = Math.sign(end - start);
  return true;
}

import { distance } from '../../../core/plan';
import { isNumber, wrapAngle } from '../motion-units';
import type { DepartureRoute, RouteStation, TaxiRoute } from './planner';
import { limitSpeedsForBraking } from './route-stations';

/** The pushback or the taxiing of a departure. The distances of its stations are measured from its own start. */
export type DepartureSegment = { kind: 'pushback' | 'taxi'; stations: RouteStation[]; length: number };
export type DepartureSegments = [DepartureSegment, DepartureSegment];
/** A departure route that was checked, and split into pushback and taxiing. */
export type DeparturePlan = DepartureRoute & { segments: DepartureSegments; model: string };

export type DepartureFault =
  | 'invalid-route-envelope'
  | 'nonfinite-or-negative-station'
  | 'nonmonotone-station-distance'
  | 'zero-distance-heading-flip'
  | 'inconsistent-station-distance'
  | 'sideways-station-heading'
  | 'abrupt-station-curvature'
  | 'incomplete-route-distance'
  | 'missing-pushback-transition';

const SAME_PLACE_M = 1e-6;
const STATION_ERROR_M = 1e-5;
const MAX_TURN_ON_THE_SPOT = 0.01; // rad; maximum turn on the spot, between two successive stations at the same point
// Cosine of the angle between nose and movement. During a pushback, between tail and movement.
const MIN_ALIGNMENT = 0.75;
const MAX_BEND = 0.3; // rad/m
const MAX_YAW_RATE = 0.15; // rad/s
const BRAKE_MPS2 = 0.8;

/**
 * Checks a departure route and splits it where the pushback ends. If no aircraft could follow the route, `segments` is
 * null, `reason` names the fault, and `station` is the index of the faulty station, if there is one.
 */
export function buildDepartureSegments({
  stations,
  pushLength,
  length,
}: Pick<TaxiRoute, 'stations' | 'length' | 'pushLength'>): {
  segments: DepartureSegments | null;
  reason: DepartureFault | null;
  station: number | null;
} {
  const refuse = (reason: DepartureFault, station: number | null = null) => ({ segments: null, reason, station });
  if (!stations?.length || !isNumber(pushLength) || !isNumber(length) || pushLength <= 0 || length <= pushLength) {
    return refuse('invalid-route-envelope');
  }

  const kept: RouteStation[] = [];
  for (const [index, station] of stations.entries()) {
    if (!isUsable(station)) return refuse('nonfinite-or-negative-station', index);
    const previous = kept[kept.length - 1];
    const isSamePlace = previous && distance(previous.point, station.point) <= SAME_PLACE_M;
    const isPushback = station.distance <= pushLength + SAME_PLACE_M;
    const fault =
      previous &&
      (isSamePlace
        ? findFaultBetweenStationsAtSamePoint(previous, station)
        : findFaultBetween(previous, station, isPushback));
    if (fault) return refuse(fault, index);
    if (!isSamePlace) kept.push(station);
  }

  if (kept[0].distance !== 0 || Math.abs(kept[kept.length - 1].distance - length) > SAME_PLACE_M) {
    return refuse('incomplete-route-distance');
  }
  const transition = kept.findIndex(({ distance }) => Math.abs(distance - pushLength) <= SAME_PLACE_M);
  if (transition <= 0 || transition === kept.length - 1) return refuse('missing-pushback-transition');

  const pushback = kept.slice(0, transition + 1).map((station) => ({ ...station, reverse: true }));
  const taxi = kept
    .slice(transition)
    .map((station) => ({ ...station, reverse: false, distance: station.distance - kept[transition].distance }));
  const segments: DepartureSegments = [
    { kind: 'pushback', stations: applyRouteSpeedLimits(pushback), length: pushLength },
    { kind: 'taxi', stations: applyRouteSpeedLimits(taxi), length: length - pushLength },
  ];
  return { segments, reason: null, station: null };
}

function isUsable({ point, yaw, distance, limit }: RouteStation): boolean {
  if (point?.length !== 2 || !isNumber(point[0]) || !isNumber(point[1])) return false;
  return isNumber(yaw) && isNumber(distance) && isNumber(limit) && limit >= 0;
}

/** Returns what is wrong with two successive stations of a route that lie at the same point, or null. */
function findFaultBetweenStationsAtSamePoint(previous: RouteStation, next: RouteStation): DepartureFault | null {
  const metresAlongRoute = next.distance - previous.distance; // 0 if the route is correct
  if (metresAlongRoute < 0) return 'nonmonotone-station-distance';
  if (turnBetween(previous, next) > MAX_TURN_ON_THE_SPOT) return 'zero-distance-heading-flip';
  return metresAlongRoute > STATION_ERROR_M ? 'inconsistent-station-distance' : null;
}

/**
 * Returns why an aircraft cannot drive from one station of a route to the next, or null if it can. During the pushback,
 * it moves tail first.
 */
function findFaultBetween(previous: RouteStation, next: RouteStation, isPushback: boolean): DepartureFault | null {
  const metresAlongRoute = next.distance - previous.distance;
  if (metresAlongRoute < 0) return 'nonmonotone-station-distance';
  const [dx, dz] = [next.point[0] - previous.point[0], next.point[1] - previous.point[1]];
  const lengthM = distance(previous.point, next.point);
  if (Math.abs(lengthM - metresAlongRoute) > STATION_ERROR_M) return 'inconsistent-station-distance';

  const isSideways = ({ yaw }: RouteStation) => {
    const noseAlignment = (dx * Math.cos(yaw) - dz * Math.sin(yaw)) / lengthM;
    return (isPushback ? -noseAlignment : noseAlignment) < MIN_ALIGNMENT;
  };
  if (isSideways(previous) || isSideways(next)) return 'sideways-station-heading';
  return turnBetween(previous, next) > MAX_BEND * metresAlongRoute ? 'abrupt-station-curvature' : null;
}

const turnBetween = (previous: RouteStation, station: RouteStation): number =>
  Math.abs(wrapAngle(station.yaw - previous.yaw));

/** Lowers the speed limits of the stations, so that the aircraft slows down in bends and stops at the last station. */
function applyRouteSpeedLimits(stations: RouteStation[]): RouteStation[] {
  for (let index = stations.length - 1; index > 0; index--) {
    const station = stations[index - 1];
    const next = stations[index];
    const bend = turnBetween(station, next) / (next.distance - station.distance);
    if (!(bend > 0)) continue;
    station.limit = Math.min(station.limit, MAX_YAW_RATE / bend);
    next.limit = Math.min(next.limit, MAX_YAW_RATE / bend);
  }
  limitSpeedsForBraking(stations, BRAKE_MPS2);
  return stations;
}

import type { RailPattern } from '../../../data/rail/network';
import { DAY, dateAt, HOUR, MINUTE, midnightOf } from '../../world/taipei';
import { MAX_WAIT_S, type Ride, type Route, type Search, searchRoutes } from './search';
import type { ServiceDay } from './vehicles';

type RouteRequest = Omit<Search, 'days' | 'latestArrival' | 'firstWaitS'> & {
  daysBetween(from: number, to: number): ServiceDay[];
};

const MAX_ROUTE_S = 12 * HOUR;
const MORNING = { beginsS: 4 * HOUR, firstWaitS: 3.5 * HOUR };
// Besides the fastest route, others are offered that arrive at most `maxDelayS` later.
const ALTERNATIVES = { maxSearches: 4, maxDelayS: 25 * MINUTE };

export const ridesOf = ({ steps }: Route): Ride[] => steps.flatMap(({ ride }) => ride ?? []);

/** Returns the stops of a ride, from the one where passengers board to the one where they get off. */
export const stopsOf = ({ vehicle, from, to }: Ride) => vehicle.stops.slice(from, to + 1);

/**
 * Returns where a metro ride begins and ends, as indexes in the list of all stations of the line. An express train
 * passes some of the stations between them without stopping, but the app counts them all.
 */
export function stationIndexesOf({ stations }: RailPattern, { vehicle, from, to }: Ride) {
  const boardingIndex = stations.indexOf(vehicle.stops[from].station);
  // a circular line has its first station again at the end
  const alightingIndex = stations.indexOf(vehicle.stops[to].station, boardingIndex + 1);
  return { boardingIndex, alightingIndex };
}

/** Returns a key that is the same for two routes with the same rides, even if they depart at different times. */
export function routeKeyOf({ steps }: Route): string {
  const stepKeys = steps.map(({ ride, transfer }) => {
    if (!ride) return transfer.to;
    const { lineKey, stops } = ride.vehicle;
    return `${lineKey} ${stops[ride.from].station} ${stops[ride.to].station}`;
  });
  return stepKeys.join(', ');
}

/**
 * Returns a few different routes, with the earliest arrival first. If nothing runs any more tonight, returns routes for
 * the next morning.
 */
export function findRoutes(request: RouteRequest): Route[] {
  const routesNow = findRoutesAt(request, request.start, MAX_WAIT_S);
  if (routesNow.length) return routesNow;
  const morningStart = Math.max(request.start, nearestMorning(request.start));
  return findRoutesAt(request, morningStart, MORNING.firstWaitS);
}

/** Returns when the morning begins: if `time` is before noon, on the same day, and otherwise on the next day. */
function nearestMorning(time: number): number {
  const midnight = midnightOf(dateAt(time));
  const isAfterNoon = time - midnight > DAY / 2;
  return midnight + MORNING.beginsS + (isAfterNoon ? DAY : 0);
}

function findRoutesAt(request: RouteRequest, start: number, firstWaitS: number): Route[] {
  const searchEnd = start + MAX_ROUTE_S;
  const days = request.daysBetween(start, searchEnd);
  const search: Search = { ...request, days, start, firstWaitS, latestArrival: searchEnd };
  const fastestFirst = searchRoutes(search).reverse(); // the search finds faster and faster routes
  const [fastest, ...slowerRoutes] = fastestFirst;
  if (!fastest) return [];

  const latestArrival = fastest.arrival + ALTERNATIVES.maxDelayS;
  const alternatives = [...slowerRoutes, ...findRoutesWithOtherLines(fastest, { ...search, latestArrival })].filter(
    (route) => route.arrival <= latestArrival && !visitsStopTwice(route),
  );
  const routes = [fastest, ...alternatives].sort(
    (left, right) => left.arrival - right.arrival || left.steps.length - right.steps.length,
  );
  return removeDuplicates(routes);
}

/** Of several routes with the same rides, keeps only the first. */
function removeDuplicates(routes: readonly Route[]): Route[] {
  const keys = routes.map(routeKeyOf);
  return routes.filter((_, index) => keys.indexOf(keys[index]) === index);
}

/**
 * Searches again for each line of the fastest route, without that line. This finds, for example, a local train instead
 * of the express.
 */
function findRoutesWithOtherLines(fastest: Route, search: Search): Route[] {
  const rides = ridesOf(fastest);
  const maxRides = Math.min(search.maxRides, rides.length + 1);
  const lineKeys = new Set(rides.map(({ vehicle }) => vehicle.lineKey));
  return [...lineKeys].slice(0, ALTERNATIVES.maxSearches).flatMap((avoidedLine) => {
    const isOffered: Search['isOffered'] = (vehicle) => vehicle.lineKey !== avoidedLine && search.isOffered(vehicle);
    return searchRoutes({ ...search, maxRides, isOffered });
  });
}

function visitsStopTwice({ firstStop, steps }: Route): boolean {
  const stops = [firstStop];
  for (const { ride, transfer } of steps) {
    if (transfer) {
      stops.push(transfer.to);
    } else {
      const stopsAfterBoarding = stopsOf(ride).slice(1);
      stops.push(...stopsAfterBoarding.map(({ station }) => station));
    }
  }
  return new Set(stops).size < stops.length;
}

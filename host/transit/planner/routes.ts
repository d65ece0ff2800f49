import type { RailPattern } from '../../../data/rail/network';
import { DAY, dateAt, HOUR, MINUTE, midnightOf } from '../../world/taipei';
import { MAX_WAIT_S, type Ride, type Route, type Search, searchRoutes } from './search';
import type { ServiceDay } from './vehicles';

type RouteRequest = Omit<Search, 'days' | 'latestArrival' | 'maxFirstWaitS'> & {
  daysBetween(from: number, to: number): ServiceDay[];
};

const MAX_ROUTE_S = 12 * HOUR;
const MORNING = { beginsS: 4 * HOUR, maxFirstWaitS: 3.5 * HOUR };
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
  const routesAtStart = findRoutesAt(request, request.start, MAX_WAIT_S);
  if (routesAtStart.length) return routesAtStart;
  return findRoutesAt(request, nextMorningStart(request.start), MORNING.maxFirstWaitS);
}

/** Returns when the next morning begins, or `time` itself if it is already morning. */
function nextMorningStart(time: number): number {
  const midnight = midnightOf(dateAt(time));
  const morningStart = midnight + MORNING.beginsS;
  const isAfterNoon = time - midnight > DAY / 2;
  return isAfterNoon ? morningStart + DAY : Math.max(morningStart, time);
}

function findRoutesAt(request: RouteRequest, start: number, maxFirstWaitS: number): Route[] {
  const searchEnd = start + MAX_ROUTE_S;
  const days = request.daysBetween(start, searchEnd);
  const search: Search = { ...request, days, start, maxFirstWaitS, latestArrival: searchEnd };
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
 * For each line of the fastest route, searches for a route that avoids this line. This finds, for example, a local
 * train instead of the express.
 */
function findRoutesWithOtherLines(fastest: Route, search: Search): Route[] {
  const rides = ridesOf(fastest);
  const maxRides = Math.min(search.maxRides, rides.length + 1);
  const lineKeys = new Set(rides.map(({ vehicle }) => vehicle.lineKey));
  return [...lineKeys].slice(0, ALTERNATIVES.maxSearches).flatMap((avoidedLine) => {
    const isAllowed: Search['isAllowed'] = (vehicle) => vehicle.lineKey !== avoidedLine && search.isAllowed(vehicle);
    return searchRoutes({ ...search, maxRides, isAllowed });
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

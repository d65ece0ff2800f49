import type { RailPattern } from '../../../data/rail/network';
import { DAY, dateAt, HOUR, MINUTE, midnightOf } from '../../world/taipei';
import { MAX_WAIT_S, type Ride, type Route, type Search, searchRoutes } from './search';
import type { ServiceDay } from './services';

type RouteRequest = Omit<Search, 'days' | 'latestArrival' | 'firstWaitS'> & {
  daysBetween(from: number, to: number): ServiceDay[];
};

const MAX_ROUTE_S = 12 * HOUR;
const MORNING = { beginsS: 4 * HOUR, firstWaitS: 3.5 * HOUR };
const ALTERNATIVES = { searches: 4, laterS: 25 * MINUTE };

export const ridesOf = ({ steps }: Route): Ride[] => steps.flatMap(({ ride }) => ride ?? []);

export const callsOf = ({ vehicle, from, to }: Ride) => vehicle.calls.slice(from, to + 1);

/**
 * Returns where a metro ride begins and ends, as indexes in the list of all stations of the line. An express train
 * passes some of the stations between them without stopping, but the app counts them all.
 */
export function patternRangeOf({ stations }: RailPattern, ride: Ride): [first: number, last: number] {
  const calls = callsOf(ride);
  const first = stations.indexOf(calls[0].station);
  return [first, stations.indexOf(calls[calls.length - 1].station, first + 1)];
}

/** Returns a key that is the same for two routes with the same rides, even if they depart at different times. */
export const routeKeyOf = ({ steps }: Route): string =>
  steps
    .map(({ ride, change }) =>
      ride
        ? `${ride.service.family} ${ride.vehicle.calls[ride.from].station} ${ride.vehicle.calls[ride.to].station}`
        : change.to,
    )
    .join(', ');

/**
 * Returns a few different routes, with the earliest arrival first. If nothing runs any more tonight, returns routes for
 * the next morning.
 */
export function findRoutes(request: RouteRequest): Route[] {
  const midnight = midnightOf(dateAt(request.start));
  const morning = midnight + MORNING.beginsS + (request.start - midnight > DAY / 2 ? DAY : 0);
  const now = findRoutesAt(request, request.start, MAX_WAIT_S);
  return now.length ? now : findRoutesAt(request, Math.max(request.start, morning), MORNING.firstWaitS);
}

function findRoutesAt(request: RouteRequest, start: number, firstWaitS: number): Route[] {
  const days = request.daysBetween(start, start + MAX_ROUTE_S);
  const search: Search = { ...request, days, start, firstWaitS, latestArrival: start + MAX_ROUTE_S };
  const found = searchRoutes(search);
  const best = found.at(-1);
  if (!best) return [];
  const latestArrival = best.arrival + ALTERNATIVES.laterS;
  const alternatives = findAlternatives(best, { ...search, latestArrival });
  const routes = [...found, ...alternatives]
    .filter((route) => route === best || (route.arrival <= latestArrival && !visitsStopTwice(route)))
    .sort((left, right) => left.arrival - right.arrival || left.steps.length - right.steps.length);
  return routes.filter(
    (route, index) => routes.findIndex((other) => routeKeyOf(other) === routeKeyOf(route)) === index,
  );
}

/**
 * Searches again without one of the lines of the best route. This finds, for example, a local train instead of the
 * express.
 */
function findAlternatives(best: Route, search: Search): Route[] {
  const rides = ridesOf(best);
  const maxRides = Math.min(search.maxRides, rides.length + 1);
  const families = [...new Set(rides.map(({ service }) => service.family))].slice(0, ALTERNATIVES.searches);
  return families.flatMap((avoidedFamily) => {
    const isOffered: Search['isOffered'] = (service) => service.family !== avoidedFamily && search.isOffered(service);
    return searchRoutes({ ...search, maxRides, isOffered });
  });
}

function visitsStopTwice(route: Route): boolean {
  const stops = route.steps.flatMap(({ ride, change }) =>
    ride
      ? callsOf(ride)
          .slice(1)
          .map(({ station }) => station)
      : change.to,
  );
  return new Set([route.firstStop, ...stops]).size <= stops.length;
}

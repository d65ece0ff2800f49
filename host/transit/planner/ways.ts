import type { RailPattern } from '../../../data/rail/network';
import { DAY, dateAt, HOUR, MINUTE, midnightOf } from '../../world/taipei';
import { MAX_WAIT_S, type Ride, type Search, searchWays, type Way } from './search';
import type { ServiceDay } from './services';

type Wish = Omit<Search, 'days' | 'latest' | 'firstWaitS'> & {
  daysBetween(from: number, to: number): ServiceDay[];
};

const MAX_WAY_S = 12 * HOUR;
const MORNING = { beginsS: 4 * HOUR, firstWaitS: 3.5 * HOUR };
const OTHER_WAYS = { searches: 4, laterS: 25 * MINUTE };

export const ridesOf = ({ steps }: Way): Ride[] => steps.flatMap(({ ride }) => ride ?? []);

export const callsOf = ({ vehicle, from, to }: Ride) => vehicle.calls.slice(from, to + 1);

/**
 * Returns the indexes of the stations in a metro's pattern at which a ride begins and ends. All stations between them
 * belong to the ride, because the guidance counts them on the way. A few trains pass some of them without stopping.
 */
export function patternRangeOf({ stations }: RailPattern, ride: Ride): [first: number, last: number] {
  const calls = callsOf(ride);
  const first = stations.indexOf(calls[0].station);
  return [first, stations.indexOf(calls[calls.length - 1].station, first + 1)];
}

/** Identifies a route regardless of the times at which it is taken. */
export const courseOf = ({ steps }: Way): string =>
  steps
    .map(({ ride, change }) =>
      ride
        ? `${ride.service.family} ${ride.vehicle.calls[ride.from].station} ${ride.vehicle.calls[ride.to].station}`
        : change.to,
    )
    .join(', ');

/**
 * Returns a few different routes, the earliest arrival first. If nothing runs any more, they begin the next morning.
 */
export function findWays(wish: Wish): Way[] {
  const midnight = midnightOf(dateAt(wish.start));
  const morning = midnight + MORNING.beginsS + (wish.start - midnight > DAY / 2 ? DAY : 0);
  const now = findWaysAt(wish, wish.start, MAX_WAIT_S);
  return now.length ? now : findWaysAt(wish, Math.max(wish.start, morning), MORNING.firstWaitS);
}

function findWaysAt(wish: Wish, start: number, firstWaitS: number): Way[] {
  const days = wish.daysBetween(start, start + MAX_WAY_S);
  const search: Search = { ...wish, days, start, firstWaitS, latest: start + MAX_WAY_S };
  const found = searchWays(search);
  const best = found.at(-1);
  if (!best) return [];
  // The other routes are the best ones without one of its lines, such as a local train instead of the express.
  const latest = best.arrival + OTHER_WAYS.laterS;
  const families = [...new Set(ridesOf(best).map(({ service }) => service.family))].slice(0, OTHER_WAYS.searches);
  const others = families.flatMap((family) =>
    searchWays({
      ...search,
      latest,
      maxRides: Math.min(search.maxRides, ridesOf(best).length + 1),
      isOffered: (service) => service.family !== family && wish.isOffered(service),
    }),
  );
  const ways = [...found, ...others]
    .filter((way) => way === best || (way.arrival <= latest && !doublesBack(way)))
    .sort((left, right) => left.arrival - right.arrival || left.steps.length - right.steps.length);
  return ways.filter((way, index) => ways.findIndex((other) => courseOf(other) === courseOf(way)) === index);
}

function doublesBack(way: Way): boolean {
  const stops = way.steps.flatMap(({ ride, change }) =>
    ride
      ? callsOf(ride)
          .slice(1)
          .map(({ station }) => station)
      : change.to,
  );
  return new Set([way.firstStop, ...stops]).size <= stops.length;
}

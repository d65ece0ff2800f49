import type { HeadwayReference, TransitDepartures } from '../../../app/src/journeys/transit/responses';
import type { RailPattern } from '../../../data/rail/network';
import { headwaysOf } from '../../../data/rail/timetable/headway-trips';
import { type Departure, dayKindOf, iterateDepartures } from '../../../data/rail/timetable/timetable';
import { Refusal } from '../../world/responses/asked';
import { DAY, dateAt, MINUTE, midnightOf } from '../../world/taipei';
import { askedStation, headOf, type Metro, publicId } from './catalog';

const FRESH_S = 180; // a board is refreshed every 90 s
const DEPARTURES_LISTED = 4;
const UNDER_WAY_S = 15 * MINUTE; // how far ahead the simulated trains are announced

/** When the times of an answer stop being good for a countdown. */
export const timingOf = (seconds: number, status: 'reference' | 'live') => ({
  server_time: seconds,
  transport_meta: { streams: { timing: { fresh_until: seconds + FRESH_S, source_status: status } } },
});

/** The published interval at an instant, on a line that has no timetable; else undefined. */
export function headwayAt(pattern: RailPattern, seconds: number): HeadwayReference | undefined {
  const date = dateAt(seconds);
  const periods = headwaysOf(pattern.id, dayKindOf(pattern.system, date))?.periods;
  if (!periods) return undefined;
  const minute = (seconds - midnightOf(date)) / MINUTE;
  const { shortest, longest } = periods.findLast(({ from }) => from <= minute) ?? periods[periods.length - 1];
  return { min_minutes: shortest, max_minutes: longest };
}

/** The next trains of a pattern that someone who is at the station from `ready` on can take to where they get off. */
export function nextTrains(
  pattern: RailPattern,
  station: string,
  alighting: string | undefined,
  ready: number,
  seconds: number,
) {
  const trains: Departure[] = [];
  for (const train of iterateDepartures(station, ready, ready + DAY, pattern)) {
    const stopsThere = train.trip.stops.some((stop, index) => index > train.stopIndex && stop.station === alighting);
    if (!alighting || stopsThere) trains.push(train);
    if (trains.length === DEPARTURES_LISTED) break;
  }
  const headway = headwayAt(pattern, ready);
  return {
    next_departures: headway
      ? []
      : trains.map(({ departure }) => ({ departure_at: departure, time_basis: 'scheduled' })),
    live_arrivals: trains
      .filter(({ arrival }) => arrival >= seconds && arrival < seconds + UNDER_WAY_S)
      .map(({ id, arrival }) => ({
        trip_id: id,
        arrival_at: arrival,
        observed_at: seconds,
        fetched_at: seconds,
        matches_service_type: true,
        time_basis: 'source_eta',
        freshness: 'fresh',
      })),
    headway_reference: headway,
  };
}

export function departuresAnswer(metro: Metro, query: URLSearchParams, seconds: number): TransitDepartures {
  const pattern = metro.patterns.get(query.get('pattern_id') ?? '');
  if (!pattern) throw new Refusal('unknown pattern');
  const station = askedStation(metro, query, 'station');
  const alighting = query.has('alighting') ? askedStation(metro, query, 'alighting') : undefined;
  const at = pattern.stations.indexOf(station);
  if (at < 0 || (alighting && pattern.stations.lastIndexOf(alighting) <= at)) {
    throw new Refusal('the pattern does not run between these stations');
  }
  const trains = nextTrains(pattern, station, alighting, seconds, seconds);
  return {
    ...headOf(metro),
    pattern_id: publicId(pattern.id),
    station: publicId(station),
    alighting: alighting && publicId(alighting),
    ...trains,
    ...timingOf(seconds, trains.live_arrivals.length ? 'live' : 'reference'),
  };
}

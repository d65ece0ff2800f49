import type { HeadwayReference, TransitDepartures } from '../../../app/src/journeys/transit/responses';
import type { RailPattern } from '../../../data/rail/network';
import { headwaysOf } from '../../../data/rail/timetable/headway-trips';
import { type Departure, dayKindOf, iterateDepartures } from '../../../data/rail/timetable/timetable';
import { Refusal } from '../../world/responses/api-request';
import { DAY, dateAt, MINUTE, midnightOf } from '../../world/taipei';
import { commonFieldsOf, type MetroCatalog, readStation, toPublicId } from './catalog';

const FRESH_S = 180; // departures count as current for this long; the app requests new ones every 90 s
const DEPARTURES_LISTED = 4;
const LIVE_ARRIVAL_S = 15 * MINUTE; // trains that arrive within this time are reported as live, later ones as planned

/** Returns the fields that tell the app for how long it may show a countdown to the departures in a response. */
export const createTimingFields = (seconds: number, status: 'reference' | 'live') => ({
  server_time: seconds,
  transport_meta: { streams: { timing: { fresh_until: seconds + FRESH_S, source_status: status } } },
});

/**
 * Returns how often trains run at a time, if the line has no timetable but publishes the interval between trains.
 * Otherwise returns undefined.
 */
export function headwayAt(pattern: RailPattern, seconds: number): HeadwayReference | undefined {
  const date = dateAt(seconds);
  const periods = headwaysOf(pattern.id, dayKindOf(pattern.system, date))?.periods;
  if (!periods) return undefined;
  const minute = (seconds - midnightOf(date)) / MINUTE;
  const { shortest, longest } = periods.findLast(({ from }) => from <= minute) ?? periods[periods.length - 1];
  return { min_minutes: shortest, max_minutes: longest };
}

/**
 * Returns the next trains that leave `station` after the time `readyAt`. If `alighting` is given, only trains that call
 * there.
 */
export function findNextTrains(
  pattern: RailPattern,
  station: string,
  alighting: string | undefined,
  readyAt: number,
  seconds: number,
) {
  const trains: Departure[] = [];
  for (const train of iterateDepartures(station, readyAt, readyAt + DAY, pattern)) {
    const stopsThere = train.trip.stops.some((stop, index) => index > train.stopIndex && stop.station === alighting);
    if (!alighting || stopsThere) trains.push(train);
    if (trains.length === DEPARTURES_LISTED) break;
  }
  const headway = headwayAt(pattern, readyAt);
  return {
    next_departures: headway
      ? []
      : trains.map(({ departure }) => ({ departure_at: departure, time_basis: 'scheduled' })),
    live_arrivals: trains
      .filter(({ arrival }) => arrival >= seconds && arrival < seconds + LIVE_ARRIVAL_S)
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

export function createDeparturesResponse(
  metro: MetroCatalog,
  query: URLSearchParams,
  seconds: number,
): TransitDepartures {
  const pattern = metro.patterns.get(query.get('pattern_id') ?? '');
  if (!pattern) throw new Refusal('unknown pattern');
  const station = readStation(metro, query, 'station');
  const alighting = query.has('alighting') ? readStation(metro, query, 'alighting') : undefined;
  const stationIndex = pattern.stations.indexOf(station);
  if (stationIndex < 0 || (alighting && pattern.stations.lastIndexOf(alighting) <= stationIndex)) {
    throw new Refusal('the pattern does not run between these stations');
  }
  const trains = findNextTrains(pattern, station, alighting, seconds, seconds);
  return {
    ...commonFieldsOf(metro),
    pattern_id: toPublicId(pattern.id),
    station: toPublicId(station),
    alighting: alighting && toPublicId(alighting),
    ...trains,
    ...createTimingFields(seconds, trains.live_arrivals.length ? 'live' : 'reference'),
  };
}

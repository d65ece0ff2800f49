import type { HeadwayReference, TransitDepartures } from '../../../app/src/journeys/transit/responses';
import type { RailPattern } from '../../../data/rail/network';
import { headwaysOf } from '../../../data/rail/timetable/headway-trips';
import { type Departure, dayKindOf, iterateDepartures } from '../../../data/rail/timetable/timetable';
import { Refusal } from '../../world/responses/api-request';
import { DAY, dateAt, MINUTE, midnightOf } from '../../world/taipei';
import { commonResponseFields, type MetroCatalog, readStationId, toIdInApp } from './catalog';

const FRESH_S = 180; // departures count as current for this long; the app requests new ones every 90 s
const DEPARTURES_LISTED = 4;
const LIVE_ARRIVAL_S = 15 * MINUTE; // trains that arrive within this time are reported as live, later ones as planned

/** Returns the fields that tell the app for how long it may show a countdown to the departures in a response. */
export const createTimingFields = (now: number, status: 'reference' | 'live') => ({
  server_time: now,
  transport_meta: { streams: { timing: { fresh_until: now + FRESH_S, source_status: status } } },
});

/**
 * Returns the interval between trains at the given time, for lines that publish only intervals and no timetable.
 * Returns undefined for all other lines.
 */
export function headwayAt(pattern: RailPattern, time: number): HeadwayReference | undefined {
  const date = dateAt(time);
  const periods = headwaysOf(pattern.id, dayKindOf(pattern.system, date))?.periods;
  if (!periods) return undefined;
  const minute = (time - midnightOf(date)) / MINUTE;
  const lastPeriod = periods[periods.length - 1]; // still applies after midnight, before the first period begins
  const { shortest, longest } = periods.findLast(({ from }) => from <= minute) ?? lastPeriod;
  return { min_minutes: shortest, max_minutes: longest };
}

type TrainRequest = {
  pattern: RailPattern;
  station: string;
  /** If given, only trains that stop at this station are returned. */
  alighting: string | undefined;
  /** When the passenger arrives on the platform, Unix seconds. */
  readyAt: number;
  now: number;
};

function findNextTrains({ pattern, station, alighting, readyAt }: Omit<TrainRequest, 'now'>): Departure[] {
  const trains: Departure[] = [];
  for (const train of iterateDepartures(station, readyAt, readyAt + DAY, pattern)) {
    const laterStops = train.trip.stops.slice(train.stopIndex + 1);
    if (alighting && !laterStops.some((stop) => stop.station === alighting)) continue;
    trains.push(train);
    if (trains.length === DEPARTURES_LISTED) break;
  }
  return trains;
}

/**
 * Returns the fields of a response that contain the next trains of a service pattern at a station. `next_departures` is
 * empty for lines without a timetable. `live_arrivals` simulates a live source whose trains are always on time.
 */
export function describeNextTrains(request: TrainRequest) {
  const { pattern, readyAt, now } = request;
  const trains = findNextTrains(request);
  const headway = headwayAt(pattern, readyAt);
  const hasTimetable = headway === undefined;
  return {
    next_departures: hasTimetable
      ? trains.map(({ departure }) => ({ departure_at: departure, time_basis: 'scheduled' }))
      : [],
    // Only the very next train: while it stands at the platform, the app then shows its departure by the timetable. With
    // later trains in this list, the app would show the one after it.
    live_arrivals: (hasTimetable ? trains.slice(0, 1) : trains)
      .filter(({ arrival }) => arrival >= now && arrival < now + LIVE_ARRIVAL_S)
      .map(({ id, arrival }) => ({
        trip_id: id,
        arrival_at: arrival,
        observed_at: now,
        fetched_at: now,
        matches_service_type: true,
        time_basis: 'source_eta',
        freshness: 'fresh',
      })),
    headway_reference: headway,
  };
}

export function createDeparturesResponse(metro: MetroCatalog, query: URLSearchParams, now: number): TransitDepartures {
  const pattern = metro.patternsByIdInApp.get(query.get('pattern_id') ?? '');
  if (!pattern) throw new Refusal('unknown pattern');
  const station = readStationId(metro, query, 'station');
  const alighting = query.has('alighting') ? readStationId(metro, query, 'alighting') : undefined;
  const stationIndex = pattern.stations.indexOf(station);
  const isAlightingBefore = alighting !== undefined && pattern.stations.lastIndexOf(alighting) <= stationIndex;
  if (stationIndex < 0 || isAlightingBefore) {
    throw new Refusal('the pattern does not run between these stations');
  }
  const nextTrains = describeNextTrains({ pattern, station, alighting, readyAt: now, now });
  return {
    ...commonResponseFields(metro),
    pattern_id: toIdInApp(pattern.id),
    station: toIdInApp(station),
    alighting: alighting && toIdInApp(alighting),
    ...nextTrains,
    ...createTimingFields(now, nextTrains.live_arrivals.length ? 'live' : 'reference'),
  };
}

import type { GeoPoint } from '../../core/geo-frame';
import { pageNow } from '../../runtime/requests/page-clock';

/** The answers of /api/transit, as the server writes them. Times are seconds since 1970, places WGS-84 degrees. */

export type TravelMode = 'to' | 'from';
export type ServiceType = 'express' | 'commuter';

export type TransitStation = { id: string; name: string; english?: string } & Partial<GeoPoint>;

/** One stopping pattern of a line. Patterns of one system and line with an equal direction run the same way. */
export type TransitPattern = {
  id: string;
  system: string;
  /** The line's code; its system and a colon may stand before it, a hyphen and more after it. */
  line?: string;
  route_id?: string;
  direction: number | string;
  /** The name of its last station. */
  destination?: string;
  /** Only on the Airport MRT. */
  service_type?: ServiceType;
  stations: readonly string[];
};

/** Terminal outlines and reference points of all airports. A vertex is [latitude, longitude]. */
export type AirportAreas = {
  schema_version: number;
  crs: string;
  axis_order: string;
  airports: readonly {
    airport: string;
    terminals: readonly { id: string; polygon: readonly (readonly [number, number])[] }[];
    reference_points: readonly GeoPoint[];
  }[];
};

type Answer = { schema_version: 1; airport: string };

export type TransitStations = Answer & { snapshot_id: string; stations: readonly TransitStation[] };

export type TransitCatalog = TransitStations & {
  airport_stations: readonly TransitStation[];
  patterns?: readonly TransitPattern[];
  airport_areas?: AirportAreas;
  /** `current_station_origin`: a plan that leaves the airport may begin at any station. */
  capabilities?: { current_station_origin?: boolean };
};

export type TransportMeta = { streams?: { timing?: { fresh_until?: number; source_status?: string } } };

/** The track of a ride, from its boarding to its alighting station. Its `id` is the pattern's. */
export type LegGeometry = {
  id: string;
  crs: string;
  axis_order: string;
  coordinates: readonly GeoPoint[];
  /** One for each station of the leg. */
  stop_distances: readonly { station: string; distance_m: number }[];
  length_m: number;
  gps_eligible: boolean;
  valid_until: number;
  verified: boolean;
  boarding_distance_m: number;
};

/** What may say who runs a ride, and on which line. */
export type ServiceFields = {
  mode?: string;
  system?: string;
  operator?: { id?: string; name?: string };
  line?: string;
  route_id?: string;
  pattern_id?: string;
  service_type?: string;
  line_name?: string;
  route_label?: string;
  route_number?: string;
  headsign?: string;
  destination?: string;
};

export type TransitLeg = ServiceFields & {
  /** A transfer is a walk inside or between stations. */
  mode: 'rail' | 'transfer';
  id: string;
  boarding_station: string;
  alighting_station: string;
  boarding_name?: string;
  alighting_name?: string;
  /** Of a ride: in running order, from the boarding to the alighting station. */
  stations?: readonly string[];
  stops?: readonly TransitStation[];
  train_type?: string | number;
  description?: string;
  travel_seconds?: number;
  estimated_arrival_at?: number | null;
  remaining_stops?: number;
  geometry?: LegGeometry | null;
};

export type TransitItinerary = {
  id: string;
  legs: readonly TransitLeg[];
  transfers?: number;
  estimated_arrival_at?: number | null;
  /** Read only without `estimated_arrival_at`. */
  estimated_arrival_window?: readonly number[] | null;
};

type Timed = { transport_meta?: TransportMeta; server_time?: number };

export type TransitPlan = Answer &
  Timed & {
    snapshot_id: string;
    mode: TravelMode;
    origin: string;
    destination: string;
    /** "current_leg" when it leaves from another station than the airport's. */
    context_kind?: string;
    origin_is_airport?: boolean;
    itineraries: readonly TransitItinerary[];
  };

export type ScheduledDeparture = { departure_at: number; time_basis: string };

export type LiveArrival = {
  arrival_at?: number | null;
  observed_at: number;
  fetched_at: number;
  matches_service_type: boolean;
  /** "source_eta": a prediction. "arrival_event": a train has just come in. */
  time_basis: string;
  freshness: string;
};

export type HeadwayReference = { min_minutes: number; max_minutes: number };

export type TransitDepartures = Answer &
  Timed & {
    pattern_id: string;
    station: string;
    alighting?: string;
    next_departures: readonly ScheduledDeparture[];
    live_arrivals: readonly LiveArrival[];
    headway_reference?: HeadwayReference | null;
  };

export type TransitPayloads = {
  catalog: TransitCatalog;
  stations: TransitStations;
  plan: TransitPlan;
  status: Answer;
  departures: TransitDepartures;
};
export type TransitKind = keyof TransitPayloads;

/** Its keys go into the query in their own order. */
export type TransitParameters = { airport: string } & Record<string, string>;

/** `offline`: the request failed, and this is the last good answer to it. */
export type TransitAnswer<Payload> = { payload: Payload; offline: boolean };

const MAX_BEHIND_MS = 180_000;
const MAX_AHEAD_MS = 60_000;
const USABLE_TIMINGS: readonly unknown[] = ['available', 'reference', 'live'];

/** Whether departure times are too old to be shown as times. `serverTime` counts seconds, `now` milliseconds. */
export function isTimingStale(meta: TransportMeta | null | undefined, serverTime: unknown, now = pageNow()): boolean {
  const timing = meta?.streams?.timing;
  if (timing) {
    const { fresh_until: until, source_status: status } = timing;
    return !(typeof until === 'number' && until * 1000 > now && USABLE_TIMINGS.includes(status));
  }
  const age = typeof serverTime === 'number' ? now - serverTime * 1000 : Number.NaN;
  return !(age <= MAX_BEHIND_MS && age >= -MAX_AHEAD_MS);
}

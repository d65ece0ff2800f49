import type { GeoPoint } from '../../core/geo-frame';
import { pageNow } from '../../runtime/requests/page-clock';

// These are the responses of /api/transit. Times are Unix seconds, and positions are WGS84 degrees.

export type TravelDirection = 'to' | 'from';
export type ServiceType = 'express' | 'commuter';

export type TransitStation = { id: string; name: string; english?: string } & Partial<GeoPoint>;

/**
 * A line's sequence of stops in one direction. Patterns of the same system and line with an equal `direction` run the
 * same way.
 */
export type TransitPattern = {
  id: string;
  system: string;
  /** The line's code, for example BL, BL-1 or TRTC:BL-1. */
  line?: string;
  route_id?: string;
  direction: number | string;
  /** Name of the last station. */
  destination?: string;
  /** Only for the Airport MRT. */
  service_type?: ServiceType;
  stations: readonly string[];
};

/** The reference points of each airport, and the outlines of its terminals as [latitude, longitude]. */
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
  /**
   * If `current_station_origin` is true, the server can plan a new route for a traveller that has already left the
   * airport, starting at their current station.
   */
  capabilities?: { current_station_origin?: boolean };
};

export type TransportMeta = { streams?: { timing?: { fresh_until?: number; source_status?: string } } };

/** The track of a ride from its boarding to its alighting station. `id` is that of the ride's `TransitPattern`. */
export type LegGeometry = {
  id: string;
  crs: string;
  axis_order: string;
  coordinates: readonly GeoPoint[];
  /** One entry for each station of the leg. */
  stop_distances: readonly { station: string; distance_m: number }[];
  length_m: number;
  gps_eligible: boolean;
  valid_until: number;
  verified: boolean;
  boarding_distance_m: number;
};

/** Fields that may identify the operator and line of a ride. */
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
  /** A transfer is a walk within or between stations. */
  mode: 'rail' | 'transfer';
  id: string;
  boarding_station: string;
  alighting_station: string;
  boarding_name?: string;
  alighting_name?: string;
  /** For rides: all stations in order, from boarding to alighting. */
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
  /** Used only if there is no `estimated_arrival_at`. */
  estimated_arrival_window?: readonly number[] | null;
};

type Timed = { transport_meta?: TransportMeta; server_time?: number };

export type TransitPlan = Answer &
  Timed & {
    snapshot_id: string;
    mode: TravelDirection;
    origin: string;
    destination: string;
    /** "current_leg" for the rest of a trip away from the airport, which begins at another station. */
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
  /** "source_eta" is a prediction, and "arrival_event" a train that has just arrived. */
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

/** The query parameters. They appear in the URL in the order in which they were added to this object. */
export type TransitParameters = { airport: string } & Record<string, string>;

/** If `offline` is true, the request has failed, and `payload` is the last valid response to the same request. */
export type TransitAnswer<Payload> = { payload: Payload; offline: boolean };

const MAX_BEHIND_MS = 180_000;
const MAX_AHEAD_MS = 60_000;
const USABLE_TIMINGS: readonly unknown[] = ['available', 'reference', 'live'];

/** Whether departure times are outdated. `serverTime` is in seconds, `now` in milliseconds. */
export function isTimingStale(meta: TransportMeta | null | undefined, serverTime: unknown, now = pageNow()): boolean {
  const timing = meta?.streams?.timing;
  if (timing) {
    const { fresh_until: until, source_status: status } = timing;
    const isUsable = typeof until === 'number' && until * 1000 > now && USABLE_TIMINGS.includes(status);
    return !isUsable;
  }
  const age = typeof serverTime === 'number' ? now - serverTime * 1000 : Number.NaN;
  const isRecent = age <= MAX_BEHIND_MS && age >= -MAX_AHEAD_MS; // False if the age is NaN.
  return !isRecent;
}

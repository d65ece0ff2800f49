import type { GeoPoint } from '../../core/geo-frame';
import {
  asRecord,
  type Fields,
  isArrayWithLength,
  isFiniteNumber,
  listOf,
  number,
  recordOf,
  text,
} from '../../core/readers';
import { roughDistanceMeters } from '../../flights/geo-helpers';
import { pageNow } from '../../runtime/requests/page-clock';
import { isInTaiwanBounds } from '../../runtime/requests/request-rules';
import type { ServiceFields } from '../transit/responses';
import { serviceReaders } from '../transit/validate';

// These journeys lead to an airport terminal on foot, by bus, metro and train. The server plans them. Times are ISO
// texts.

export type JourneyCapabilities = {
  schema_version: 2;
  provider_verified: true;
  provider_enabled: true;
  journeys_preview: true;
  airports: readonly string[];
};

/** An airport terminal. Its id is the airport's code, a colon and the terminal's id. */
export type JourneyDestination = GeoPoint & { id: string; label: string };

export type JourneyRequest = {
  schema_version: 2;
  request_id: string;
  airport: string;
  origin: GeoPoint & { label: string; source: 'current_location' | 'manual_place' | 'public_fixture' };
  destination: JourneyDestination & { kind: 'airport_terminal' };
  departure_time: string;
  preferences: {
    allowed_modes: readonly string[];
    max_alternatives: number;
    max_walk_m: number;
    max_transfers: number;
  };
};

export const journeyRideModes = ['bus', 'metro', 'light_rail', 'rail', 'hsr'] as const;
const LEG_MODES = ['walk', 'wait', 'transfer', ...journeyRideModes] as const;

export type JourneyPoint = GeoPoint & { name: string };

type JourneyStop = { name?: string; scheduled_departure_at?: string };

export type JourneyLeg = ServiceFields & {
  mode: (typeof LEG_MODES)[number];
  from: JourneyPoint;
  to: JourneyPoint;
  scheduled_departure_at: string;
  scheduled_arrival_at: string;
  duration_seconds: number;
  geometry: null;
  gps_progress_enabled: false;
  identity_status: 'provider_only';
  timing_basis: 'schedule_reference';
  distance_m?: number;
  stations?: readonly string[];
  intermediate_stops?: readonly JourneyStop[];
};

export type JourneyAlternative = {
  id: string;
  eligible_for_requested_departure: true;
  manual_guidance_only: true;
  gps_progress_enabled: false;
  summary: {
    walk_seconds: number;
    wait_seconds: number;
    transfer_count: number;
    timing_basis: 'schedule_reference';
    effective_departure_at: string;
    arrival_at: string | null;
    /** Counted from the requested departure time, including the wait before the first leg. */
    duration_seconds: number | null;
  };
  legs: readonly JourneyLeg[];
};

export type JourneyPreview = Pick<
  JourneyRequest,
  'schema_version' | 'request_id' | 'airport' | 'origin' | 'departure_time'
> & {
  destination: JourneyDestination;
  navigation: false;
  gps_progress_enabled: false;
  realtime: false;
  status: 'partial' | 'available' | 'unavailable';
  server_time: string;
  expires_at: string;
  alternatives: readonly JourneyAlternative[];
};

const SAME_PLACE_DEG = 0.00001;
const MAX_LEG_GAP_M = 220;
// Allowed differences in seconds, between times in the response or between them and the clock.
const TOLERANCE_S = { time: 2, duration: 5, serverClock: 120, departed: 30 };
const MAX_S = { validity: 180, leg: 172_800 };

/** Returns the server's capabilities, or null if it offers no journeys. */
export function readJourneyCapabilities(body: unknown): JourneyCapabilities | null {
  const { schema_version, provider_verified, provider_enabled, journeys_preview, airports } = asRecord(body);
  const isOffered = [provider_verified, provider_enabled, journeys_preview].every((flag) => flag === true);
  return schema_version === 2 && isOffered && Array.isArray(airports) ? (body as JourneyCapabilities) : null;
}

/** Converts an ISO text to Unix seconds. Invalid texts become NaN, so that all comparisons with them are false. */
const parseUnixSeconds = (isoText: unknown): number =>
  typeof isoText === 'string' ? Date.parse(isoText) / 1000 : Number.NaN;
const isCloseTo = (value: unknown, other: number, tolerance: number): boolean =>
  isFiniteNumber(value) && Math.abs(value - other) <= tolerance;
const isText = (value: unknown, maxLength: number): boolean => typeof value === 'string' && value.length <= maxLength;

const isSamePlace = (place: unknown, requested: GeoPoint): boolean =>
  isInTaiwanBounds(place) &&
  Math.abs(place.latitude - requested.latitude) < SAME_PLACE_DEG &&
  Math.abs(place.longitude - requested.longitude) < SAME_PLACE_DEG;

/** Returns a leg without those of its optional fields that are invalid. */
const removeInvalidOptionalFields = recordOf<
  ServiceFields & Pick<JourneyLeg, 'distance_m' | 'stations' | 'intermediate_stops'>
>({
  ...serviceReaders,
  distance_m: number,
  stations: listOf(text),
  intermediate_stops: listOf(recordOf<JourneyStop>({ name: text, scheduled_departure_at: text })),
});

/** Checks a response and returns it. Throws if any part of it is invalid. `now` is in seconds. */
export function validateJourneyPreview(body: unknown, request: JourneyRequest, now = pageNow() / 1000): JourneyPreview {
  const response = asRecord(body);
  const { alternatives, status } = response;
  const departure = parseUnixSeconds(request.departure_time);
  const validForS = parseUnixSeconds(response.expires_at) - now;
  const isValid =
    response.schema_version === 2 &&
    response.request_id === request.request_id &&
    response.airport === request.airport &&
    [response.navigation, response.gps_progress_enabled, response.realtime].every((flag) => flag === false) &&
    isSamePlace(response.origin, request.origin) &&
    isSamePlace(response.destination, request.destination) &&
    asRecord(response.destination).id === request.destination.id &&
    parseUnixSeconds(response.departure_time) === departure &&
    (status === 'partial' || status === 'available' || status === 'unavailable') &&
    isCloseTo(parseUnixSeconds(response.server_time), now, TOLERANCE_S.serverClock) &&
    validForS > 0 &&
    validForS <= MAX_S.validity &&
    isArrayWithLength(alternatives, 0, status === 'unavailable' ? 0 : 3) &&
    new Set(alternatives.map((one) => asRecord(one).id)).size === alternatives.length &&
    alternatives.every((one) => isValidAlternative(asRecord(one), departure, now));
  if (!isValid) throw new Error('大眾運輸旅程資料不完整，請重新規劃。');
  const preview = body as JourneyPreview;
  const withCheckedLegs = (one: JourneyAlternative) => ({
    ...one,
    legs: one.legs.map((leg) => removeInvalidOptionalFields(leg) as JourneyLeg),
  });
  return { ...preview, alternatives: preview.alternatives.map(withCheckedLegs) };
}

function isValidAlternative(alternative: Fields, requestedDeparture: number, now: number): boolean {
  if (!isText(alternative.id, 100) || !isArrayWithLength(alternative.legs, 1, 64)) return false;
  const legs = alternative.legs.map(asRecord);
  const summary = asRecord(alternative.summary);
  const isFromTimetableOnly =
    alternative.manual_guidance_only === true &&
    alternative.gps_progress_enabled === false &&
    summary.timing_basis === 'schedule_reference';
  return (
    isFromTimetableOnly &&
    alternative.eligible_for_requested_departure === true &&
    [summary.walk_seconds, summary.wait_seconds, summary.transfer_count].every(isNotNegative) &&
    legs.every(isValidLeg) &&
    legs.every((leg, index) => index === 0 || continuesFrom(leg, legs[index - 1]!)) &&
    isDepartureConsistent(summary, legs[0]!, Math.max(requestedDeparture, now - TOLERANCE_S.departed)) &&
    isArrivalConsistent(summary, legs.at(-1)!, requestedDeparture)
  );
}

const isNotNegative = (value: unknown): boolean => isFiniteNumber(value) && value >= 0;

/** Whether a journey's departure time agrees with its first leg, and is not before the earliest possible time. */
function isDepartureConsistent(summary: Fields, firstLeg: Fields, earliestDeparture: number): boolean {
  const departure = parseUnixSeconds(summary.effective_departure_at);
  const departureOfLeg = parseUnixSeconds(firstLeg.scheduled_departure_at);
  return isCloseTo(departure, departureOfLeg, TOLERANCE_S.time) && departure >= earliestDeparture;
}

/** Whether a journey's arrival time and duration agree with its last leg. The server may omit the arrival time. */
function isArrivalConsistent(summary: Fields, lastLeg: Fields, requestedDeparture: number): boolean {
  if (summary.arrival_at === null) return true;
  const arrivalOfLeg = parseUnixSeconds(lastLeg.scheduled_arrival_at);
  return (
    isCloseTo(parseUnixSeconds(summary.arrival_at), arrivalOfLeg, TOLERANCE_S.time) &&
    isCloseTo(summary.duration_seconds, arrivalOfLeg - requestedDeparture, TOLERANCE_S.duration)
  );
}

function isValidLeg(leg: Fields): boolean {
  const duration = parseUnixSeconds(leg.scheduled_arrival_at) - parseUnixSeconds(leg.scheduled_departure_at);
  const isFromTimetableOnly =
    leg.geometry === null &&
    leg.gps_progress_enabled === false &&
    leg.identity_status === 'provider_only' &&
    leg.timing_basis === 'schedule_reference';
  return (
    isFromTimetableOnly &&
    LEG_MODES.includes(leg.mode as JourneyLeg['mode']) &&
    [leg.from, leg.to].every((point) => isText(asRecord(point).name, 240) && isInTaiwanBounds(point)) &&
    duration >= 0 &&
    duration <= MAX_S.leg &&
    isCloseTo(leg.duration_seconds, duration, TOLERANCE_S.duration)
  );
}

/** Whether a leg starts where the previous one ends, and not before its arrival. */
function continuesFrom(leg: Fields, previous: Fields): boolean {
  return (
    roughDistanceMeters(leg.from as GeoPoint, previous.to as GeoPoint) <= MAX_LEG_GAP_M &&
    parseUnixSeconds(leg.scheduled_departure_at) >= parseUnixSeconds(previous.scheduled_arrival_at) - TOLERANCE_S.time
  );
}

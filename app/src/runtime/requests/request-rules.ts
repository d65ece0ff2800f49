import type { GeoPoint } from '../../core/geo-frame';
import { asRecord } from '../../core/readers';
import { sceneAirports } from '../app-config';
import { pageNow } from './page-clock';

const MAX_REQUEST_BYTES = 8192;
const MAX_RETRY_SECONDS = 900;
const TAIWAN = { latitude: [21.8, 26.5], longitude: [118, 122.6] } as const;
const ORIGIN_SOURCES = ['current_location', 'manual_place', 'public_fixture'];
const ZONED_TIME = /(?:Z|[+-]\d{2}:\d{2})$/;

const isWithin = (value: unknown, [low, high]: readonly [number, number]): boolean =>
  typeof value === 'number' && value >= low && value <= high;

/**
 * Whether a journey may start, pass or end at the position. The area is a little larger than that of the street map.
 */
export const isInTaiwanBounds = (place: unknown): place is GeoPoint =>
  isWithin(asRecord(place).latitude, TAIWAN.latitude) && isWithin(asRecord(place).longitude, TAIWAN.longitude);

/** Whether a parsed journey request is valid for the journey planner. */
export function isValidJourneyRequest(request: unknown): boolean {
  if (!request || new TextEncoder().encode(JSON.stringify(request)).length > MAX_REQUEST_BYTES) return false;
  const { schema_version, request_id, airport, departure_time, ...places } = asRecord(request);
  const origin = asRecord(places.origin);
  const destination = asRecord(places.destination);
  return (
    schema_version === 2 &&
    typeof request_id === 'string' &&
    /^[\w.:-]{1,64}$/.test(request_id) &&
    sceneAirports.includes(airport as string) &&
    ORIGIN_SOURCES.includes(origin.source as string) &&
    [origin, destination].every(isInTaiwanBounds) &&
    destination.kind === 'airport_terminal' &&
    typeof destination.id === 'string' &&
    destination.id.startsWith(`${airport}:`) &&
    typeof departure_time === 'string' &&
    ZONED_TIME.test(departure_time) &&
    !Number.isNaN(Date.parse(departure_time))
  );
}

/** Seconds to wait after a 429 response without Retry-After, by the reason that it gives. */
const WAIT_SECONDS: Readonly<Record<string, number>> = { busy: 2, rate_limited: 3, provider_rate_limited: 60 };
const DEFAULT_WAIT_S = 30;

export const defaultWaitSeconds = (reason: string): number =>
  Object.hasOwn(WAIT_SECONDS, reason) ? WAIT_SECONDS[reason]! : DEFAULT_WAIT_S;

/** Parses a Retry-After value, which is a number of seconds or an HTTP date. Returns whole seconds from 0 to 900. */
export function parseRetryAfter(value: unknown, now = pageNow()): number {
  const text = typeof value === 'string' ? value.trim() : '';
  if (!text) return 0;
  const seconds = Math.ceil(/^\d+$/.test(text) ? Number(text) : (Date.parse(text) - now) / 1000);
  return Number.isFinite(seconds) ? Math.min(Math.max(seconds, 0), MAX_RETRY_SECONDS) : 0;
}

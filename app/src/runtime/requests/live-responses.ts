import { isLookupOnlySchedule } from '../../flights/schedule-payload';
import { readSchedulePayload } from '../../flights/schedule-reader';
import type { NativeHttpRequest, NativeHttpResult } from '../native/native-bridge';

/** How a path of the API server is requested. */
export type ServerPathSettings = {
  method?: 'POST';
  readTimeoutMs?: number;
  /** Time limit for the whole call. Without it, only the connect and read timeouts of the native bridge apply. */
  timeoutMs?: number;
};

export const BRIDGE_DEFAULTS = {
  connectTimeout: 10_000,
  responseType: 'json',
  disableRedirects: true,
} as const satisfies Partial<NativeHttpRequest>;

export const SLOW_BOARD: ServerPathSettings = { readTimeoutMs: 45_000 };
export const SLOW_POSITIONS: ServerPathSettings = { readTimeoutMs: 45_000, timeoutMs: 60_000 };

/**
 * If a response is an airport's flight board, dispatches it as the page event `airport-app-schedule`. Ignores flight
 * searches, and boards without an airport, for which the trips page would show an error. Call it before the response is
 * passed to the code that requested it.
 */
export function dispatchIfSchedule({ pathname, searchParams }: URL, { status, data }: NativeHttpResult): void {
  if (pathname !== '/api/schedule' || status !== 200) return;
  if (searchParams.get('view') === 'lookup' || isLookupOnlySchedule(data)) return;
  const detail = readSchedulePayload(data);
  if (detail?.airport) document.dispatchEvent(new CustomEvent('airport-app-schedule', { detail }));
}

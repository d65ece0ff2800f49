import { isLookupOnlySchedule } from '../../flights/schedule-payload';
import { readSchedulePayload } from '../../flights/schedule-reader';
import type { NativeHttpRequest, NativeHttpResult } from '../native/native-bridge';

/** How one path of the API server is asked. */
export type LivePath = {
  method?: 'POST';
  readTimeoutMs?: number;
  /** The whole call is given up after this; without it the bridge's own time-outs are the only limit. */
  limitMs?: number;
};

export const BRIDGE_DEFAULTS = {
  connectTimeout: 10_000,
  responseType: 'json',
  disableRedirects: true,
} as const satisfies Partial<NativeHttpRequest>;

export const SLOW_BOARD: LivePath = { readTimeoutMs: 45_000 };
export const SLOW_POSITIONS: LivePath = { readTimeoutMs: 45_000, limitMs: 60_000 };

/**
 * Hands every new board to whoever follows schedules, before the caller sees it. A lookup is no board, and neither is
 * an answer that names no airport: the trips would refuse it, in a notice to somebody who has asked for nothing.
 */
export function announceSchedule({ pathname, searchParams }: URL, { status, data }: NativeHttpResult): void {
  if (pathname !== '/api/schedule' || status !== 200) return;
  if (searchParams.get('view') === 'lookup' || isLookupOnlySchedule(data)) return;
  const detail = readSchedulePayload(data);
  if (detail?.airport) document.dispatchEvent(new CustomEvent('airport-app-schedule', { detail }));
}

import { parseTaipeiTime, taipeiDateFormat, taipeiTimeFormat } from '../core/taipei-time';
import { pageNow } from '../runtime/requests/page-clock';
import { flightKind } from './flight-codes';
import { flightStatusLabel, flightStatusOf, isCancelledOrDiverted } from './flight-status-text';
import type { SchedulePayload, ScheduleRow } from './schedule-payload';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
export const CLOCK_TOLERANCE_MS = MINUTE; // The server's clock may be ahead of the phone's by this much.
export const MAX_FRESH_AGE_MS = 10 * MINUTE;

// ── The age of data ──

export type FreshnessOptions = {
  payload?: Pick<SchedulePayload, 'fetched_at' | 'status'>;
  /** Unix seconds, Unix milliseconds or a date and time as text. */
  fetchedAt?: string | number;
  fresh?: boolean;
  state?: string;
};

type DataFreshness = {
  /** Milliseconds since the data were fetched. NaN if that time is unknown. */
  age: number;
  /** The state that the source reports, such as "stale". */
  source: string | undefined;
  fresh: boolean;
};

/** Converts a time to Unix milliseconds. Accepts Unix seconds, Unix milliseconds or a text. NaN if it is invalid. */
export function toEpochMs(value: string | number | null | undefined): number {
  if (typeof value === 'number') return value < 1e12 ? value * 1000 : value;
  return parseTaipeiTime(value) * 1000;
}

const fetchedAtMs = ({ payload, fetchedAt }: FreshnessOptions): number => toEpochMs(fetchedAt || payload?.fetched_at);

const OUTDATED_STATES: readonly (string | undefined)[] = ['stale', 'unavailable', 'loading', 'error'];

export function dataFreshness(options: FreshnessOptions, now = pageNow()): DataFreshness {
  const age = now - fetchedAtMs(options);
  const reportedState = options.state || options.payload?.status;
  // If the age is NaN, both comparisons are false, so the data do not count as recent.
  const isRecent = age >= -CLOCK_TOLERANCE_MS && age < MAX_FRESH_AGE_MS;
  const isFresh = isRecent && options.fresh !== false && !OUTDATED_STATES.includes(reportedState);
  return { age, source: reportedState, fresh: isFresh };
}

/** The Taipei time of an update, with the date unless it is today. Empty if there is no valid time. */
export function formatUpdateTime(value: string | number | null | undefined, now = pageNow()): string {
  const at = toEpochMs(value);
  if (!Number.isFinite(at)) return '';
  const date = taipeiDateFormat.format(at);
  const clock = taipeiTimeFormat.format(at);
  return date === taipeiDateFormat.format(now) ? clock : `${date} ${clock}`;
}

// ── The destination's clock ──

type ZoneFormatters = Record<'clock' | 'label' | 'day', Intl.DateTimeFormat>;

const MAX_ZONES = 64;
const formatters = new Map<string, ZoneFormatters>();

/** Returns the formatters for a time zone. Throws if the browser does not know the zone. */
function timeZoneFormatters(zone: string): ZoneFormatters {
  const cached = formatters.get(zone);
  if (cached) return cached;
  const time = { timeZone: zone, hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const;
  const created: ZoneFormatters = {
    clock: new Intl.DateTimeFormat('en-GB', time),
    label: new Intl.DateTimeFormat('zh-TW', { ...time, month: '2-digit', day: '2-digit', timeZoneName: 'short' }),
    day: new Intl.DateTimeFormat('en-CA', { timeZone: zone, year: 'numeric', month: '2-digit', day: '2-digit' }),
  };
  if (formatters.size >= MAX_ZONES) formatters.clear();
  formatters.set(zone, created);
  return created;
}

const ZONED_DATE_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d{1,3})?)?(?:Z|[+-]\d\d:\d\d)$/;
const MAX_FLIGHT_MS = 72 * HOUR; // Longest believable flight, stops included.

/**
 * When a departure is scheduled to arrive at its destination, or undefined if that is not verified or not plausible.
 */
export function destinationScheduledArrival(row: ScheduleRow): { at: number; label: string } | undefined {
  const { destination_scheduled_arrival: arrival, destination_time_zone: zone } = row;
  if (flightKind(row) !== 'departure' || row.destination_arrival_verified !== true || isCancelledOrDiverted(row))
    return;
  if (!zone || !arrival || !ZONED_DATE_TIME.test(arrival)) return;
  const at = Date.parse(arrival);
  const duration = at - toEpochMs(row.scheduled);
  const isPlausible = duration > 0 && duration <= MAX_FLIGHT_MS; // False if the duration is NaN.
  if (!isPlausible) return;
  try {
    return { at, label: timeZoneFormatters(zone).label.format(at) };
  } catch {
    return; // The browser does not know this time zone.
  }
}

// ── The estimate ──

export type ArrivalEstimate = {
  at: number;
  /** The estimated arrival as time of day in the destination's time zone. */
  clock: string;
  /** The estimated arrival as date and time in the destination's time zone, followed by the name of the zone. */
  label: string;
  zone: string;
  /** An estimate expires together with the data it is based on. */
  validUntil: number;
  delayMinutes: number;
  basis: '實際出發' | '預計出發';
  /** Whether the flight arrives on another local date than scheduled. */
  changedDay: boolean;
};

const MAX_DEPARTURE_EARLY_MS = 24 * HOUR;
const MAX_DEPARTURE_DELAY_MS = 48 * HOUR;

/** The actual time of take-off. NaN if there is none, or if it is in the future and so only planned. */
export function actualDepartureMs(row: ScheduleRow, now: number): number {
  const actual = toEpochMs(row.actual);
  return actual <= now + CLOCK_TOLERANCE_MS ? actual : Number.NaN;
}

/**
 * Estimates when a departure arrives at its destination: at the scheduled time there, plus the delay of the departure.
 */
export function estimateArrival(
  row: ScheduleRow,
  options: FreshnessOptions = {},
  now = pageNow(),
): ArrivalEstimate | undefined {
  const scheduledArrival = destinationScheduledArrival(row);
  if (!scheduledArrival || !dataFreshness(options, now).fresh) return;

  const actual = actualDepartureMs(row, now);
  const isActual = Number.isFinite(actual);
  const departure = isActual ? actual : toEpochMs(row.estimated);
  const hasDeparted = isActual || flightStatusOf(row, flightStatusLabel(row)).state === 'completed';
  const isOverdue = !hasDeparted && departure <= now; // The estimated time has passed, and no new one is known.
  if (!Number.isFinite(departure) || isOverdue) return;

  const departureDelay = departure - toEpochMs(row.scheduled);
  if (departureDelay < -MAX_DEPARTURE_EARLY_MS || departureDelay > MAX_DEPARTURE_DELAY_MS) return;
  const delay = Math.max(0, departureDelay);
  const at = scheduledArrival.at + delay;
  const zone = row.destination_time_zone!;
  const { clock, label, day } = timeZoneFormatters(zone);
  return {
    at,
    clock: clock.format(at),
    label: label.format(at),
    zone,
    validUntil: fetchedAtMs(options) + MAX_FRESH_AGE_MS,
    delayMinutes: Math.round(delay / MINUTE),
    basis: isActual ? '實際出發' : '預計出發',
    changedDay: day.format(at) !== day.format(scheduledArrival.at),
  };
}

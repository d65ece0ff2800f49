import { parseTaipeiTime, taipeiDateFormat, taipeiTimeFormat } from '../core/taipei-time';
import { pageNow } from '../runtime/requests/page-clock';
import { flightKind } from './flight-codes';
import { flightStatusLabel, flightStatusOf, isCancelled } from './flight-status-text';
import type { SchedulePayload, ScheduleRow } from './schedule-payload';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
export const CLOCK_TOLERANCE_MS = MINUTE; // a server clock may run ahead of the phone's by this much
export const FRESH_MS = 10 * MINUTE;

// ── The age of data ──

export type FreshnessOptions = {
  payload?: Pick<SchedulePayload, 'fetched_at' | 'status'>;
  /** Seconds or milliseconds since 1970, or a date-time text. */
  fetchedAt?: string | number;
  fresh?: boolean;
  state?: string;
};

type DataFreshness = { age: number; source: string | undefined; fresh: boolean };

/** Milliseconds since 1970; NaN when there is no readable time. */
export function instantMs(value: string | number | null | undefined): number {
  if (typeof value === 'number') return value < 1e12 ? value * 1000 : value;
  return parseTaipeiTime(value) * 1000;
}

const fetchedAtMs = ({ payload, fetchedAt }: FreshnessOptions): number => instantMs(fetchedAt || payload?.fetched_at);

const OLD_SOURCES: readonly (string | undefined)[] = ['stale', 'unavailable', 'loading', 'error'];

export function dataFreshness(options: FreshnessOptions, now = pageNow()): DataFreshness {
  const age = now - fetchedAtMs(options);
  const source = options.state || options.payload?.status;
  const isRecent = age >= -CLOCK_TOLERANCE_MS && age < FRESH_MS; // no when the age is not a number
  return { age, source, fresh: isRecent && options.fresh !== false && !OLD_SOURCES.includes(source) };
}

/** The Taipei clock of an update, with its date when that is not today; empty without a readable time. */
export function formatUpdateTime(value: string | number | null | undefined, now = pageNow()): string {
  const at = instantMs(value);
  if (!Number.isFinite(at)) return '';
  const date = taipeiDateFormat.format(at);
  const clock = taipeiTimeFormat.format(at);
  return date === taipeiDateFormat.format(now) ? clock : `${date} ${clock}`;
}

// ── The destination's clock ──

type ZoneFormatters = Record<'clock' | 'label' | 'day', Intl.DateTimeFormat>;

const MAX_ZONES = 64;
const formatters = new Map<string, ZoneFormatters>();

/** Throws for a zone that nobody knows. */
function timeZoneFormatters(zone: string): ZoneFormatters {
  const known = formatters.get(zone);
  if (known) return known;
  const time = { timeZone: zone, hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const;
  const made: ZoneFormatters = {
    clock: new Intl.DateTimeFormat('en-GB', time),
    label: new Intl.DateTimeFormat('zh-TW', { ...time, month: '2-digit', day: '2-digit', timeZoneName: 'short' }),
    day: new Intl.DateTimeFormat('en-CA', { timeZone: zone, year: 'numeric', month: '2-digit', day: '2-digit' }),
  };
  if (formatters.size >= MAX_ZONES) formatters.clear();
  formatters.set(zone, made);
  return made;
}

const ZONED_DATE_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d{1,3})?)?(?:Z|[+-]\d\d:\d\d)$/;
const MAX_FLIGHT_MS = 72 * HOUR; // with its stops

/** When a departure is due at its destination, if that is verified and believable. */
export function destinationScheduledArrival(row: ScheduleRow): { at: number; label: string } | undefined {
  const { destination_scheduled_arrival: arrival, destination_time_zone: zone } = row;
  if (flightKind(row) !== 'departure' || row.destination_arrival_verified !== true || isCancelled(row)) return;
  if (!zone || !arrival || !ZONED_DATE_TIME.test(arrival)) return;
  const at = Date.parse(arrival);
  const duration = at - instantMs(row.scheduled);
  if (!(duration > 0 && duration <= MAX_FLIGHT_MS)) return;
  try {
    return { at, label: timeZoneFormatters(zone).label.format(at) };
  } catch {
    return; // an unknown zone has no clock to show
  }
}

// ── The estimate ──

export type ArrivalEstimate = {
  at: number;
  /** The destination's local clock. */
  clock: string;
  label: string;
  zone: string;
  /** An estimate is not shown longer than its data are fresh. */
  validUntil: number;
  delayMinutes: number;
  basis: '實際出發' | '預計出發';
  /** The aircraft arrives on another local day than planned. */
  changedDay: boolean;
};

const MAX_EARLY_MS = 24 * HOUR;
const MAX_LATE_MS = 48 * HOUR;

/** The time of take-off when it is a fact and not a plan; NaN otherwise. */
export function actualDepartureMs(row: ScheduleRow, now: number): number {
  const actual = instantMs(row.actual);
  return actual <= now + CLOCK_TOLERANCE_MS ? actual : Number.NaN;
}

/** The arrival of a departure: as planned at the destination, later by its delay here. */
export function estimateArrival(
  row: ScheduleRow,
  options: FreshnessOptions = {},
  now = pageNow(),
): ArrivalEstimate | undefined {
  const planned = destinationScheduledArrival(row);
  if (!planned || !dataFreshness(options, now).fresh) return;

  const actual = actualDepartureMs(row, now);
  const isActual = Number.isFinite(actual);
  const departure = isActual ? actual : instantMs(row.estimated);
  const hasLeft = isActual || flightStatusOf(row, flightStatusLabel(row)).state === 'completed';
  if (!Number.isFinite(departure) || (!hasLeft && departure <= now)) return;

  const lateness = departure - instantMs(row.scheduled);
  if (lateness < -MAX_EARLY_MS || lateness > MAX_LATE_MS) return;
  const delay = Math.max(0, lateness);
  const at = planned.at + delay;
  const zone = row.destination_time_zone!;
  const { clock, label, day } = timeZoneFormatters(zone);
  return {
    at,
    clock: clock.format(at),
    label: label.format(at),
    zone,
    validUntil: fetchedAtMs(options) + FRESH_MS,
    delayMinutes: Math.round(delay / MINUTE),
    basis: isActual ? '實際出發' : '預計出發',
    changedDay: day.format(at) !== day.format(planned.at),
  };
}

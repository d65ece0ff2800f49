import { isClockText, parseTaipeiTime, taipeiDate } from '../core/taipei-time';
import { flightKind } from './flight-codes';
import { isDoneAtThisAirport } from './flight-status-text';
import { remarkSaysUpcoming } from './remarks';
import type { ScheduleRow } from './schedule-payload';

// This module determines the date and time of flights, and which flights belong to today. Boards also have flights of
// other dates, and Taichung's board has times without dates.

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const MAX_EARLY_MS = 3 * HOUR_MS;

/** A flight of another date still belongs to today if it departs or lands this near to the current time. */
const NEAR_NOW_MS = {
  /** Passengers may still look for last night's flights. */
  past: 3 * HOUR_MS,
  /** The same as in the lists of current flights on the home page. */
  ahead: 3 * HOUR_MS,
};
const MAX_LISTED_AFTER_MS = HOUR_MS / 2;
const SOON_MS = HOUR_MS;
const MAX_OVERDUE_MS = 6 * HOUR_MS;
const MIN_RESCHEDULED_MS = HOUR_MS / 4;

/** The date of the scheduled time in Taipei. It stays the same if a delay moves the flight past midnight. */
export const scheduledDateOf = (row: ScheduleRow): string | undefined => row.date || row.scheduled?.slice(0, 10);

/**
 * The latest known time at which a flight departs or lands, as a date and time in the board's own format. Undefined if
 * the row only has times of day.
 */
export const serviceEventTime = (flight: ScheduleRow): string | undefined =>
  flight.actual || flight.estimated || flight.scheduled;

/**
 * Returns the scheduled date if the flight departs or lands on another date, otherwise an empty text. Pages show it, so
 * that last night's delayed flight is not taken for tonight's with the same code.
 */
export function scheduledDateIfNotExpectedThen(row: ScheduleRow): string {
  const expectedAt = expectedTimeMs(row);
  if (!row.date || Number.isNaN(expectedAt)) return '';
  return row.date === taipeiDate(expectedAt) ? '' : row.date;
}

const parseClockMs = (day: string | undefined, clock: string | undefined): number =>
  day && isClockText(clock) ? parseTaipeiTime(`${day}T${clock}`) * 1000 : Number.NaN;

/** The scheduled time in Unix milliseconds, or NaN. `day` is the date for rows that only have a time of day. */
export const scheduledTimeMs = (row: ScheduleRow, day = row.date): number =>
  row.scheduled ? parseTaipeiTime(row.scheduled) * 1000 : parseClockMs(day, row.scheduled_clock);

/**
 * The scheduled time as the board writes it. If that is only a time of day, the flight's date is added, to distinguish
 * flights with the same code on different days.
 */
export function scheduledTimeText({ scheduled, date, scheduled_clock: clock }: ScheduleRow): string {
  if (scheduled) return scheduled;
  return date && clock ? `${date} ${clock}` : (clock ?? '');
}

/** When the flight departs or lands: its actual, estimated or scheduled time. Unix milliseconds, or NaN. */
export function expectedTimeMs(row: ScheduleRow, day = row.date): number {
  const latestKnownTime = serviceEventTime(row);
  if (latestKnownTime) return parseTaipeiTime(latestKnownTime) * 1000;
  const scheduledAt = parseClockMs(day, row.scheduled_clock);
  const estimatedAt = parseClockMs(day, row.estimated_clock);
  if (Number.isNaN(estimatedAt)) return scheduledAt;
  if (Number.isNaN(scheduledAt)) return estimatedAt;
  // The estimated time of day can belong to the next or the previous date.
  const plausibleFrom = scheduledAt - MAX_EARLY_MS;
  const plausibleUntil = plausibleFrom + DAY_MS;
  if (estimatedAt < plausibleFrom) return estimatedAt + DAY_MS; // Scheduled for 23:50, expected at 00:20.
  if (estimatedAt >= plausibleUntil) return estimatedAt - DAY_MS; // Scheduled for 00:20, expected at 23:50.
  return estimatedAt;
}

/** How much later than scheduled the flight departs or lands. Negative if it is early, NaN without a time. */
export const delayMs = (row: ScheduleRow): number => expectedTimeMs(row) - scheduledTimeMs(row);

/**
 * Whether the flight is early or late enough for its expected time to be shown beside the scheduled one. Flights can be
 * early, for example before a typhoon.
 */
export const isRescheduled = (row: ScheduleRow): boolean => Math.abs(delayMs(row)) >= MIN_RESCHEDULED_MS;

/** Sorts flights by their expected time. Those without a time come first. */
export const sortByExpectedTime = <Row extends ScheduleRow>(rows: readonly Row[]): Row[] =>
  rows
    .map((row) => ({ row, at: expectedTimeMs(row) || 0 }))
    .sort((a, b) => a.at - b.at)
    .map(({ row }) => row);

/**
 * Whether the airport still expects a flight whose time has passed. Airports often publish no new time for a delayed
 * flight. `msUntilFlight` is negative once the time has passed.
 */
export function isOverdue(row: ScheduleRow, msUntilFlight: number): boolean {
  const hasRecentlyPassed = msUntilFlight < 0 && msUntilFlight >= -MAX_OVERDUE_MS;
  if (!hasRecentlyPassed || row.completed || row.cancelled) return false;
  return remarkSaysUpcoming(row.remark, flightKind(row) ?? 'departure');
}

/**
 * Whether a flight is one of today's, or departs or lands within a few hours of now. So last night's flights remain
 * after midnight: for three hours after their expected time, or for six if the airport still expects them.
 */
export function isTodayOrNearNow(row: ScheduleRow, now: number): boolean {
  if (isScheduledOrExpectedToday(row, now)) return true;
  const msUntilFlight = expectedTimeMs(row) - now;
  const isNearNow = msUntilFlight >= -NEAR_NOW_MS.past && msUntilFlight <= NEAR_NOW_MS.ahead;
  return isNearNow || isOverdue(row, msUntilFlight);
}

/**
 * Whether a flight appears in the lists of today's flights. This is stricter than `isTodayOrNearNow`. A flight of
 * another date appears only
 * - if it is due within the next hour,
 * - if its time has passed, but the airport still expects it, or
 * - if it was due in the past half hour and is not known to have departed or landed.
 */
export function isShownInTodaysLists(row: ScheduleRow, now: number): boolean {
  if (isScheduledOrExpectedToday(row, now)) return true;
  const msUntilFlight = expectedTimeMs(row) - now;
  if (msUntilFlight >= 0) return msUntilFlight <= SOON_MS;
  return isOverdue(row, msUntilFlight) || (!isDoneAtThisAirport(row) && msUntilFlight >= -MAX_LISTED_AFTER_MS);
}

/**
 * Groups rows by flight code. If a code occurs on two dates, the group only has the rows of the date that is nearer to
 * the current time. `timeOf` returns when a row's flight departs or lands, in Unix milliseconds or NaN.
 */
export function nearestDateRowsByCode<Row extends ScheduleRow>(
  rows: readonly Row[],
  now: number,
  codeOf: (row: Row) => string,
  timeOf: (row: Row) => number = (row) => expectedTimeMs(row),
): Map<string, Row[]> {
  const msFromNow = (row: Row) => {
    const time = timeOf(row);
    return Number.isNaN(time) ? Infinity : Math.abs(time - now);
  };
  const groups = new Map<string, Row[]>();
  for (const row of rows) {
    const code = codeOf(row);
    const group = groups.get(code);
    if (!group) groups.set(code, [row]);
    else if (scheduledDateOf(row) === scheduledDateOf(group[0])) group.push(row);
    else if (msFromNow(row) < msFromNow(group[0])) groups.set(code, [row]); // Replaces the rows of the other date.
  }
  return groups;
}

/** Whether the flight is scheduled for today, or departs or lands today. A time without a date counts as today. */
function isScheduledOrExpectedToday(row: ScheduleRow, now: number): boolean {
  const today = taipeiDate(now);
  const scheduledDate = scheduledDateOf(row);
  if (scheduledDate === today) return true;
  const expectedAt = expectedTimeMs(row);
  if (!Number.isNaN(expectedAt)) return taipeiDate(expectedAt) === today;
  return !scheduledDate && isClockText(row.scheduled_clock);
}

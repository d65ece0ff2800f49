import { isCalendarDate, isClockText, parseTaipeiTime, taipeiDate, taipeiTimeFormat } from '../../core/taipei-time';
import { relevantFlightTime } from '../../journeys/setting-out';
import { pageNow } from '../../runtime/requests/page-clock';
import { isPickUp } from '../guide/access-guide';
import type { TimeInputs, TripChoices } from './state';

/** Labels for the buffer time in minutes. This is the time between the trip and the flight. */
export const BUFFER_LABELS = new Map([
  [0, '不預留'],
  [30, '30 分鐘'],
  [60, '1 小時'],
  [90, '1.5 小時'],
  [120, '2 小時'],
  [180, '3 小時'],
]);
const DEFAULT_BUFFER_MINUTES = { to: 180, from: 60 };
const MINUTE_MS = 60_000;
const MAX_NOW_DIFFERENCE_MS = 900_000;
const MAX_FLIGHT_DELAY_MS = 6 * 3_600_000; // a flight counts as delayed for this long after its time has passed

export type PlanningTime = {
  date: string;
  clock: string;
  /** Whether the trip starts now, because neither the user nor a flight has set another time. */
  isNow: boolean;
  /** Epoch ms. */
  at: number;
  timeMode: 'depart' | 'arrive';
  bufferMinutes: number;
  /** Whether the trip is so far from now that the current departures are no help. */
  referenceOnly: boolean;
  note: string;
};

/**
 * Returns the time for which the trip is planned. This is the time that the user has set, or else the flight's time
 * with the buffer time, or else the current time.
 */
export function resolvePlanningTime(
  state: TimeInputs & Pick<TripChoices, 'mode' | 'item' | 'airport'>,
  now = pageNow(),
): PlanningTime {
  const { mode, item, travelDate, travelTime, manualTravelTime } = state;
  const isLeaving = mode === 'from';
  const defaultBufferMinutes = isPickUp(state) ? 0 : DEFAULT_BUFFER_MINUTES[isLeaving ? 'from' : 'to'];
  const bufferMinutes = BUFFER_LABELS.has(state.bufferMinutes!) ? state.bufferMinutes! : defaultBufferMinutes;
  const flightBasedAt = item
    ? relevantFlightTime(item.flight, now) + (isLeaving ? 1 : -1) * bufferMinutes * MINUTE_MS
    : Number.NaN;
  const hasFlightTime = Number.isFinite(flightBasedAt);
  const defaultAt = hasFlightTime ? flightBasedAt : now;
  const usesInputs = manualTravelTime === true || !hasFlightTime;
  const date = usesInputs && isCalendarDate(travelDate) ? travelDate : taipeiDate(defaultAt);
  const hasClock = usesInputs && isClockText(travelTime);
  const clock = hasClock ? travelTime : taipeiTimeFormat.format(defaultAt);
  const at = parseTaipeiTime(`${date}T${clock}:00`) * 1000;
  // A flight whose time has just passed is probably late. Its passengers still travel now, so the current departures
  // apply.
  const isTimeJustPassed = !usesInputs && at < now && now - at < MAX_FLIGHT_DELAY_MS;
  const referenceOnly = !isTimeJustPassed && (date !== taipeiDate(now) || Math.abs(at - now) > MAX_NOW_DIFFERENCE_MS);
  const departs = state.timeMode === 'depart' || isLeaving || (!item && state.timeMode !== 'arrive');
  const note = referenceOnly ? '指定日期／時間僅作行程規劃；目前班次與抵達時間不能代表該時段。' : '';
  return {
    date,
    clock,
    isNow: !hasClock && !hasFlightTime,
    at,
    timeMode: departs ? 'depart' : 'arrive',
    bufferMinutes,
    referenceOnly,
    note,
  };
}

export type TimeChange = 'date' | 'time' | 'buffer';

/**
 * Returns the new time settings after the user has changed the date, the time or the buffer time. Returns null if the
 * new value is invalid.
 */
export function timeInputsAfterChange(
  { date, clock }: PlanningTime,
  kind: TimeChange,
  value: string,
): TimeInputs | null {
  if (kind === 'date' && isCalendarDate(value)) return { travelDate: value, travelTime: clock, manualTravelTime: true };
  if (kind === 'time' && isClockText(value)) return { travelDate: date, travelTime: value, manualTravelTime: true };
  const isBufferTime = value !== '' && BUFFER_LABELS.has(Number(value));
  if (kind === 'buffer' && isBufferTime) return { bufferMinutes: Number(value), manualTravelTime: false };
  return null;
}

import { isCalendarDate, isClockText, parseTaipeiTime, taipeiDate, taipeiTimeFormat } from '../../core/taipei-time';
import { relevantFlightTime } from '../../journeys/setting-out';
import { pageNow } from '../../runtime/requests/page-clock';
import { isPickUp } from '../guide/access-guide';
import type { TabState, TimeInputs } from './state';

/** How long before a departure one wants to be there, or after an arrival to leave. */
export const BUFFER_LABELS = new Map([
  [0, '不預留'],
  [30, '30 分鐘'],
  [60, '1 小時'],
  [90, '1.5 小時'],
  [120, '2 小時'],
  [180, '3 小時'],
]);
const USUAL_BUFFER_MINUTES = { to: 180, from: 60 };
const MINUTE_MS = 60_000;
const LIKE_NOW_MS = 900_000;
const LATE_MS = 6 * 3_600_000; // the flight may be late, too; longer ago it is one of the past

export type PlanningTime = {
  date: string;
  clock: string;
  /** Neither the user nor a flight names a time: date and clock go on with the day. */
  isNow: boolean;
  /** Epoch ms. */
  at: number;
  timeMode: 'depart' | 'arrive';
  bufferMinutes: number;
  /** The trains of now say nothing about that time. */
  referenceOnly: boolean;
  note: string;
};

/** The time set by hand, else the flight's with its buffer, else now. */
export function resolvePlanningTime(
  state: TimeInputs & Pick<TabState, 'mode' | 'item' | 'airport'>,
  now = pageNow(),
): PlanningTime {
  const { mode, item, travelDate, travelTime, manualTravelTime } = state;
  const isLeaving = mode === 'from';
  const usualMinutes = isPickUp(state) ? 0 : USUAL_BUFFER_MINUTES[isLeaving ? 'from' : 'to'];
  const bufferMinutes = BUFFER_LABELS.has(state.bufferMinutes!) ? state.bufferMinutes! : usualMinutes;
  const byFlight = item
    ? relevantFlightTime(item.flight, now) + (isLeaving ? 1 : -1) * bufferMinutes * MINUTE_MS
    : Number.NaN;
  const hasFlightTime = Number.isFinite(byFlight);
  const usual = hasFlightTime ? byFlight : now;
  const takesInputs = manualTravelTime === true || !hasFlightTime;
  const date = takesInputs && isCalendarDate(travelDate) ? travelDate : taipeiDate(usual);
  const hasClock = takesInputs && isClockText(travelTime);
  const clock = hasClock ? travelTime : taipeiTimeFormat.format(usual);
  const at = parseTaipeiTime(`${date}T${clock}:00`) * 1000;
  const isLate = !takesInputs && at < now && now - at < LATE_MS; // and takes the next train, whatever was wished
  const referenceOnly = !isLate && (date !== taipeiDate(now) || Math.abs(at - now) > LIKE_NOW_MS);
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

/** The inputs after one of the time controls has changed; none for a value that is none. */
export function changedTime({ date, clock }: PlanningTime, kind: TimeChange, value: string): TimeInputs | null {
  if (kind === 'date' && isCalendarDate(value)) return { travelDate: value, travelTime: clock, manualTravelTime: true };
  if (kind === 'time' && isClockText(value)) return { travelDate: date, travelTime: value, manualTravelTime: true };
  if (kind === 'buffer' && value && BUFFER_LABELS.has(Number(value)))
    return { bufferMinutes: Number(value), manualTravelTime: false };
  return null;
}

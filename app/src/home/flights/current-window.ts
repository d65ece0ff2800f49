import { parseTaipeiTime, taipeiDate, taipeiTimeFormat } from '../../core/taipei-time';
import {
  isOfficialDisplaySchedule,
  nextFlights,
  type ScheduleKind,
  type SchedulePayload,
  type ScheduleRow,
  serviceEventTime,
  uniqueServices,
} from '../../flights/schedule-payload';
import { pageNow } from '../../runtime/requests/page-clock';

const MINUTE_MS = 60_000;
const AHEAD_MS = 180 * MINUTE_MS;

/** Since midnight; NaN for anything but a clock. */
function clockMs(clock: string | undefined): number {
  const parts = /^([01]\d|2[0-3]):([0-5]\d)$/.exec(clock ?? '');
  return parts ? (Number(parts[1]) * 60 + Number(parts[2])) * MINUTE_MS : Number.NaN;
}

/** The flights that matter now at one airport, earliest first: from half an hour ago to three hours ahead. */
export function currentHomeScheduleRows(
  payload: SchedulePayload | undefined,
  kind: ScheduleKind,
  now = pageNow(),
): ScheduleRow[] {
  const official = isOfficialDisplaySchedule(payload);
  const rows: ScheduleRow[] = official ? payload.rows : uniqueServices(payload);
  const today = taipeiDate(now);
  const todayMs = clockMs(taipeiTimeFormat.format(now)) + (now % MINUTE_MS);

  /** A board without dates is read by its clocks, and those do not reach past midnight. */
  function clockLeft(row: ScheduleRow & { service_date?: string }): number {
    const date = row.date || row.service_date || payload?.service_date;
    if (date && date !== today) return Number.NaN;
    const clock = official ? row.scheduled_clock : row.estimated_clock || row.scheduled_clock;
    return clockMs(clock) - todayMs;
  }
  const datedLeft = (row: ScheduleRow) => parseTaipeiTime(serviceEventTime(row)) * 1000 - now;
  const isClockOnly = official || payload?.service_date_verified === false;
  return nextFlights(rows, kind, isClockOnly ? clockLeft : datedLeft, AHEAD_MS);
}

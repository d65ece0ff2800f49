import { parseTaipeiTime, taipeiDate, taipeiTimeFormat } from '../../core/taipei-time';
import {
  isOfficialDisplaySchedule,
  type ScheduleKind,
  type SchedulePayload,
  type ScheduleRow,
  serviceEventTime,
  uniqueServices,
} from '../../flights/schedule-payload';

const MOST_ROWS = 10;
const AHEAD_MIN = 180;
const KEPT_MIN = { completed: 15, others: 30 };
const MINUTE_MS = 60_000;

/** Minutes since midnight; NaN for anything but a clock. */
function clockMinutes(clock: string | undefined): number {
  const parts = /^([01]\d|2[0-3]):([0-5]\d)$/.exec(clock ?? '');
  return parts ? Number(parts[1]) * 60 + Number(parts[2]) : Number.NaN;
}

/** The flights that matter now at one airport, earliest first: from half an hour ago to three hours ahead. */
export function currentHomeScheduleRows(
  payload: SchedulePayload | undefined,
  kind: ScheduleKind,
  now: number = Date.now(),
): ScheduleRow[] {
  const official = isOfficialDisplaySchedule(payload);
  const rows: ScheduleRow[] = official ? payload.rows : uniqueServices(payload);
  const today = taipeiDate(now);
  const minutesToday = clockMinutes(taipeiTimeFormat.format(now)) + (now % MINUTE_MS) / MINUTE_MS;

  /** A board without dates is read by its clocks, and those do not reach past midnight. */
  function clockOffset(row: ScheduleRow & { service_date?: string }): number {
    const date = row.date || row.service_date || payload?.service_date;
    if (date && date !== today) return Number.NaN;
    const clock = official ? row.scheduled_clock : row.estimated_clock || row.scheduled_clock;
    return clockMinutes(clock) - minutesToday;
  }
  const datedOffset = (row: ScheduleRow) => (parseTaipeiTime(serviceEventTime(row)) * 1000 - now) / MINUTE_MS;
  const offsetOf = official || payload?.service_date_verified === false ? clockOffset : datedOffset;

  return rows
    .filter((row) => (row.kind ?? row.direction) === kind)
    .map((row) => ({ row, offset: offsetOf(row) }))
    .filter(({ row, offset }) => {
      const kept = row.completed ? KEPT_MIN.completed : KEPT_MIN.others;
      return offset >= -kept && offset <= AHEAD_MIN; // no when there is no time
    })
    .sort((a, b) => a.offset - b.offset)
    .slice(0, MOST_ROWS)
    .map(({ row }) => row);
}

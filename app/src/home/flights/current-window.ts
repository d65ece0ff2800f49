import { taipeiDate } from '../../core/taipei-time';
import { expectedTimeMs } from '../../flights/flight-day';
import {
  inClockOrder,
  isOfficialDisplaySchedule,
  nextFlights,
  type ScheduleKind,
  type SchedulePayload,
  type ScheduleRow,
  uniqueServices,
} from '../../flights/schedule-payload';
import { pageNow } from '../../runtime/requests/page-clock';
import { isClockOnly } from './rows';

const AHEAD_MS = 180 * 60_000;

/** The flights that matter now at one airport, earliest first: from half an hour ago to three hours ahead. */
export function currentHomeScheduleRows(
  payload: SchedulePayload | undefined,
  kind: ScheduleKind,
  now = pageNow(),
): ScheduleRow[] {
  const rows: ScheduleRow[] = isOfficialDisplaySchedule(payload) ? payload.rows : uniqueServices(payload);
  const day = payload?.service_date || taipeiDate(now); // of bare clocks; those do not reach past midnight
  const next = nextFlights(rows, kind, (row) => expectedTimeMs(row, row.date || day) - now, AHEAD_MS);
  return isClockOnly(payload) ? inClockOrder(next) : next;
}

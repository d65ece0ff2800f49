import { taipeiDate } from '../../core/taipei-time';
import { expectedTimeMs } from '../../flights/flight-day';
import {
  isTaichungBoard,
  nextFlights,
  type ScheduleKind,
  type SchedulePayload,
  type ScheduleRow,
  sortByScheduledClock,
  uniqueServices,
} from '../../flights/schedule-payload';
import { pageNow } from '../../runtime/requests/page-clock';
import { boardLacksDates } from './rows';

const LOOKAHEAD_MS = 180 * 60_000;

/** Returns the current flights of an airport, earliest first: from half an hour ago to three hours ahead. */
export function currentHomeScheduleRows(
  payload: SchedulePayload | undefined,
  kind: ScheduleKind,
  now = pageNow(),
): ScheduleRow[] {
  // Taichung's board has one row for each flight. Others repeat a flight for each airline that sells it.
  const flights: ScheduleRow[] = isTaichungBoard(payload) ? payload.rows : uniqueServices(payload);
  const day = payload?.service_date || taipeiDate(now); // The date for rows that only have a time of day.
  const next = nextFlights(flights, kind, (row) => expectedTimeMs(row, row.date || day) - now, LOOKAHEAD_MS);
  return boardLacksDates(payload) ? sortByScheduledClock(next) : next;
}

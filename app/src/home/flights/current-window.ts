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
import { lacksRowDates } from './rows';

const LOOKAHEAD_MS = 180 * 60_000;

/** Returns the current flights of an airport, earliest first: from half an hour ago to three hours ahead. */
export function currentHomeScheduleRows(
  payload: SchedulePayload | undefined,
  kind: ScheduleKind,
  now = pageNow(),
): ScheduleRow[] {
  // Taichung's board has one row for each flight. Others repeat a flight for each airline that sells it.
  const flights: ScheduleRow[] = isTaichungBoard(payload) ? payload.rows : uniqueServices(payload);
  const boardDate = payload?.service_date || taipeiDate(now);
  const msUntilFlight = (flight: ScheduleRow) => expectedTimeMs(flight, flight.date || boardDate) - now;
  const currentFlights = nextFlights(flights, kind, msUntilFlight, LOOKAHEAD_MS);
  // nextFlights() has sorted the flights by expected time. A board without dates shows scheduled times instead.
  return lacksRowDates(payload) ? sortByScheduledClock(currentFlights) : currentFlights;
}

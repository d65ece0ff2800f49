// Not built yet: which departures stand at their gates. None does.
import type { SchedulePayload, ScheduleRow } from '../flights/schedule-payload';

/** A departure that deserves an aircraft at its stand. */
export type ParkedDepartureRow = ScheduleRow & {
  key: string;
  /** To its departure, negative after it. */
  seconds: number;
  aliases: string[];
  models: string[];
  state: string;
  official: false;
  confirmedDeparture?: boolean;
  continuedAfterClosure?: boolean;
  /** Unix seconds. */
  departureStartedAt?: number;
};

/** `now` on the page clock, seconds; `previous` are the flights that stand there already. */
export function parkedDepartureRows(
  _schedule: SchedulePayload | undefined,
  _now: number,
  _previous: readonly ScheduleRow[] = [],
): ParkedDepartureRow[] {
  return [];
}

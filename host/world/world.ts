import type { Flight } from './flight';
import { HOUR, midnightOf, nextDate } from './taipei';
import { planDay } from './timetable/day-plan';
import { DAY_STARTS, trafficDateAt } from './timetable/timetable';

const KEPT_DAYS = 4;
const OVERLAP_S = 1.5 * HOUR; // a flight is in the air this long before its traffic day begins or after it ends

const plans = new Map<string, Flight[]>();

/** Everything that flies on a traffic day. The first call for a day works it out, which takes about a second. */
export function flightsOf(date: string): readonly Flight[] {
  let plan = plans.get(date);
  if (!plan) {
    plan = planDay(date);
    plans.set(date, plan);
    for (const old of plans.keys()) if (plans.size > KEPT_DAYS) plans.delete(old);
  }
  return plan;
}

/** The flights that may be sending at an instant, Unix seconds: some have stood at their stands since the day before. */
export function flightsAround(seconds: number): readonly Flight[] {
  const date = trafficDateAt(seconds);
  const known = flightsOnDate(date);
  const left = midnightOf(date) + DAY_STARTS + 24 * HOUR - seconds;
  return left < OVERLAP_S ? [...known, ...flightsOf(nextDate(date))] : known;
}

/** The flights whose planned times can lie on a calendar date: its early hours belong to the traffic day before. */
export const flightsOnDate = (date: string): readonly Flight[] => [
  ...flightsOf(nextDate(date, -1)),
  ...flightsOf(date),
];

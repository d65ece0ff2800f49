import { setImmediate as letOthersIn } from 'node:timers/promises';
import type { Flight } from './flight';
import { dateAt, HOUR, midnightOf, nextDate } from './taipei';
import { planDay } from './timetable/day-plan';
import { DAY_STARTS, trafficDateAt } from './timetable/timetable';

const KEPT_DAYS = 5;
const OVERLAP_S = 1.5 * HOUR; // a flight is in the air this long before its traffic day begins or after it ends

const AHEAD_S = 2 * HOUR; // a day is planned this long before anybody can ask for it
const SLICE_MS = 30;

const plans = new Map<string, Flight[]>();
const begun = new Map<string, ReturnType<typeof planDay>>();

/** Everything that flies on a traffic day. One that was not planned ahead is worked out now. */
export function flightsOf(date: string): readonly Flight[] {
  while (!isPlanned(date));
  return plans.get(date)!;
}

/** Takes the plan of a day one step further, and says whether it is ready. */
function isPlanned(date: string): boolean {
  if (plans.has(date)) return true;
  const work = begun.get(date) ?? planDay(date);
  begun.delete(date); // one that fails begins anew
  const { done, value } = work.next();
  if (!done) {
    begun.set(date, work);
    return false;
  }
  plans.set(date, value);
  for (const old of plans.keys()) if (plans.size > KEPT_DAYS) plans.delete(old);
  return true;
}

/**
 * Plans the days of which boards and positions tell at an instant or soon after, and lets others in meanwhile. Who looks
 * up one of yesterday's flights needs two days back.
 */
export async function planAhead(seconds: number, daysBack = 2): Promise<void> {
  const last = dateAt(seconds + AHEAD_S);
  for (let date = nextDate(trafficDateAt(seconds), -daysBack); date <= last; date = nextDate(date)) {
    let sliceEnd = performance.now() + SLICE_MS;
    while (!isPlanned(date)) {
      if (performance.now() < sliceEnd) continue;
      await letOthersIn();
      sliceEnd = performance.now() + SLICE_MS;
    }
  }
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

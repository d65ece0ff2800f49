import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import type { Flight } from './flight';
import { dateAt, HOUR, midnightOf, nextDate } from './taipei';
import { planDay } from './timetable/day-plan';
import { DAY_STARTS, trafficDateAt } from './timetable/timetable';

const KEPT_DAYS = 5;
// a flight may still be in the air this long after its traffic day, or already this long before it
const OVERLAP_S = 1.5 * HOUR;

const AHEAD_S = 2 * HOUR; // days are planned this long before they can be requested
const SLICE_MS = 30;

const plans = new Map<string, Flight[]>();
const unfinishedPlans = new Map<string, ReturnType<typeof planDay>>();

/** Returns all flights of a traffic day. Plans the day now, if it was not planned ahead. */
export function flightsOf(date: string): readonly Flight[] {
  while (!continuePlan(date));
  return plans.get(date)!;
}

/** Runs the next step of a day's plan. Returns whether the plan is complete. */
function continuePlan(date: string): boolean {
  if (plans.has(date)) return true;
  const work = unfinishedPlans.get(date) ?? planDay(date);
  unfinishedPlans.delete(date); // if a step fails, the next call starts again
  const { done, value } = work.next();
  if (!done) {
    unfinishedPlans.set(date, work);
    return false;
  }
  plans.set(date, value);
  for (const old of plans.keys()) if (plans.size > KEPT_DAYS) plans.delete(old);
  return true;
}

/**
 * Plans the days that are needed at an instant or soon after. Pauses often, so that the host can handle requests. With
 * `daysBack`, previous days are planned, too: a lookup of yesterday's flights needs two.
 */
export async function planAhead(seconds: number, daysBack = 2): Promise<void> {
  const last = dateAt(seconds + AHEAD_S);
  for (let date = nextDate(trafficDateAt(seconds), -daysBack); date <= last; date = nextDate(date)) {
    let sliceEnd = performance.now() + SLICE_MS;
    while (!continuePlan(date)) {
      if (performance.now() < sliceEnd) continue;
      await yieldToEventLoop();
      sliceEnd = performance.now() + SLICE_MS;
    }
  }
}

/**
 * Returns the flights that may be transmitting at an instant (Unix seconds). Some aircraft have stood at their stands
 * since the day before.
 */
export function flightsAround(seconds: number): readonly Flight[] {
  const date = trafficDateAt(seconds);
  const known = flightsOnDate(date);
  const remainingS = midnightOf(date) + DAY_STARTS + 24 * HOUR - seconds;
  return remainingS < OVERLAP_S ? [...known, ...flightsOf(nextDate(date))] : known;
}

/**
 * Returns all flights that may be planned for a calendar date. The early hours of a date belong to the previous traffic
 * day.
 */
export const flightsOnDate = (date: string): readonly Flight[] => [
  ...flightsOf(nextDate(date, -1)),
  ...flightsOf(date),
];

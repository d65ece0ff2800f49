import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import type { Flight } from './flight';
import { dateAt, HOUR, midnightOf, nextDate } from './taipei';
import { planDay } from './timetable/day-plan';
import { DAY_STARTS, trafficDateAt } from './timetable/timetable';

const KEPT_DAYS = 5;
const OVERLAP_S = 1.5 * HOUR; // a flight may be in the air this long before its traffic day begins or after it ends

const AHEAD_S = 2 * HOUR; // days are planned this long before anyone can request them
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
 * Plans the days that boards and positions need at an instant or soon after. Pauses often, so that the host can handle
 * requests. A lookup of yesterday's flights needs two days back.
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
 * Returns the flights whose planned times can be on a calendar date. Its early hours belong to the previous traffic
 * day.
 */
export const flightsOnDate = (date: string): readonly Flight[] => [
  ...flightsOf(nextDate(date, -1)),
  ...flightsOf(date),
];

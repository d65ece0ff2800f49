import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import type { Flight } from './flight';
import { addDays, DAY, dateAt, HOUR, nextDate } from './taipei';
import { planDay } from './timetable/day-plan';
import { trafficDateAt, trafficDayStart } from './timetable/traffic-day';

const KEPT_DAYS = 5; // maximum number of days whose plans are stored
// The flights of the next traffic day are included from this long before it begins: some are already in the air.
const NEXT_DAY_INCLUDED_BEFORE_S = 1.5 * HOUR;

const AHEAD_S = 2 * HOUR; // the flights of a day are planned this long before a page can ask for them
const SLICE_MS = 30; // while a day is planned, the host can handle requests after each time slice

const plans = new Map<string, Flight[]>();
const unfinishedPlans = new Map<string, ReturnType<typeof planDay>>();

/**
 * Returns all flights of a traffic day. If the day is not planned yet, plans it now, which takes one or two seconds.
 */
export function flightsOfTrafficDay(date: string): readonly Flight[] {
  while (!plans.has(date)) planNextPart(date);
  return plans.get(date)!;
}

/** Runs the next step of planning a day. The last step puts the flights into `plans`. */
function planNextPart(date: string): void {
  const planning = unfinishedPlans.get(date) ?? planDay(date);
  unfinishedPlans.delete(date); // if this step throws an error, the next call starts the plan again
  const step = planning.next();
  if (!step.done) {
    unfinishedPlans.set(date, planning);
    return;
  }
  plans.set(date, step.value);
  const [firstStoredDate] = plans.keys();
  if (plans.size > KEPT_DAYS) plans.delete(firstStoredDate);
}

/**
 * Plans the traffic days whose flights are needed now or soon, and as many previous days as `previousDays` says. Pauses
 * often, so that the host can handle requests.
 */
export async function planDaysAround(seconds: number, previousDays: number): Promise<void> {
  const firstDate = addDays(trafficDateAt(seconds), -previousDays);
  const lastDate = dateAt(seconds + AHEAD_S);
  for (let date = firstDate; date <= lastDate; date = nextDate(date)) {
    let sliceEnd = performance.now() + SLICE_MS;
    while (!plans.has(date)) {
      planNextPart(date);
      if (performance.now() < sliceEnd) continue;
      await yieldToEventLoop();
      sliceEnd = performance.now() + SLICE_MS;
    }
  }
}

/**
 * Returns the flights whose aircraft may be transmitting at a time (Unix seconds). This includes aircraft that have
 * been parked since the day before.
 */
export function flightsOfDaysAround(seconds: number): readonly Flight[] {
  const today = trafficDateAt(seconds);
  const dates = [addDays(today, -1), today];
  const todayEndsAt = trafficDayStart(today) + DAY;
  if (todayEndsAt - seconds < NEXT_DAY_INCLUDED_BEFORE_S) dates.push(nextDate(today));
  return dates.flatMap(flightsOfTrafficDay);
}

/**
 * Returns all flights that can take place on a calendar date. The first hours of the date belong to the previous
 * traffic day.
 */
export const flightsOnCalendarDate = (date: string): readonly Flight[] =>
  [addDays(date, -1), date].flatMap(flightsOfTrafficDay);

import { DAY, dateAt, HOUR, midnightOf } from '../taipei';

/**
 * Seconds after midnight at which a traffic day begins. No aircraft moves on a runway at that time of the night, so
 * each day can be planned without the others.
 */
export const DAY_START_CLOCK_S = 3.5 * HOUR;

/** Returns the moment at which a traffic day begins, Unix seconds. */
export const trafficDayStart = (date: string): number => midnightOf(date) + DAY_START_CLOCK_S;

/** Returns the date of the traffic day to which a time (Unix seconds) belongs. */
export const trafficDateAt = (seconds: number): string => dateAt(seconds - DAY_START_CLOCK_S);

/**
 * Returns when a time of day occurs within a traffic day, Unix seconds. `clockS` is in seconds after midnight in
 * Taipei. It can be negative or longer than a day, for example after adding a flight time: only its time of day counts.
 */
export function momentInTrafficDay(date: string, clockS: number): number {
  const timeOfDayS = clockS - Math.floor(clockS / DAY) * DAY; // also correct for negative values
  const isOnNextDate = timeOfDayS < DAY_START_CLOCK_S; // the last hours of a traffic day are on the next date
  return midnightOf(date) + timeOfDayS + (isOnNextDate ? DAY : 0);
}

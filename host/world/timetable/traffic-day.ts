import { DAY, dateAt, HOUR, midnightOf } from '../taipei';

/**
 * Seconds after midnight at which a traffic day begins. No aircraft moves on a runway at that time of the night, so
 * each day can be planned without the others.
 */
export const DAY_STARTS = 3.5 * HOUR;

/** Returns the moment at which a traffic day begins, Unix seconds. */
export const trafficDayStart = (date: string): number => midnightOf(date) + DAY_STARTS;

/** Returns the date of the traffic day to which a time (Unix seconds) belongs. */
export const trafficDateAt = (seconds: number): string => dateAt(seconds - DAY_STARTS);

/**
 * Returns the moment of a traffic day (Unix seconds) at which clocks in Taipei show a time. The time is given in seconds
 * after midnight. It may lie on the day before or after, for example if a flight time was added to it.
 */
export function momentInTrafficDay(date: string, clockS: number): number {
  const timeOfDayS = clockS - Math.floor(clockS / DAY) * DAY;
  const isAfterMidnight = timeOfDayS < DAY_STARTS; // the last hours of a traffic day are on the next date
  return midnightOf(date) + timeOfDayS + (isAfterMidnight ? DAY : 0);
}

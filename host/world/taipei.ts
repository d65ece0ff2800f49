export const MINUTE = 60;
export const HOUR = 3600;
export const DAY = 24 * HOUR;

/** Returns the Unix seconds at which a date begins in Taipei. */
export const midnightOf = (date: string): number => Date.parse(`${date}T00:00:00+08:00`) / 1000;

/** Returns the date in Taipei at a time in Unix seconds. */
export const dateAt = (seconds: number): string => localText(seconds).slice(0, 10);

/**
 * Returns the local date and time in Taipei, which is always eight hours ahead of UTC. Does not use
 * `Intl.DateTimeFormat`, which is too slow for the thousands of times on a board.
 */
const localText = (seconds: number): string => new Date((seconds + 8 * HOUR) * 1000).toISOString();

export const nextDate = (date: string, days = 1): string => dateAt(midnightOf(date) + days * DAY);

/** Returns the weekday of a date: 0 for Monday to 6 for Sunday. */
export function weekdayOf(date: string): number {
  const daysSinceSunday = new Date(`${date}T00:00:00Z`).getUTCDay();
  const daysSinceMonday = (daysSinceSunday + 6) % 7;
  return daysSinceMonday;
}

/** Returns a time rounded down to the minute, as airports publish it: 2026-03-09T07:05:00+08:00. */
export const isoMinute = (seconds: number): string => `${localText(seconds).slice(0, 16)}:00+08:00`;

export const clockAt = (seconds: number): string => localText(seconds).slice(11, 16);

/** Converts a clock time such as "07:05" to seconds after midnight. */
export const clockSeconds = (clock: string): number =>
  Number(clock.slice(0, 2)) * HOUR + Number(clock.slice(3, 5)) * MINUTE;

/** Returns a time with seconds: 2026-03-09T07:05:09+08:00. */
export const isoSecond = (seconds: number): string => `${localText(seconds).slice(0, 19)}+08:00`;

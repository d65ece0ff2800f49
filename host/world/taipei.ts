export const MINUTE = 60;
export const HOUR = 3600;
export const DAY = 24 * HOUR;

/** Returns the Unix seconds at which a date begins in Taipei. */
export const midnightOf = (date: string): number => Date.parse(`${date}T00:00:00+08:00`) / 1000;

/** Returns the date in Taipei at a time in Unix seconds. */
export const dateAt = (seconds: number): string => localText(seconds).slice(0, 10);

/** Taipei is always this far ahead of UTC. */
export const AHEAD_OF_UTC_S = 8 * HOUR;

/**
 * Returns the local date and time in Taipei. Does not use `Intl.DateTimeFormat`, which is too slow for the thousands of
 * times on a board.
 */
const localText = (seconds: number): string => new Date((seconds + AHEAD_OF_UTC_S) * 1000).toISOString();

export const addDays = (date: string, days: number): string => dateAt(midnightOf(date) + days * DAY);
export const nextDate = (date: string): string => addDays(date, 1);

/** Returns the weekday of a date: 0 for Monday to 6 for Sunday. */
export function weekdayOf(date: string): number {
  const daysSinceSunday = new Date(`${date}T00:00:00Z`).getUTCDay();
  const daysSinceMonday = (daysSinceSunday + 6) % 7;
  return daysSinceMonday;
}

/** Returns a time with its seconds: 2026-03-09T07:05:09+08:00. */
export const isoTimeAt = (seconds: number): string => `${localText(seconds).slice(0, 19)}+08:00`;

/** Returns a time rounded down to the minute, as airports publish it: 2026-03-09T07:05:00+08:00. */
export const roundedIsoTimeAt = (seconds: number): string => `${localText(seconds).slice(0, 16)}:00+08:00`;

/** Returns the time of day in Taipei, such as "07:05". */
export const clockTextAt = (seconds: number): string => localText(seconds).slice(11, 16);

/** Returns the time of day in Taipei, in seconds after midnight. */
export const clockSecondsAt = (seconds: number): number => (seconds + AHEAD_OF_UTC_S) % DAY;

/** Converts a time of day such as "07:05" to seconds after midnight. */
export const secondsAfterMidnight = (clockText: string): number =>
  Number(clockText.slice(0, 2)) * HOUR + Number(clockText.slice(3, 5)) * MINUTE;

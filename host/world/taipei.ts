export const MINUTE = 60;
export const HOUR = 3600;
export const DAY = 24 * HOUR;

/** Unix seconds of a Taipei calendar date's midnight. */
export const midnightOf = (date: string): number => Date.parse(`${date}T00:00:00+08:00`) / 1000;

/** The Taipei calendar date at an instant in Unix seconds. */
export const dateAt = (seconds: number): string => localText(seconds).slice(0, 10);

/** Taiwan's clocks are always eight hours ahead; a day's board has thousands of times, and formatters are slow. */
const localText = (seconds: number): string => new Date((seconds + 8 * HOUR) * 1000).toISOString();

export const nextDate = (date: string, days = 1): string => dateAt(midnightOf(date) + days * DAY);

/** 0 Monday to 6 Sunday. */
export const weekdayOf = (date: string): number => (new Date(`${date}T00:00:00Z`).getUTCDay() + 6) % 7;

/** Whole minutes, as airports publish them: 2026-03-09T07:05:00+08:00. */
export const isoMinute = (seconds: number): string => `${localText(seconds).slice(0, 16)}:00+08:00`;

export const clockAt = (seconds: number): string => localText(seconds).slice(11, 16);

/** Seconds after midnight of "07:05". */
export const clockSeconds = (clock: string): number =>
  Number(clock.slice(0, 2)) * HOUR + Number(clock.slice(3, 5)) * MINUTE;

/** 2026-03-09T07:05:09+08:00. */
export const isoSecond = (seconds: number): string => `${localText(seconds).slice(0, 19)}+08:00`;

import { taipeiDateFormat, taipeiTimeFormat } from '../../app/src/flights/taipei-time';

export const MINUTE = 60;
export const HOUR = 3600;
export const DAY = 24 * HOUR;

/** Unix seconds of a Taipei calendar date's midnight. */
export const midnightOf = (date: string): number => Date.parse(`${date}T00:00:00+08:00`) / 1000;

/** The Taipei calendar date at an instant in Unix seconds. */
export const dateAt = (seconds: number): string => taipeiDateFormat.format(seconds * 1000);

export const nextDate = (date: string, days = 1): string => dateAt(midnightOf(date) + days * DAY);

/** 0 Monday to 6 Sunday. */
export const weekdayOf = (date: string): number => (new Date(`${date}T00:00:00Z`).getUTCDay() + 6) % 7;

/** Whole minutes, as airports publish them: 2026-03-09T07:05:00+08:00. */
export function isoMinute(seconds: number): string {
  const whole = Math.floor(seconds / MINUTE) * MINUTE * 1000;
  return `${taipeiDateFormat.format(whole)}T${taipeiTimeFormat.format(whole)}:00+08:00`;
}

export const clockAt = (seconds: number): string => taipeiTimeFormat.format(seconds * 1000);

/** Seconds after midnight of "07:05". */
export const clockSeconds = (clock: string): number =>
  Number(clock.slice(0, 2)) * HOUR + Number(clock.slice(3, 5)) * MINUTE;

// Functions that read single fields of a server response. A value of the wrong type counts as missing.

import { type Fields, isRecord, number, text } from '../../core/readers';

const MAX_TIME_S = 32_503_680_000; // the year 3000

export const itemsOrEmpty = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const rowsOrEmpty = (value: unknown): Fields[] => itemsOrEmpty(value).filter(isRecord);
/** Converts numbers to text, because some feeds send codes and names without quotes. */
export const textOrEmpty = (value: unknown): string => text(value) ?? String(number(value) ?? '');
export const numberOrNaN = (value: unknown): number => number(value) ?? Number.NaN;
/** Returns Unix seconds from 1970 to the year 3000, and NaN for anything else. */
export const timeOrNaN = (value: unknown): number =>
  typeof value === 'number' && value >= 0 && value < MAX_TIME_S ? value : Number.NaN;

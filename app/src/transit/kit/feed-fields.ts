// For the parsers of feeds: a field of the wrong kind reads as a missing one.
import { isRecord, number, text } from '../../core/readers';

const LATEST_S = 32_503_680_000; // the year 3000

export type Fields = Readonly<Record<string, unknown>>;

export const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {});
export const itemsOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const rowsOf = (value: unknown): Fields[] => itemsOf(value).filter(isRecord);
/** A number is a code or a name that was sent without its quotes. */
export const textOf = (value: unknown): string => text(value) ?? String(number(value) ?? '');
export const numberOf = (value: unknown): number => number(value) ?? Number.NaN;
/** Unix seconds that a clock can show, else NaN. */
export const timeOf = (value: unknown): number =>
  typeof value === 'number' && value >= 0 && value < LATEST_S ? value : Number.NaN;

/** What the parsers of outside data start from: a record of which nothing is known yet. */
export type Fields = Record<string, unknown>;

/** The value's fields; anything that is no record has none. */
export const fields = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {};

export const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);

/** Whether the value is a list of `least` to `most` entries. */
export const isListOf = (value: unknown, least: number, most: number): value is unknown[] =>
  Array.isArray(value) && value.length >= least && value.length <= most;

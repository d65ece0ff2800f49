export const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Reads one value of an answer: the value itself, or undefined when it is of another type. */
export type Reader<Value> = (value: unknown) => Value | undefined;
/** A reader for every field of a record; the compiler sees that none is forgotten. */
export type FieldReaders<Fields> = { [Name in keyof Fields]-?: Reader<Fields[Name]> };

/** Longer than any remark or note that is meant to be read: it would push all else off the screen. */
const MOST_CHARACTERS = 500;

/** Any text counts as one of a union's words: a word that the app does not know matches no case. */
export const text = <Text extends string>(value: unknown) =>
  typeof value === 'string' && value.length <= MOST_CHARACTERS ? (value as Text) : undefined;
/** None that anybody sends is larger than a whole number can be. */
export const number: Reader<number> = (value) =>
  typeof value === 'number' && Math.abs(value) <= Number.MAX_SAFE_INTEGER ? value : undefined;
export const flag: Reader<boolean> = (value) => (typeof value === 'boolean' ? value : undefined);

/** A broken item costs only itself. */
export const listOf =
  <Item>(read: Reader<Item>): Reader<Item[]> =>
  (value) =>
    Array.isArray(value) ? value.map(read).filter((item) => item !== undefined) : undefined;

export const either =
  <One, Other>(one: Reader<One>, other: Reader<Other>): Reader<One | Other> =>
  (value) =>
    one(value) ?? other(value);

/** A field of the wrong type counts as absent. Fields that the app does not know travel on as they are. */
export function recordOf<Fields extends object>(readers: FieldReaders<Fields>): Reader<Fields> {
  const known = new Map<string, Reader<unknown>>(Object.entries(readers));
  return (value) => {
    if (!isRecord(value)) return undefined;
    const fields = Object.entries(value).map(([name, field]) => [
      name,
      known.has(name) ? known.get(name)!(field) : field,
    ]);
    return Object.fromEntries(fields.filter(([, field]) => field !== undefined));
  };
}

/** For an answer that is checked whole and refused whole: a record of which nothing is known yet. */
export type Fields = Readonly<Record<string, unknown>>;

/** The value's fields; what is no record has none. */
export const fields = (value: unknown): Fields => (isRecord(value) ? value : {});

export const isFiniteNumber = (value: unknown): value is number => number(value) !== undefined;

/** Whether the value is a list of `least` to `most` entries. */
export const isListOf = (value: unknown, least: number, most: number): value is unknown[] =>
  Array.isArray(value) && value.length >= least && value.length <= most;

/**
 * Returns a function that computes a value on its first call and returns the same value from then on. Retries after an
 * exception.
 */
export function once<Value>(compute: () => Value): () => Value {
  const getValue = memoize<null, Value>(compute);
  return () => getValue(null);
}

/**
 * Returns a function that computes a value for each argument on the first call with it, and returns the same value from
 * then on. If equal arguments can be different objects, `keyOf` returns a text that identifies them.
 */
export function memoize<Argument, Value>(
  compute: (argument: Argument) => Value,
  keyOf: (argument: Argument) => unknown = (argument) => argument,
): (argument: Argument) => Value {
  const cache = new Map<unknown, Value>();
  return (argument) => {
    const key = keyOf(argument);
    if (!cache.has(key)) cache.set(key, compute(argument));
    return cache.get(key) as Value;
  };
}

/**
 * Returns a function that calls `calculate` only once for the same arguments, and then returns the stored result. It
 * stores at most `maxResults`, and forgets the oldest first.
 */
export function memoizeLatest<Arguments extends readonly string[], Result>(
  maxResults: number,
  calculate: (...values: Arguments) => Result,
): (...values: Arguments) => Result {
  const results = new Map<string, Result>();
  return (...values) => {
    const key = values.join(' ');
    const stored = results.get(key);
    if (stored !== undefined) return stored;

    const result = calculate(...values);
    results.set(key, result);
    const [oldestKey] = results.keys();
    if (results.size > maxResults) results.delete(oldestKey);
    return result;
  };
}

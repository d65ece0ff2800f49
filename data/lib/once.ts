/**
 * Returns a function that computes a value on its first call and returns the same value from then on. Retries after an
 * exception.
 */
export function once<Value>(compute: () => Value): () => Value {
  const getValue = memoize<null, Value>(compute);
  return () => getValue(null);
}

/**
 * Returns a function that computes a value for each key on the first call with it, and returns the same value from then
 * on.
 */
export function memoize<Key, Value>(compute: (key: Key) => Value): (key: Key) => Value {
  const cache = new Map<Key, Value>();
  return (key) => {
    if (!cache.has(key)) cache.set(key, compute(key));
    return cache.get(key) as Value;
  };
}

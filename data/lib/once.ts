/**
 * Returns a function that computes a value on its first call and returns the same value from then on. Retries after an
 * exception.
 */
export function once<Value>(make: () => Value): () => Value {
  const cached = memoize<null, Value>(make);
  return () => cached(null);
}

/**
 * Returns a function that computes a value for each key on the first call with it, and returns the same value from then
 * on.
 */
export function memoize<Key, Value>(make: (key: Key) => Value): (key: Key) => Value {
  const cache = new Map<Key, Value>();
  return (key) => {
    if (!cache.has(key)) cache.set(key, make(key));
    return cache.get(key) as Value;
  };
}

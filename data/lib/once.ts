/**
 * Returns a function that computes a value on its first call and returns the same value from then on. Retries after an
 * exception.
 */
export function once<Value>(make: () => Value): () => Value {
  const made = oncePer<null, Value>(make);
  return () => made(null);
}

/** Like `once`, with one stored value for each key. */
export function oncePer<Key, Value>(make: (key: Key) => Value): (key: Key) => Value {
  const known = new Map<Key, Value>();
  return (key) => {
    if (!known.has(key)) known.set(key, make(key));
    return known.get(key) as Value;
  };
}

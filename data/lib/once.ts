/** Works a value out at its first use and keeps it. A failure is not kept. */
export function once<Value>(make: () => Value): () => Value {
  const made = oncePer<null, Value>(make);
  return () => made(null);
}

/** The same for each key. */
export function oncePer<Key, Value>(make: (key: Key) => Value): (key: Key) => Value {
  const known = new Map<Key, Value>();
  return (key) => {
    if (!known.has(key)) known.set(key, make(key));
    return known.get(key) as Value;
  };
}

type Window = { storage: Storage; events: EventTarget };

/**
 * The windows of one browser. Each has its own copy of the storage, which the others' changes reach later, and one key
 * after the other: `gapMs` makes a moment of what is in between.
 */
export function createWindows(lagMs = 0, gapMs = 0): () => Window {
  const copies: { values: Map<string, string>; events: EventTarget }[] = [];
  let lastArrivalMs = 0;

  return () => {
    const values = new Map(copies[0]?.values);
    const events = new EventTarget();
    copies.push({ values, events });

    function change(key: string | null, newValue: string | null): void {
      const apply = (copy: Map<string, string>) => {
        if (key === null) copy.clear();
        else if (newValue === null) copy.delete(key);
        else copy.set(key, newValue);
      };
      if (key !== null && (values.get(key) ?? null) === newValue) return;
      apply(values);
      lastArrivalMs = Math.max(lastArrivalMs + gapMs, Date.now() + lagMs);
      setTimeout(() => {
        for (const copy of copies) {
          apply(copy.values); // also the own one: what was written last holds everywhere
          if (copy.events !== events) copy.events.dispatchEvent(Object.assign(new Event('storage'), { key, newValue }));
        }
      }, lastArrivalMs - Date.now());
    }

    const storage = {
      getItem: (key: string) => values.get(key) ?? null,
      setItem: (key: string, value: string) => change(key, value),
      removeItem: (key: string) => change(key, null),
      clear: () => change(null, null),
    };
    return { storage: storage as Storage, events };
  };
}

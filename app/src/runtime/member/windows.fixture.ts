type Window = { storage: Storage; events: EventTarget };

/**
 * Mocks the windows of one browser. Each has its own copy of the storage. Changes reach the other copies after `lagMs`,
 * at least `gapMs` apart from each other.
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
          apply(copy.values); // also to the window's own copy, so that the last write wins everywhere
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

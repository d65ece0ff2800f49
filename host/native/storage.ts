/** Opens a browser storage. If the browser blocks it for this site, returns one that lasts as long as the page. */
export function openStorage(open: () => Storage): Storage {
  try {
    return open();
  } catch {
    return createMemoryStorage();
  }
}

function createMemoryStorage(): Storage {
  const kept = new Map<string, string>();
  return {
    get length() {
      return kept.size;
    },
    key: (index) => [...kept.keys()][index] ?? null,
    getItem: (key) => kept.get(key) ?? null,
    setItem: (key, value) => void kept.set(key, String(value)),
    removeItem: (key) => void kept.delete(key),
    clear: () => kept.clear(),
  };
}

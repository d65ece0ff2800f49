/** Opens a browser storage. If the browser blocks it, returns a replacement that is lost when the page is closed. */
export function openStorage(open: () => Storage): Storage {
  try {
    return open();
  } catch {
    return createMemoryStorage();
  }
}

function createMemoryStorage(): Storage {
  const values = new Map<string, string>();
  return {
    get length() {
      return values.size;
    },
    key: (index) => [...values.keys()][index] ?? null,
    getItem: (key) => values.get(key) ?? null,
    setItem: (key, value) => void values.set(key, String(value)),
    removeItem: (key) => void values.delete(key),
    clear: () => values.clear(),
  };
}

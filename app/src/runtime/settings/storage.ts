/**
 * Storage that never throws: private modes and full devices make every access a possible failure.
 * Reading then finds nothing; writing answers whether the value was kept.
 */
type StorageSource = Storage | (() => Storage);

const getLocalStorage = (): Storage => localStorage;
const resolveStorage = (source: StorageSource): Storage => (typeof source === 'function' ? source() : source);

export function deviceStorage(): Storage | undefined {
  try {
    return globalThis.localStorage ?? undefined;
  } catch {
    return undefined; // a browser that keeps nothing refuses even to name it
  }
}

export function readStored(key: string, source: StorageSource = getLocalStorage): string | null {
  try {
    return resolveStorage(source).getItem(key);
  } catch {
    return null; // storage that cannot be read holds nothing
  }
}

/** Whether what is not there was really never kept. */
export function isStorageReadable(source: StorageSource = getLocalStorage): boolean {
  try {
    resolveStorage(source).getItem('');
    return true;
  } catch {
    return false;
  }
}

export function writeStored(key: string, value: string, source: StorageSource = getLocalStorage): boolean {
  try {
    resolveStorage(source).setItem(key, value);
    return true;
  } catch {
    return false;
  }
}

export function removeStored(key: string, source: StorageSource = getLocalStorage): boolean {
  try {
    resolveStorage(source).removeItem(key);
    return true;
  } catch {
    return false;
  }
}

/** The parsed value; none when it is missing or unreadable. Its form is the caller's to check. */
export function readStoredJson(key: string, source: StorageSource = getLocalStorage): unknown {
  try {
    return JSON.parse(readStored(key, source) ?? 'null');
  } catch {
    return null;
  }
}

// Only `resolveStorage` throws if storage is blocked. The other functions then return null, undefined or false.

/** A storage, or a function that returns it, because even reading `localStorage` throws where storage is blocked. */
export type StorageSource = Storage | (() => Storage);

const getLocalStorage = (): Storage => localStorage;
export const resolveStorage = (source: StorageSource): Storage => (typeof source === 'function' ? source() : source);

export function localStorageIfAvailable(): Storage | undefined {
  try {
    return globalThis.localStorage ?? undefined;
  } catch {
    return undefined; // reading the property throws where storage is blocked
  }
}

export function readStored(key: string, source: StorageSource = getLocalStorage): string | null {
  try {
    return resolveStorage(source).getItem(key);
  } catch {
    return null; // same as a missing value
  }
}

/** Returns false if storage is blocked. `readStored` then returns null even for values that are stored. */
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

/** Returns the parsed value, or null if it is missing or invalid JSON. Callers must check its type. */
export function readStoredJson(key: string, source: StorageSource = getLocalStorage): unknown {
  try {
    return JSON.parse(readStored(key, source) ?? 'null');
  } catch {
    return null;
  }
}

export const SCENE_JSON_SCHEMA = 'scene-json-20261120-v1';

const DATABASE = 'airport-public-scene-json';
const MAX_ENTRY_BYTES = 33_554_432;
const MAX_TOTAL_BYTES = 125_829_120;
const MAX_ENTRIES = 32;
const READ_TIMEOUT_MS = 1500;
const WRITE_TIMEOUT_MS = 1800;

export type SceneJsonCacheEntry = { schema: string; key: string; value: unknown; savedAt: number };
type EntryMetadata = { key: string; bytes: number; at: number };

export type SceneJsonCache = {
  /** Returns the stored copy, or null. Never rejects. */
  get(key: string): Promise<SceneJsonCacheEntry | null>;
  /** Returns true if the entry was stored. Never rejects. */
  put(key: string, entry: SceneJsonCacheEntry): Promise<boolean>;
};

/**
 * Opens a store for scene files. When it is full, it deletes the files that were written first. In browsers without
 * IndexedDB, it stores nothing.
 */
export function openSceneJsonCache({
  indexedDB = globalThis.indexedDB,
}: {
  indexedDB?: IDBFactory;
} = {}): SceneJsonCache {
  let opening: Promise<IDBDatabase | null> | undefined;

  function open(): Promise<IDBDatabase | null> {
    opening ??= new Promise((resolve) => {
      let isTooLate = false;
      const giveUp = () => {
        isTooLate = true;
        resolve(null);
      };
      const timer = setTimeout(giveUp, READ_TIMEOUT_MS);
      try {
        const request = indexedDB.open(DATABASE, 1);
        request.onupgradeneeded = () => {
          request.result.createObjectStore('entries');
          request.result.createObjectStore('metadata');
        };
        request.onsuccess = () => {
          clearTimeout(timer);
          if (isTooLate) request.result.close();
          else resolve(request.result);
        };
        request.onerror = request.onblocked = giveUp;
      } catch {
        giveUp(); // the browser has no IndexedDB
      }
    });
    return opening;
  }

  async function get(key: string): Promise<SceneJsonCacheEntry | null> {
    const database = await open();
    if (!database) return null;
    return new Promise((resolve) => {
      const timer = setTimeout(() => resolve(null), READ_TIMEOUT_MS);
      const finish = (entry: SceneJsonCacheEntry | null) => {
        clearTimeout(timer);
        resolve(entry);
      };
      try {
        const request = database.transaction('entries').objectStore('entries').get(key);
        request.onsuccess = () => finish(request.result ?? null);
        request.onerror = () => finish(null);
      } catch {
        finish(null); // the database was closed meanwhile
      }
    });
  }

  async function put(key: string, entry: SceneJsonCacheEntry): Promise<boolean> {
    const bytes = jsonBytes(entry);
    if (bytes > MAX_ENTRY_BYTES) return false;
    const database = await open();
    if (!database) return false;
    return new Promise((resolve) => {
      const timer = setTimeout(() => resolve(false), WRITE_TIMEOUT_MS);
      const finish = (saved: boolean) => {
        clearTimeout(timer);
        resolve(saved);
      };
      try {
        const transaction = database.transaction(['entries', 'metadata'], 'readwrite');
        transaction.oncomplete = () => finish(true);
        transaction.onerror = transaction.onabort = () => finish(false);
        const entries = transaction.objectStore('entries');
        const metadata = transaction.objectStore('metadata');
        entries.put(entry, key);
        metadata.put({ key, bytes, at: entry.savedAt } satisfies EntryMetadata, key);
        const all = metadata.getAll();
        all.onsuccess = () => {
          for (const surplusKey of entriesToDrop(all.result, key)) {
            entries.delete(surplusKey);
            metadata.delete(surplusKey);
          }
        };
      } catch {
        finish(false); // the database was closed meanwhile
      }
    });
  }

  return { get, put };
}

/** Returns the keys of the oldest entries that exceed the limits. Keeps the entry that was just written. */
export function entriesToDrop(entries: readonly EntryMetadata[], writtenKey: string): string[] {
  let count = entries.length;
  let total = entries.reduce((sum, { bytes }) => sum + bytes, 0);
  const keysToDrop: string[] = [];
  for (const { key, bytes } of [...entries].sort((left, right) => left.at - right.at)) {
    if (total <= MAX_TOTAL_BYTES && count <= MAX_ENTRIES) break;
    if (key === writtenKey) continue;
    keysToDrop.push(key);
    count -= 1;
    total -= bytes;
  }
  return keysToDrop;
}

function jsonBytes(entry: SceneJsonCacheEntry): number {
  try {
    return 2 * JSON.stringify(entry).length;
  } catch {
    return Number.POSITIVE_INFINITY; // the entry cannot be converted to JSON, and therefore cannot be stored
  }
}

/*
 * Loads JSON for a scene from the network and keeps a stored copy for times when the network
 * fails. Each load races the request against a timeout and the caller's abort signal. A usable
 * result is stored under a key made from the URL, the airport and its scene profile, and the same
 * key finds the copy after a failure. A null key turns off both storing and the fallback.
 */
import { AIRPORT_FACTS } from '../../airports/facts';
import { AIRPORT_CODES, type AirportCode, type SceneCapabilities } from '../../core/capabilities';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import type { SceneDataLoader } from '../contracts/scene-data';
import { openSceneJsonCache, SCENE_JSON_SCHEMA, type SceneJsonCache } from './scene-data-store';

const DEFAULT_TIMEOUT_MS = 12_000;
// With these statuses, the server refuses the data for good, so that no stored copy is used instead.
const FINAL_STATUSES = [400, 401, 403, 404];

/**
 * Compared with the exact path. The query is judged separately in `canStoreResponse`.
 */
const API_FILES = ['/api/airport', '/api/metro/network'];

export type SceneDataLoaderOptions = {
  airport: AirportCode;
  profile: SceneCapabilities;
  fetch?: typeof fetch;
  online?: () => boolean;
  store?: SceneJsonCache;
  persistent?: boolean;
  /**
   * Called only when a stored copy is returned, with the time at which it was saved.
   */
  onCache?: (url: string, savedAt: number) => void;
  base?: string;
};

/**
 * Returns a function that loads scene files within a time limit. If a request fails, the function returns the stored
 * copy, if there is one.
 */
export function createSceneDataLoader({
  airport,
  profile,
  fetch = globalThis.fetch,
  online = () => globalThis.navigator?.onLine !== false,
  persistent = profile.preview !== true,
  store = openSceneJsonCache(),
  onCache = () => {},
  base = globalThis.location?.href,
}: SceneDataLoaderOptions): SceneDataLoader {
  // Part of each key, so a copy that was saved under a different scene profile is not found.
  const scope = JSON.stringify([profile.scene_builder, profile.ready, profile.scenarios, profile.default_scenario]);

  return async function load(url, { timeout = DEFAULT_TIMEOUT_MS, signal, ...init } = {}) {
    const key = persistent ? isCacheableSceneUrl(url, { airport, scope, base }) : null;
    let failure: unknown;
    let isFinal = false;

    const abortController = new AbortController();
    let rejectStopped = (_reason: unknown) => {};
    // Never resolves; it only rejects on a timeout or an abort. The function passed to the promise
    // runs at once, so `rejectStopped` is already the real one when the timer and the listener are
    // set up.
    const stopped = new Promise<never>((_, reject) => {
      rejectStopped = reject;
    });
    stopped.catch(() => {}); // Promise.race reports the error
    // Cancels the request and also ends the race directly, so the caller does not have to wait
    // until the request reacts.
    const onCallerAbort = () => {
      abortController.abort();
      rejectStopped(signal?.reason ?? new DOMException('Aborted', 'AbortError'));
    };
    const timer = setTimeout(() => {
      abortController.abort();
      rejectStopped(new Error('機場資料載入逾時，請檢查連線後重試。'));
    }, timeout);
    signal?.addEventListener('abort', onCallerAbort, { once: true });
    // A signal that is already aborted sends no further event. The handler is called directly, and
    // `request` then stops before it fetches anything.
    if (signal?.aborted) onCallerAbort();

    async function request(): Promise<unknown> {
      abortController.signal.throwIfAborted();
      const response = await fetch(url, { ...init, signal: abortController.signal });
      if (!response.ok) {
        // Must be set before the error is thrown, because the fallback below reads it. A 404 ends
        // the load with the error, while a 503 still allows the stored copy.
        isFinal = FINAL_STATUSES.includes(response.status);
        throw new Error(`場景資料暫時無法載入（HTTP ${response.status}）`);
      }
      const value: unknown = await response.json();
      await yieldToMain(); // parsing the data of a city has already taken long enough for one task
      return value;
    }

    try {
      const value = await Promise.race([request(), stopped]);
      // A value that must not be stored is still returned to the caller.
      if (key && isStorableValue(url, value, airport)) {
        await store.put(key, { schema: SCENE_JSON_SCHEMA, key, value, savedAt: Date.now() });
      }
      return value;
    } catch (error) {
      failure = error;
    } finally {
      // Also needed after success: the timer would otherwise fire later, and a signal used for
      // many loads would collect listeners.
      clearTimeout(timer);
      signal?.removeEventListener('abort', onCallerAbort);
    }

    // A caller that aborted gets the error, not a stored copy. A timeout aborts only the inner
    // controller, so it passes this line and can use the copy.
    if (signal?.aborted) throw failure;
    if (key && !isFinal) {
      const storedEntry = await store.get(key);
      if (storedEntry?.schema === SCENE_JSON_SCHEMA && storedEntry.key === key && storedEntry.value != null) {
        onCache(url, storedEntry.savedAt);
        // The caller gets its own copy, so its changes cannot reach an object that the store may
        // still hold.
        return structuredClone(storedEntry.value);
      }
    }
    // Replaces the technical error with advice to reconnect and keeps the original as `cause`.
    if (!online()) throw new Error('此機場的離線資料尚未完整下載，請連線後重試。', { cause: failure });
    throw failure;
  };
}

type CacheKeyOptions = { airport: string; scope?: string; base?: string };

/** Returns the key under which a scene file is stored, or null if it must not be stored. */
export function isCacheableSceneUrl(url: string, { airport, scope = '', base }: CacheKeyOptions): string | null {
  if (!AIRPORT_CODES.includes(airport as AirportCode)) return null;
  const page = new URL(base ?? 'https://localhost');
  const { origin, pathname, searchParams } = new URL(url, page);
  // Relative URLs were resolved against the page above, so they pass. Files from another origin
  // are never stored.
  if (origin !== page.origin) return null;
  const isApi = API_FILES.includes(pathname);
  const canStore = isApi ? canStoreResponse(searchParams, airport) : canStoreFile(pathname, airport as AirportCode);
  if (!canStore) return null;
  const view = searchParams.get('view') ?? '';
  // A file's version is part of its key, so `?v=2` does not find the copy of `?v=1`. API URLs with
  // `v` were already refused above.
  const version = isApi ? '' : (searchParams.get('v') ?? '');
  return [SCENE_JSON_SCHEMA, airport, scope, pathname, view, version].join('|');
}

/**
 * Accepts only queries whose meaning the key captures. `?airport=RCTP&view=core` can be stored for
 * RCTP. An additional parameter is refused, because two different responses would otherwise share
 * a key.
 */
function canStoreResponse(query: URLSearchParams, airport: string): boolean {
  const view = query.get('view');
  const hasKnownView = view === null || view === 'core' || view === 'context';
  const hasKnownKeys = [...query.keys()].every((name) => name === 'airport' || name === 'view');
  return hasKnownView && hasKnownKeys && query.get('airport') === airport;
}

function canStoreFile(path: string, airport: AirportCode): boolean {
  const { cacheableSceneFiles } = AIRPORT_FACTS[airport];
  return cacheableSceneFiles.includes(path) || path === `/static/data/national-rail-${airport}.json`;
}

/**
 * Keeps previews, null and plain values out of the store. An airport response with `meta` must
 * also name the requested airport in both places, so data for another airport is never saved under
 * this key.
 */
function isStorableValue(url: string, value: unknown, airport: string): boolean {
  if (value === null || typeof value !== 'object') return false;
  const { meta, capabilities } = value as {
    meta?: { icao?: string };
    capabilities?: { preview?: boolean; airport?: string };
  };
  if (capabilities?.preview === true) return false;
  if (!new URL(url, 'https://localhost').pathname.startsWith('/api/airport') || !meta) return true;
  return meta.icao === airport && capabilities?.airport === airport;
}

import type { PositionFix } from '../../runtime/location/device-location';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import type { AirportAppRuntime } from '../../runtime/runtime-object';
import { createTransitClient } from './client';
import { type AirportPresence, detectAirportPresence } from './proximity';
import type { AirportAreas } from './responses';

/** The airport whose catalogue is requested. Any would do, because each catalogue has the areas of all airports. */
const CATALOG_AIRPORT = 'RCTP';
const MAX_PRESENCE_AGE_MS = 15_000;
const WATCH_TIMEOUT_MS = 10_000;
const PAGE_EVENTS = ['airport-home-page-change', 'airport-context-page-visibility', 'airport-flight-detail-visibility'];

/** `observedAt` is the time of the position in Unix milliseconds. */
export type ObservedPresence = AirportPresence & { observedAt: number };

export type AirportAreaWatcherOptions = {
  runtime: Partial<Pick<AirportAppRuntime, 'fetch' | 'location' | 'geolocation' | 'centralTransitReady'>> | undefined;
  /** Whether the page shows something that depends on the position. Otherwise the position is not read. */
  isVisible(): boolean;
  onChange(presence: ObservedPresence | null): void;
};

export type AirportAreaWatcher = {
  readonly current: ObservedPresence | null;
  /** Starts or stops watching as needed, for example after another page was opened. */
  sync(): void;
  dispose(): void;
};

/** Detects in which airport and terminal the user is. Being near an airport does not count. */
export function createAirportAreaWatcher({
  runtime,
  isVisible: isPresenceShown,
  onChange,
}: AirportAreaWatcherOptions): AirportAreaWatcher {
  const client = createTransitClient((url, init) => runtime!.fetch!(url, init));
  const listeners = new AbortController();
  /** Stops watching the position, or the request for the airports' areas before it. Undefined while neither runs. */
  let watchController: AbortController | undefined;
  let presence: ObservedPresence | null = null;
  let expiry: ReturnType<typeof setTimeout> | undefined;

  const isPresenceNeeded = () => isPageVisible() && isPresenceShown();

  function setPresence(next: ObservedPresence | null): void {
    clearTimeout(expiry);
    const changed = next?.airport !== presence?.airport || next?.terminal !== presence?.terminal;
    presence = next;
    if (next)
      expiry = setTimeout(() => setPresence(null), Math.max(0, next.observedAt + MAX_PRESENCE_AGE_MS - Date.now()));
    if (changed) onChange(next);
  }

  function stopLocationWatch(): void {
    watchController?.abort();
    watchController = undefined;
    setPresence(null);
  }

  function watchPosition(areas: AirportAreas, signal: AbortSignal): void {
    const onFix = (fix: PositionFix) => {
      if (signal.aborted || !isPresenceNeeded()) return;
      const found = detectAirportPresence(areas, fix);
      setPresence(found && found.confidence !== 'nearby' ? { ...found, observedAt: fix.timestamp } : null);
    };
    const onFailure = () => {
      if (!signal.aborted) setPresence(null);
    };
    const id = runtime!.geolocation!.watchPosition(onFix, onFailure, { timeout: WATCH_TIMEOUT_MS });
    signal.addEventListener('abort', () => runtime!.geolocation!.clearWatch(id));
  }

  async function startLocationWatch(): Promise<void> {
    watchController = new AbortController();
    const { signal } = watchController;
    const response = await client.get('catalog', { airport: CATALOG_AIRPORT }, { signal }).catch(() => undefined);
    if (signal.aborted) return;
    if (response?.payload.airport_areas) watchPosition(response.payload.airport_areas, signal);
    else watchController = undefined; // So that the next `sync` requests the areas again.
  }

  function startOrStopLocationWatch(): void {
    const isReady = runtime?.centralTransitReady === true && runtime.location?.state.enabled === true;
    if (listeners.signal.aborted || !isReady || !isPresenceNeeded()) stopLocationWatch();
    else if (!watchController) void startLocationWatch();
  }

  for (const name of PAGE_EVENTS)
    document.addEventListener(name, startOrStopLocationWatch, { signal: listeners.signal });
  onVisibilityChange(startOrStopLocationWatch, listeners.signal);
  const unsubscribe = runtime?.location?.subscribe(startOrStopLocationWatch);

  return {
    get current() {
      return presence && Date.now() - presence.observedAt <= MAX_PRESENCE_AGE_MS ? presence : null;
    },
    sync: startOrStopLocationWatch,
    dispose() {
      listeners.abort();
      stopLocationWatch();
      unsubscribe?.();
      client.clear();
    },
  };
}

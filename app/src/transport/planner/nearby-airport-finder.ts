import { createTransitClient } from '../../journeys/transit/client';
import { type AirportPresence, currentStation, detectAirportPresence } from '../../journeys/transit/proximity';
import type { TransitCatalog } from '../../journeys/transit/responses';
import { metroGuidanceAirports } from '../../journeys/transit/stations';
import type { PositionFix } from '../../runtime/location/device-location';
import { isPageVisible } from '../../runtime/page/page-visibility';
import type { AirportAppRuntime } from '../../runtime/runtime-object';

const POSITION_TIMEOUT_MS = 10_000;

export type NearbyAirportFinderOptions = {
  runtime: Pick<AirportAppRuntime, 'fetch'> &
    Partial<Pick<AirportAppRuntime, 'centralTransitReady' | 'location' | 'geolocation'>>;
  onMatch(match: AirportPresence): void;
  onStatus(text: string): void;
};

/**
 * Returns the airport at which the user is, and the terminal if they are inside one. Uses the outlines of the terminals
 * and the airports' positions. If the server does not send them, uses the distance to the airports' stations.
 */
function detectAirport(catalogs: readonly TransitCatalog[], position: PositionFix): AirportPresence | null {
  // Each airport's catalogue has the areas of all airports, if the server knows them.
  const areasOfAllAirports = catalogs.find(({ airport_areas }) => airport_areas)?.airport_areas;
  if (areasOfAllAirports) return detectAirportPresence(areasOfAllAirports, position);
  const stationsOfAllAirports = catalogs.flatMap(({ airport, airport_stations }) =>
    airport_stations.map((station) => ({ ...station, airport })),
  );
  const station = currentStation(stationsOfAllAirports, position);
  return station && { airport: station.airport, terminal: '', confidence: 'nearby' };
}

/** Watches the user's position until it is clear at which airport they are. Problems are reported to `onStatus`. */
export function createNearbyAirportFinder({ runtime, onMatch, onStatus }: NearbyAirportFinderOptions) {
  const client = createTransitClient(runtime.fetch);
  let currentSearch: AbortController | undefined;
  let started = false;

  const stop = () => currentSearch?.abort();

  /** Loads the station catalogue of each airport that has metro guidance. Leaves out airports whose request fails. */
  async function loadCatalogs(signal: AbortSignal): Promise<TransitCatalog[]> {
    const responses = await Promise.allSettled(
      metroGuidanceAirports.map((airport) => client.get('catalog', { airport }, { signal })),
    );
    return responses.flatMap((response) => (response.status === 'fulfilled' ? [response.value.payload] : []));
  }

  /**
   * Starts to watch the user's position, unless this was started before. If the user has requested it, it starts again
   * and also switches the location service on.
   */
  async function start(isRequestedByUser = false): Promise<void> {
    if (started && !isRequestedByUser) return;
    started = true;
    stop();
    currentSearch = new AbortController();
    const { signal } = currentSearch;
    const { location, geolocation } = runtime;
    if (runtime.centralTransitReady !== true || !location || !geolocation) return onStatus('請手動選擇機場與航廈。');
    if (!location.state.enabled && !isRequestedByUser) return onStatus('可使用 GPS 帶入附近機場與航廈。');
    if (isRequestedByUser) {
      const isEnabled = await location.setEnabled(true);
      if (!isEnabled) return;
    }
    if (signal.aborted || !isPageVisible()) return;

    onStatus('正在確認附近機場…');
    const catalogs = await loadCatalogs(signal);
    if (signal.aborted) return;
    const hasStations = catalogs.some(({ airport_stations }) => airport_stations.length > 0);
    if (!hasStations) return onStatus('目前無法取得機場位置資料，請手動選擇。');

    const onPosition = (position: PositionFix) => {
      if (signal.aborted || !isPageVisible()) return;
      const match = detectAirport(catalogs, position);
      if (!match) return onStatus('附近機場或航廈無法確認，請手動選擇。');
      stop();
      onMatch(match);
      onStatus(match.terminal ? '已依附近航廈預填，交通情境為離開機場。' : '已依附近機場預填離開機場；請確認航廈。');
    };
    const onFailure = () => {
      if (signal.aborted) return;
      stop();
      onStatus('定位訊號不足，請手動選擇。');
    };
    const watchId = geolocation.watchPosition(onPosition, onFailure, { timeout: POSITION_TIMEOUT_MS });
    signal.addEventListener('abort', () => geolocation.clearWatch(watchId));
  }

  return {
    get started() {
      return started;
    },
    start,
    /** Stops the search. `started` stays true, so that the search does not start again by itself. */
    cancel: stop,
    reset(): void {
      stop();
      started = false;
    },
    dispose(): void {
      stop();
      client.clear();
    },
  };
}

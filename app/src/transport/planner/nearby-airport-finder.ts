import { createTransitClient } from '../../journeys/transit/client';
import { type AirportPresence, currentStation, detectAirportPresence } from '../../journeys/transit/proximity';
import type { TransitCatalog } from '../../journeys/transit/responses';
import { metroGuidanceAirports } from '../../journeys/transit/stations';
import type { PositionFix } from '../../runtime/location/device-location';
import { isPageVisible } from '../../runtime/page/page-visibility';
import type { AirportAppRuntime } from '../../runtime/runtime-object';

const WATCH_TIMEOUT_MS = 10_000;

export type NearbyAirportFinderOptions = {
  runtime: Pick<AirportAppRuntime, 'fetch'> &
    Partial<Pick<AirportAppRuntime, 'centralTransitReady' | 'location' | 'geolocation'>>;
  onMatch(match: AirportPresence): void;
  onStatus(text: string): void;
};

/**
 * Returns the airport at which the user is. Uses the outlines of the terminals. If there are none, uses the distance to
 * the airports' stations.
 */
function detectAirport(catalogs: readonly TransitCatalog[], fix: PositionFix): AirportPresence | null {
  const areas = catalogs.find(({ airport_areas }) => airport_areas)?.airport_areas;
  if (areas) return detectAirportPresence(areas, fix);
  const stations = catalogs.flatMap(({ airport, airport_stations }) =>
    airport_stations.map((station) => ({ ...station, airport })),
  );
  const station = currentStation(stations, fix);
  return station && { airport: station.airport, terminal: '', confidence: 'nearby' };
}

/** Watches the user's position until it is clear at which airport they are. Problems are reported to `onStatus`. */
export function createNearbyAirportFinder({ runtime, onMatch, onStatus }: NearbyAirportFinderOptions) {
  const client = createTransitClient(runtime.fetch);
  let activeRun: AbortController | undefined;
  let started = false;

  const stop = () => activeRun?.abort();

  async function start(force = false): Promise<void> {
    if (started && !force) return;
    started = true;
    stop();
    activeRun = new AbortController();
    const { signal } = activeRun;
    const isStillNeeded = () => !signal.aborted && isPageVisible();
    const { location, geolocation } = runtime;
    if (runtime.centralTransitReady !== true || !location || !geolocation) return onStatus('請手動選擇機場與航廈。');
    if (!location.state.enabled && !force) return onStatus('可使用 GPS 帶入附近機場與航廈。');
    if ((force && !(await location.setEnabled(true))) || !isStillNeeded()) return;

    onStatus('正在確認附近機場…');
    const answers = await Promise.allSettled(
      metroGuidanceAirports.map((airport) => client.get('catalog', { airport }, { signal })),
    );
    if (signal.aborted) return;
    const catalogs = answers.flatMap((answer) => (answer.status === 'fulfilled' ? [answer.value.payload] : []));
    if (!catalogs.some(({ airport_stations }) => airport_stations.length))
      return onStatus('目前無法取得機場位置資料，請手動選擇。');

    const onFix = (fix: PositionFix) => {
      if (!isStillNeeded()) return;
      const match = detectAirport(catalogs, fix);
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
    const id = geolocation.watchPosition(onFix, onFailure, { timeout: WATCH_TIMEOUT_MS });
    signal.addEventListener('abort', () => geolocation.clearWatch(id));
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

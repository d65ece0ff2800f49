import { ORIGIN_ACCURACY_M } from '../../journeys/routes/places';
import { currentStation, nearbyStations, sortStationsByDistance } from '../../journeys/transit/proximity';
import type { TransitStation } from '../../journeys/transit/responses';
import type { AppGeolocation, LocationSettings, PositionFix } from '../../runtime/location/device-location';
import { isPageVisible } from '../../runtime/page/page-visibility';
import { currentRuntime } from '../../runtime/runtime-object';
import { roundUpAccuracy } from './markup';
import type { OriginPicker } from './origin-picker';
import type { PlannerState } from './planner-types';

const NEARBY = { radiusM: 5000, max: 5 };
const POSITION_TIMEOUT_MS = 10_000;

const formatDistance = (metres: number): string =>
  metres >= 1000 ? `${(metres / 1000).toFixed(1)} 公里` : `${Math.round(metres / 10) * 10} 公尺`;

/** Tells the user why the position can't be used as the start of the trip. */
function explainRejectedPosition({ coords }: PositionFix): string {
  if (coords.accuracyAuthorization === 'reduced') return '出發地定位需要精確位置，請在 Android 設定開啟精確位置。';
  if (coords.accuracy > ORIGIN_ACCURACY_M.max)
    return `定位範圍約 ${roundUpAccuracy(coords.accuracy)} 公尺，請移至訊號較佳處更新位置，或搜尋出發地。`;
  return '目前位置資料已過期或無法使用，請更新位置。';
}

export type StationLocatorOptions = {
  state: PlannerState;
  originPicker: OriginPicker;
  /** Whether the user can choose any place as the start of the trip, not only a station. */
  showsOriginPicker(): boolean;
  /** Called when the nearest station has changed. */
  onStation(id: string): void;
  render(): void;
};

export type StationLocator = ReturnType<typeof createStationLocator>;

/** Selects the station that is nearest to the user as boarding station. Updates it when the user moves. */
export function createStationLocator(options: StationLocatorOptions) {
  const { state, originPicker, showsOriginPicker, onStation, render } = options;
  const { fix: useAsOriginIfSuitable, beginLocation: prepareOriginForPosition } = originPicker;
  let currentWatch: AbortController | undefined;

  function stopLocating(): void {
    currentWatch?.abort();
    state.isWatchingPosition = false;
  }

  function showStatus(status: string): void {
    state.locationStatus = status;
    render();
  }

  function showFailure(status: string): void {
    if (showsOriginPicker()) originPicker.locationFailed(status);
    showStatus(status);
  }

  function stopLocatingWithFailure(status: string): void {
    stopLocating();
    showFailure(status);
  }

  function onPosition(position: PositionFix): void {
    const isPositionUsedAsOrigin = useAsOriginIfSuitable(position);
    if (state.isPlanning) return; // the stations must not change while a plan is requested
    if (showsOriginPicker() && !isPositionUsedAsOrigin) showFailure(explainRejectedPosition(position));
    else selectNearbyStation(position, isPositionUsedAsOrigin);
  }

  /**
   * Returns the station nearest to the user. If the current boarding station is about as near, returns that one, so
   * that the suggestion does not alternate between two stations. Undefined if the position is inaccurate.
   */
  function findStationToSuggest<Station extends TransitStation>(stations: readonly Station[], position: PositionFix) {
    const now = Date.now();
    const [nearestStation] = nearbyStations(stations, position, now, NEARBY.radiusM);
    if (!nearestStation) return undefined;
    // `currentStation` returns null if two stations are about equally near, and neither is the boarding station. Then
    // the nearest one is suggested.
    const unambiguousStation = currentStation(stations, position, now, state.boarding, NEARBY.radiusM);
    return unambiguousStation ?? nearestStation;
  }

  function selectNearbyStation(position: PositionFix, isPositionUsedAsOrigin: boolean): void {
    const stations = sortStationsByDistance(state.catalog?.stations ?? [], position.coords).filter(
      ({ distance }) => distance <= NEARBY.radiusM,
    );
    const suggestion = findStationToSuggest(stations, position);
    if (!suggestion) {
      showStatus(
        isPositionUsedAsOrigin
          ? '已使用目前位置；附近捷運站待確認，可依可用路線規劃。'
          : '定位不足或附近沒有可確認車站，請手動選擇。',
      );
      return;
    }

    const { id, name, distance } = suggestion;
    state.nearby = stations.slice(0, NEARBY.max).map((station) => station.id);
    if (id !== state.boarding) onStation(id);
    showStatus(`位置建議：${name} · 直線約 ${formatDistance(distance)}；實際步行與轉乘請以路線確認。`);
  }

  function onPositionFailure(): void {
    // While routes are planned, the planner requests a new position itself and shows a message if that fails.
    if (state.isPlanning) stopLocating();
    else stopLocatingWithFailure('定位訊號不足，請更新位置或手動選擇出發地。');
  }

  /** Watches the position until the signal is aborted, or until the user switches the location service off. */
  function watchPosition(geolocation: AppGeolocation, location: LocationSettings, signal: AbortSignal): void {
    const watchId = geolocation.watchPosition(
      (position) => {
        if (!signal.aborted && isPageVisible()) onPosition(position);
      },
      () => {
        if (!signal.aborted) onPositionFailure();
      },
      { timeout: POSITION_TIMEOUT_MS },
    );
    const unsubscribe = location.subscribe(({ enabled, busy, error }) => {
      if (!enabled && !busy) stopLocatingWithFailure(error || '定位已關閉，請重新啟用或手動選擇出發地。');
    });
    signal.addEventListener('abort', () => {
      geolocation.clearWatch(watchId);
      unsubscribe();
    });
  }

  /**
   * Switches the location service on and watches the position. `isRequestedByUser` is true if the user has pressed
   * the location button. Only then, the position replaces a place that the user has entered as the start of the trip.
   */
  async function locate({ isRequestedByUser = false } = {}): Promise<void> {
    if (showsOriginPicker()) {
      const mayReplaceOrigin = prepareOriginForPosition({ explicit: isRequestedByUser });
      if (!mayReplaceOrigin) return;
    }
    stopLocating();
    const { location, geolocation } = currentRuntime() ?? {};
    if (!location || !geolocation) return showFailure('定位服務目前無法使用，請搜尋出發地或手動選擇車站。');
    currentWatch = new AbortController();
    const { signal } = currentWatch;
    state.isBoardingStationFixed = false;
    state.isWatchingPosition = true;
    showStatus('正在取得目前位置…');

    const isEnabled = await location.setEnabled(true).catch(() => false);
    if (signal.aborted) return;
    if (isEnabled && isPageVisible()) watchPosition(geolocation, location, signal);
    else stopLocatingWithFailure(location.state.error || '未取得定位，請允許位置存取後重試，或手動選擇出發地。');
  }

  /**
   * Waits for a new position and uses it as the start of the trip. If no usable position arrives in time, nothing
   * changes.
   */
  function renewOrigin(signal: AbortSignal): Promise<void> {
    const { location, geolocation } = currentRuntime() ?? {};
    if (!location?.state.enabled || !geolocation) return Promise.resolve();
    return new Promise((resolve) => {
      const stopWatching = () => {
        clearTimeout(timeout);
        geolocation.clearWatch(watchId);
        resolve();
      };
      // The watch has a timeout of its own, but each position restarts it, even if the position is too inaccurate.
      const timeout = setTimeout(stopWatching, POSITION_TIMEOUT_MS);
      const watchId = geolocation.watchPosition((position) => {
        const isPositionUsedAsOrigin = useAsOriginIfSuitable(position);
        if (isPositionUsedAsOrigin) stopWatching();
      }, stopWatching);
      signal.addEventListener('abort', stopWatching);
    });
  }

  return { locate, stop: stopLocating, renewOrigin };
}

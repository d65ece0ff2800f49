import { ORIGIN_ACCURACY_M } from '../../journeys/routes/places';
import { currentStation, nearbyStations, stationsByDistance } from '../../journeys/transit/proximity';
import type { PositionFix } from '../../runtime/location/device-location';
import { isPageVisible } from '../../runtime/page/page-visibility';
import { currentRuntime } from '../../runtime/runtime-object';
import { roundUpAccuracy } from './markup';
import type { OriginPicker } from './origin-picker';
import type { PlannerState } from './planner-types';

const NEARBY = { radiusM: 5000, max: 5 };
const WATCH_TIMEOUT_MS = 10_000;

const formatDistance = (metres: number): string =>
  metres >= 1000 ? `${(metres / 1000).toFixed(1)} 公里` : `${Math.round(metres / 10) * 10} 公尺`;

function explainRejectedFix({ coords }: PositionFix): string {
  if (coords.accuracyAuthorization === 'reduced') return '出發地定位需要精確位置，請在 Android 設定開啟精確位置。';
  if (coords.accuracy > ORIGIN_ACCURACY_M.max)
    return `定位範圍約 ${roundUpAccuracy(coords.accuracy)} 公尺，請移至訊號較佳處更新位置，或搜尋出發地。`;
  return '目前位置資料已過期或無法使用，請更新位置。';
}

export type StationLocatorOptions = {
  state: PlannerState;
  origin: OriginPicker;
  /** Whether the user can choose any place as the start of the trip, not only a station. */
  showsOriginPicker(): boolean;
  /** Called when the nearest station has changed. */
  onStation(id: string): void;
  render(): void;
};

/** Selects the station that is nearest to the user as boarding station. Updates it when the user moves. */
export function createStationLocator({ state, origin, showsOriginPicker, onStation, render }: StationLocatorOptions) {
  let activeRun: AbortController | undefined;

  function stop(): void {
    activeRun?.abort();
    state.locating = false;
  }

  function showStatus(status: string): void {
    state.locationStatus = status;
    render();
  }

  function showFailure(status: string): void {
    if (showsOriginPicker()) origin.locationFailed(status);
    showStatus(status);
  }

  function stopWithFailure(status: string): void {
    stop();
    showFailure(status);
  }

  function onFix(fix: PositionFix): void {
    const isOrigin = origin.fix(fix);
    if (state.busy) return; // the stations must not change while a plan is requested
    if (showsOriginPicker() && !isOrigin) {
      showFailure(explainRejectedFix(fix));
      return;
    }
    const now = Date.now();
    const stations = stationsByDistance(state.catalog?.stations ?? [], fix.coords).filter(
      ({ distance }) => distance <= NEARBY.radiusM,
    );
    // `nearest` is undefined if the position is inaccurate or no station is near
    const [nearest] = nearbyStations(stations, fix, now, NEARBY.radiusM);
    if (!nearest) {
      showStatus(
        isOrigin
          ? '已使用目前位置；附近捷運站待確認，可依可用路線規劃。'
          : '定位不足或附近沒有可確認車站，請手動選擇。',
      );
      return;
    }

    const { id, name, distance } = currentStation(stations, fix, now, state.boarding, NEARBY.radiusM) ?? nearest;
    state.nearby = stations.slice(0, NEARBY.max).map((station) => station.id);
    if (id !== state.boarding) onStation(id);
    showStatus(`位置建議：${name} · 直線約 ${formatDistance(distance)}；實際步行與轉乘請以路線確認。`);
  }

  async function locate({ explicit = false } = {}): Promise<void> {
    if (showsOriginPicker() && !origin.beginLocation({ explicit })) return;
    stop();
    const { location, geolocation } = currentRuntime() ?? {};
    if (!location || !geolocation) return showFailure('定位服務目前無法使用，請搜尋出發地或手動選擇車站。');
    activeRun = new AbortController();
    const { signal } = activeRun;
    state.isBoardingStationFixed = false;
    state.locating = true;
    showStatus('正在取得目前位置…');

    const isEnabled = await location.setEnabled(true).catch(() => false);
    if (signal.aborted) return;
    if (!isEnabled || !isPageVisible())
      return stopWithFailure(location.state.error || '未取得定位，請允許位置存取後重試，或手動選擇出發地。');
    const id = geolocation.watchPosition(
      (fix) => !signal.aborted && isPageVisible() && onFix(fix),
      () => {
        if (signal.aborted) return;
        if (state.busy)
          stop(); // no message, because the planner requests a new position itself
        else stopWithFailure('定位訊號不足，請更新位置或手動選擇出發地。');
      },
      { timeout: WATCH_TIMEOUT_MS },
    );
    const unsubscribe = location.subscribe(({ enabled, busy, error }) => {
      if (!enabled && !busy) stopWithFailure(error || '定位已關閉，請重新啟用或手動選擇出發地。');
    });
    signal.addEventListener('abort', () => {
      geolocation.clearWatch(id);
      unsubscribe();
    });
  }

  return { locate, stop, renew: (signal: AbortSignal) => renewOrigin(origin, signal) };
}

/**
 * Waits for a new position and uses it as the start of the trip. If no good position arrives in time, nothing changes.
 */
function renewOrigin(origin: OriginPicker, signal: AbortSignal): Promise<void> {
  const { location, geolocation } = currentRuntime() ?? {};
  if (!location?.state.enabled || !geolocation) return Promise.resolve();
  return new Promise((done) => {
    const finished = new AbortController();
    const finish = () => finished.abort();
    const timeout = setTimeout(finish, WATCH_TIMEOUT_MS); // inaccurate positions prevent the watch's timeout
    const onFix = (fix: PositionFix) => {
      const isAccepted = origin.fix(fix);
      if (isAccepted) finish();
    };
    const id = geolocation.watchPosition(onFix, finish, { timeout: WATCH_TIMEOUT_MS });
    AbortSignal.any([signal, finished.signal]).addEventListener('abort', () => {
      clearTimeout(timeout);
      geolocation.clearWatch(id);
      done();
    });
  });
}

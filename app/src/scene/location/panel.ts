/*
 * Turns the tracker's state, and inside the app also the state of the app's switch, into the texts
 * and control states of the location settings. The text functions depend only on their arguments,
 * and `render` writes their results into the page. The panel attaches no listeners: it returns its
 * controls, and the caller reacts to clicks and calls `render` after a change.
 */
import type { LocationSwitchState } from '../../runtime/location/device-location';
import type { LocationState, LocationStatus, TrackerFix } from '../../runtime/location/tracker';
import { setText } from '../../runtime/page/page-utilities';

/**
 * The `Record` type turns a status without a text into a compile error. The location layer also
 * shows some of these texts as toasts.
 */
export const STATUS_TEXTS: Record<LocationStatus, string> = {
  idle: '尚未啟用定位',
  locating: '正在取得您的位置…',
  inside: '持續定位中',
  outside: '您已超出地圖範圍',
  stale: '定位已逾時，請重新定位',
  paused: '定位已暫停',
  denied: '未允許位置存取，請在瀏覽器設定中允許定位後重試',
  timeout: '定位逾時，請移至收訊較佳處後重試',
  unavailable: '目前無法取得位置，請確認裝置定位服務已開啟',
  unsupported: '此瀏覽器不支援定位',
  insecure: '請使用 HTTPS 網址開啟定位功能',
};

/**
 * Clockwise from north in steps of 45°, so that an index is a bearing divided by 45.
 */
const COMPASS = ['北', '東北', '東', '東南', '南', '西南', '西', '西北'];
const MIN_ROUGH_ERROR_M = 100;
/** With a larger error, the circle that shows the accuracy would be as large as an airport and hide the map. */
export const MAX_SHOWN_ERROR_M = 2000;

/**
 * `h23` writes the hour after midnight as 00, not 24.
 */
const TIME = new Intl.DateTimeFormat('zh-TW', {
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
});

/** State of the location switch in the app's settings. Undefined in a browser. */
export type AppLocationState = LocationSwitchState | undefined;

/**
 * The order decides which text wins: a pending or failed switch in the app comes before anything
 * the tracker reports.
 */
function locationStatusText({ status, waiting }: LocationState, appState: AppLocationState): string {
  const isInApp = appState !== undefined;
  if (appState?.busy) return '正在確認位置權限…';
  if (appState?.error) return appState.error;
  if (isInApp && status === 'idle') return '定位已關閉';
  if (waiting && (status === 'inside' || status === 'outside')) return '等待 GPS 更新，顯示最後位置';
  return STATUS_TEXTS[status];
}

export function headingText({ status, fix }: LocationState): string {
  if (status !== 'inside' || !fix?.course) return '方向尚未取得；移動後顯示 GPS 行進方向。';
  const { bearing, source } = fix.course;
  // The remainder wraps the last half step back to north: 359 / 45 rounds to 8, which becomes 0. A
  // bearing of 22.5 gives 0.5, which rounds up to 1, northeast.
  const word = COMPASS[Math.round(bearing / 45) % COMPASS.length];
  return `行進方向：${word} ${Math.round(bearing)}°（${source === 'gps' ? 'GPS 回報' : '連續位置推算'}）`;
}

/**
 * The unit is chosen before rounding, so 999.6 is written as 1000 metres and 1000 as 1.0
 * kilometres. Small values are raised to 1 metre, so that ±0 is never claimed.
 */
export const accuracyText = (metres: number): string =>
  `約 ±${metres >= 1000 ? `${(metres / 1000).toFixed(1)} 公里` : `${Math.max(1, Math.round(metres))} 公尺`}`;

function qualityText(status: LocationStatus, accuracy: number): string {
  if (status === 'outside') return '目前位置不在此機場的已建模地圖範圍內。';
  // Exactly 2000 m does not count as too large, in agreement with the marker, which still shows
  // its disc at that value.
  if (accuracy > MAX_SHOWN_ERROR_M) return '定位精確度較低；誤差範圍過大，僅顯示估計位置。';
  if (accuracy > MIN_ROUGH_ERROR_M) return '定位精確度較低；藍點為估計位置，圓圈為裝置回報的誤差範圍。';
  return '精確度依裝置與收訊環境而定；無法判斷所在樓層。';
}

/** Finds the map's locate button and the settings for showing the user's own position. `render` updates them. */
export function createLocationPanel(document: Document) {
  // The cast hides a null result, so the page must contain these elements before the panel is
  // created.
  const find = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind;
  const element = find('location-panel');
  const locateButton = find<HTMLButtonElement>('locate-me');
  const focusButton = find<HTMLButtonElement>('location-focus');
  const followSwitch = find<HTMLInputElement>('location-follow');
  const trackingSwitch = find<HTMLButtonElement>('location-retry');
  const fields = find('location-fields');
  const quality = find('location-quality');
  const readings = {
    latitude: find('location-latitude'),
    longitude: find('location-longitude'),
    accuracy: find('location-accuracy'),
    time: find('location-time'),
  };

  function showReadings(status: LocationStatus, { latitude, longitude, accuracy, timestamp }: TrackerFix): void {
    setText(readings.latitude, `${latitude.toFixed(6)}°`);
    setText(readings.longitude, `${longitude.toFixed(6)}°`);
    setText(readings.accuracy, accuracyText(accuracy));
    setText(readings.time, TIME.format(timestamp));
    setText(quality, qualityText(status, accuracy));
  }

  function render(state: LocationState, appState: AppLocationState): void {
    const { status, active, fix } = state;
    setText(find('location-status'), locationStatusText(state, appState));
    setText(find('location-heading'), headingText(state));
    element.dataset['locationState'] = status;
    locateButton.classList.toggle('active', active);
    locateButton.setAttribute('aria-pressed', String(active));
    locateButton.setAttribute('aria-busy', String(status === 'locating'));

    // A fix can outlast the status `inside`, so the readings depend on the fix and stay visible,
    // for example, outside the map.
    fields.hidden = quality.hidden = !fix;
    focusButton.disabled = status !== 'inside';
    // In the app its own switch decides. A browser has no such switch, so whether the tracker is
    // active takes its place.
    const isOn = String(appState?.enabled ?? active);
    trackingSwitch.setAttribute('aria-checked', isOn);
    trackingSwitch.setAttribute('aria-pressed', isOn);
    // In a browser this block is skipped and both switches keep the disabled state they have in
    // the page.
    if (appState) {
      trackingSwitch.disabled = appState.busy;
      trackingSwitch.setAttribute('aria-busy', String(appState.busy));
      followSwitch.disabled = !appState.enabled;
    }
    // Without a fix the readings are hidden. In the app their old texts are emptied as well.
    if (fix) showReadings(status, fix);
    else if (appState) for (const reading of [...Object.values(readings), quality]) setText(reading, '');
  }

  return { element, locateButton, focusButton, followSwitch, trackingSwitch, render };
}

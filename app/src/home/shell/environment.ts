/*
 * Keeps the state object inside the page's environment in step with the server: weather, observer
 * position and clock offset. A feed requests the selected airport's data, and each change it
 * reports is written to the state before a tick runs. The same tick also runs every 15 seconds in
 * the foreground, when the page becomes visible, and after a change of airport. It sets the offset
 * first, then ages the weather, then repaints, so that the repaint sees both results. Leaving the
 * page ends the listeners, the feed and the interval together.
 */
import { isRecord, text } from '../../core/readers';
import { taipeiTimeFormat } from '../../core/taipei-time';
import { deviceClock } from '../../runtime/page/device-clock';
import { createForegroundInterval, onVisibilityChange } from '../../runtime/page/page-visibility';
import { startFeed } from '../../runtime/requests/feed';
import { type PageClock, pageClock } from '../../runtime/requests/page-clock';
import type { RememberedEnvironment } from '../../scene/environment/scene-theme';
import type { HomeEnvironment, HomeWeather } from './theme';

/** The response of /api/environment. */
type EnvironmentPayload = RememberedEnvironment & {
  /**
   * Unknown until checked: unless both coordinates are numbers, the position comes from the page's
   * own list of places.
   */
  latitude?: unknown;
  longitude?: unknown;
  weather?: HomeWeather | null;
};
type WeatherPlace = { lat: number; lon: number; name: string };

const MINUTE_MS = 60_000;
const STALE_AFTER_MIN = 90;
const UNAVAILABLE_AFTER_MIN = 360;
const FEED_TIMING = { intervalMs: 300_000, timeoutMs: 15_000 };
const UPDATE_INTERVAL_MS = 15_000;
const UNAVAILABLE_WEATHER: HomeWeather = { status: 'unavailable' };

export type HomeEnvironmentOptions = {
  environment?: HomeEnvironment | undefined;
  cacheEnvironment?: (icao: string, payload: RememberedEnvironment) => void;
  fetcher?: typeof fetch;
  clock?: PageClock;
};

/** Keeps the weather at the board's airport and the clock on the map up to date. */
export function bindHomeEnvironment({
  environment = globalThis.airportHomeEnvironment,
  cacheEnvironment = (icao, payload) => globalThis.airportSceneTheme?.rememberEnvironment(icao, payload),
  fetcher,
  clock = pageClock,
}: HomeEnvironmentOptions = {}): void {
  const select = document.getElementById('board-airport') as HTMLSelectElement | null;
  if (!environment || !select) return;
  const { state } = environment;
  // Without the element, or with an empty one, the list is empty. The selected airport is then
  // kept, and changeAirport() ignores every choice.
  const places: Record<string, WeatherPlace> = JSON.parse(
    document.getElementById('home-weather-locations')?.textContent || '{}',
  );
  const clockElement = document.getElementById('home-clock') as HTMLTimeElement | null;
  let knownJumpCount = deviceClock.jumpCount;
  let airport = places[select.value] ? select.value : (Object.keys(places)[0] ?? select.value);

  function markOldWeather(): void {
    // Without a valid observation time the age is NaN, both comparisons are false and the status
    // stays. Otherwise live weather 100 minutes old becomes stale, and at 400 minutes any status
    // becomes unavailable. The state gets a new object each time, so neither the shared constant
    // nor the cached payload is changed.
    const observedAt = Date.parse(state.weather.observed_at ?? '');
    const ageMin = (environment!.now() - observedAt) / MINUTE_MS;
    if (ageMin > UNAVAILABLE_AFTER_MIN) state.weather = { ...state.weather, status: 'unavailable' };
    else if (ageMin > STALE_AFTER_MIN && state.weather.status === 'live')
      state.weather = { ...state.weather, status: 'stale' };
  }

  /** Corrects the clock by the server's time, marks old weather as such, and updates the page's colours and clock. */
  function tickEnvironment(): void {
    const serverNowMs = Math.round(clock.nowS() * 1000);
    // Positive when the device is slow: with the server at 12:00:05 and the device at 12:00:00 it
    // is 5000.
    const serverClockOffsetMs = serverNowMs - Date.now();
    state.offset = serverClockOffsetMs;
    markOldWeather();
    environment!.update();
    if (!clockElement) return;
    const now = environment!.now();
    clockElement.textContent = taipeiTimeFormat.format(now);
    clockElement.dateTime = new Date(now).toISOString();
  }

  function applyEnvironment(payload: EnvironmentPayload): void {
    cacheEnvironment(airport, payload);
    const { latitude: lat, longitude: lon } = payload;
    setObserverLocation(typeof lat === 'number' && typeof lon === 'number' ? { lat, lon } : places[airport]);
    state.weather = payload.weather ?? UNAVAILABLE_WEATHER;
  }

  function setObserverLocation(location: Pick<WeatherPlace, 'lat' | 'lon'> | undefined): void {
    if (!location) return;
    state.lat = location.lat;
    state.lon = location.lon;
  }

  const listeners = new AbortController();
  const { signal } = listeners;
  tickEnvironment();
  const feed = startFeed({
    ...FEED_TIMING,
    url: () => `/api/environment?airport=${encodeURIComponent(airport)}`,
    read(payload) {
      if (!isRecord(payload)) throw new Error('The response contains no environment');
      return { ...payload, server_time: text(payload['server_time']) ?? '' } as EnvironmentPayload;
    },
    serverTime: ({ server_time }) => Date.parse(server_time) / 1000,
    clock,
    fetcher,
    /** Shows no error after a failed request: the last weather remains valid until it is too old. */
    onChange({ response, hasFailed }) {
      // After a failure, weather with an observation time stays, and the tick below ages it.
      if (response && !hasFailed) applyEnvironment(response);
      else if (!state.weather.observed_at) state.weather = UNAVAILABLE_WEATHER;
      tickEnvironment();
    },
  });
  const interval = createForegroundInterval(() => {
    tickEnvironment();
    if (deviceClock.jumpCount === knownJumpCount) return;
    // Stored before the request, so that one jump causes one refresh and not another on every
    // later tick.
    knownJumpCount = deviceClock.jumpCount;
    void feed.refresh(); // the device's clock was changed or stood still, so the server's time is needed
  }, UPDATE_INTERVAL_MS);
  const updateIfVisible = (isVisible: boolean) => {
    if (isVisible) tickEnvironment();
  };
  onVisibilityChange(updateIfVisible, signal);
  const changeAirport = () => {
    const newAirport = select.value;
    if (!places[newAirport] || newAirport === airport) return;
    // Must be set before the refresh, because the feed's URL is built from this variable. The old
    // airport's weather is dropped at once, so that it does not appear under the new one while the
    // request runs.
    airport = newAirport;
    setObserverLocation(places[newAirport]);
    state.weather = UNAVAILABLE_WEATHER;
    tickEnvironment();
    void feed.refresh();
  };
  select.addEventListener('change', changeAirport, { signal });
  const dispose = () => {
    listeners.abort();
    feed.dispose();
    interval.dispose();
  };
  window.addEventListener('pagehide', dispose, { once: true });
}

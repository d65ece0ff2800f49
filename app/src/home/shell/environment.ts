import { isRecord, text } from '../../core/readers';
import { taipeiTimeFormat } from '../../core/taipei-time';
import { deviceClock } from '../../runtime/page/device-clock';
import { createForegroundInterval, onVisibilityChange } from '../../runtime/page/page-visibility';
import { startFeed } from '../../runtime/requests/feed';
import { type PageClock, pageClock } from '../../runtime/requests/page-clock';
import type { RememberedEnvironment } from '../../scene/environment/scene-theme';
import type { HomeEnvironment, HomeWeather } from './theme';

/** The answer of /api/environment. */
type EnvironmentPayload = RememberedEnvironment & {
  latitude?: unknown;
  longitude?: unknown;
  weather?: HomeWeather | null;
};
type WeatherPlace = { lat: number; lon: number; name: string };

const MINUTE_MS = 60_000;
const STALE_MIN = 90;
const GONE_MIN = 360;
const FETCH = { intervalMs: 300_000, timeoutMs: 15_000 };
const TICK_MS = 15_000;
const UNAVAILABLE: HomeWeather = { status: 'unavailable' };

export type HomeEnvironmentOptions = {
  environment?: HomeEnvironment | undefined;
  remember?: (icao: string, payload: RememberedEnvironment) => void;
  fetcher?: typeof fetch;
  clock?: PageClock;
};

/** Keeps the weather of the board's airport and the map's Taiwan clock current. */
export function bindHomeEnvironment({
  environment = globalThis.airportHomeEnvironment,
  remember = (icao, payload) => globalThis.airportSceneTheme?.rememberEnvironment(icao, payload),
  fetcher,
  clock = pageClock,
}: HomeEnvironmentOptions = {}): void {
  const select = document.getElementById('board-airport') as HTMLSelectElement | null;
  if (!environment || !select) return;
  const { state } = environment;
  const places: Record<string, WeatherPlace> = JSON.parse(
    document.getElementById('home-weather-locations')?.textContent || '{}',
  );
  const time = document.getElementById('home-clock') as HTMLTimeElement | null;
  let leaps = deviceClock.leaps;
  let airport = places[select.value] ? select.value : (Object.keys(places)[0] ?? select.value);

  function ageWeather(): void {
    const observed = Date.parse(state.weather.observed_at ?? '');
    const ageMin = (environment!.now() - observed) / MINUTE_MS;
    if (ageMin > GONE_MIN) state.weather = { ...state.weather, status: 'unavailable' };
    else if (ageMin > STALE_MIN && state.weather.status === 'live')
      state.weather = { ...state.weather, status: 'stale' };
  }

  function tickEnvironment(): void {
    state.offset = Math.round(clock.nowS() * 1000) - Date.now();
    ageWeather();
    environment!.update();
    if (!time) return;
    const now = environment!.now();
    time.textContent = taipeiTimeFormat.format(now);
    time.dateTime = new Date(now).toISOString();
  }

  function accept(payload: EnvironmentPayload): void {
    remember(airport, payload);
    const { latitude: lat, longitude: lon } = payload;
    follow(typeof lat === 'number' && typeof lon === 'number' ? { lat, lon } : places[airport]);
    state.weather = payload.weather ?? UNAVAILABLE;
  }

  function follow(place: Pick<WeatherPlace, 'lat' | 'lon'> | undefined): void {
    if (!place) return;
    state.lat = place.lat;
    state.lon = place.lon;
  }

  const leaving = new AbortController();
  const { signal } = leaving;
  tickEnvironment();
  const feed = startFeed({
    ...FETCH,
    url: () => `/api/environment?airport=${encodeURIComponent(airport)}`,
    read(payload) {
      if (!isRecord(payload)) throw new Error('no environment in the answer');
      return { ...payload, server_time: text(payload['server_time']) ?? '' } as EnvironmentPayload;
    },
    serverTime: ({ server_time }) => Date.parse(server_time) / 1000,
    clock,
    fetcher,
    /** A failure is not told: the last report keeps ageing, and the map's light shows what is known. */
    onChange({ response, hasFailed }) {
      if (response && !hasFailed) accept(response);
      else if (!state.weather.observed_at) state.weather = UNAVAILABLE;
      tickEnvironment();
    },
  });
  const ticks = createForegroundInterval(() => {
    tickEnvironment();
    if (deviceClock.leaps === leaps) return;
    leaps = deviceClock.leaps;
    void feed.refresh(); // the clock was set, or the device slept: the server knows which
  }, TICK_MS);
  onVisibilityChange((seen) => seen && tickEnvironment(), signal);
  const changeAirport = () => {
    const next = select.value;
    if (!places[next] || next === airport) return;
    airport = next;
    follow(places[next]);
    state.weather = UNAVAILABLE;
    tickEnvironment();
    void feed.refresh();
  };
  select.addEventListener('change', changeAirport, { signal });
  const leave = () => {
    leaving.abort();
    feed.dispose();
    ticks.dispose();
  };
  window.addEventListener('pagehide', leave, { once: true });
}

import { taipeiTimeFormat } from '../../core/taipei-time';
import { createForegroundInterval } from '../../runtime/page/sight';
import { appFetch } from '../../runtime/requests/app-fetch';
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
const TIMEOUT_MS = 15_000;
const FETCH_MS = 300_000;
const TICK_MS = 15_000;
const UNAVAILABLE: HomeWeather = { status: 'unavailable' };

export type HomeEnvironmentOptions = {
  environment?: HomeEnvironment | undefined;
  remember?: (icao: string, payload: RememberedEnvironment) => void;
  fetcher?: typeof fetch;
  document?: Document;
  events?: EventTarget;
  clock?: () => number;
};

/** Keeps the weather of the board's airport and the map's Taiwan clock current. */
export function bindHomeEnvironment({
  environment = globalThis.airportHomeEnvironment,
  remember = (icao, payload) => globalThis.airportSceneTheme?.rememberEnvironment(icao, payload),
  fetcher = appFetch,
  document = globalThis.document,
  events = window,
  clock = Date.now,
}: HomeEnvironmentOptions = {}): void {
  const select = document.getElementById('board-airport') as HTMLSelectElement | null;
  if (!environment || !select) return;
  const { state } = environment;
  const places = readPlaces(document);
  const time = document.getElementById('home-clock') as HTMLTimeElement | null;
  let airport = places[select.value] ? select.value : (Object.keys(places)[0] ?? select.value);
  let generation = 0;
  let running: AbortController | undefined;

  function ageWeather(): void {
    const observed = Date.parse(state.weather.observed_at ?? '');
    const ageMin = (environment!.now() - observed) / MINUTE_MS;
    if (ageMin > GONE_MIN) state.weather = { ...state.weather, status: 'unavailable' };
    else if (ageMin > STALE_MIN && state.weather.status === 'live')
      state.weather = { ...state.weather, status: 'stale' };
  }

  function tickEnvironment(): void {
    ageWeather();
    environment!.update();
    if (!time) return;
    const now = environment!.now();
    time.textContent = taipeiTimeFormat.format(now);
    time.dateTime = new Date(now).toISOString();
  }

  async function refresh(): Promise<void> {
    const own = ++generation;
    const icao = airport;
    const request = new AbortController();
    running?.abort();
    running = request;
    const limit = setTimeout(() => request.abort(), TIMEOUT_MS);
    try {
      const address = `/api/environment?airport=${encodeURIComponent(icao)}`;
      const response = await fetcher(address, { cache: 'no-store', signal: request.signal });
      if (!response.ok) throw new Error(`the weather answered ${response.status}`);
      const payload: unknown = await response.json();
      if (own === generation) accept(icao, payload);
    } catch {
      // Nothing to tell: the last report keeps ageing, and the map's light shows what is known.
      if (own === generation && !state.weather.observed_at) state.weather = UNAVAILABLE;
    } finally {
      clearTimeout(limit);
      if (own === generation) tickEnvironment();
    }
  }

  function accept(icao: string, answer: unknown): void {
    if (typeof answer !== 'object' || answer === null) throw new Error('no environment in the answer');
    const payload = answer as EnvironmentPayload;
    remember(icao, payload);
    const offset = Date.parse(payload.server_time) - clock();
    if (Number.isFinite(offset)) state.offset = offset;
    follow(
      typeof payload.latitude === 'number' && typeof payload.longitude === 'number'
        ? { lat: payload.latitude, lon: payload.longitude }
        : places[icao],
    );
    state.weather = payload.weather ?? UNAVAILABLE;
  }

  function follow(place: Pick<WeatherPlace, 'lat' | 'lon'> | undefined): void {
    if (!place) return;
    state.lat = place.lat;
    state.lon = place.lon;
  }

  function tickAndRefresh(): void {
    tickEnvironment();
    void refresh();
  }

  select.addEventListener('change', () => {
    const next = select.value;
    if (!places[next] || next === airport) return;
    airport = next;
    follow(places[next]);
    state.weather = UNAVAILABLE;
    tickAndRefresh();
  });
  const onVisibility = () => {
    if (!document.hidden) tickAndRefresh();
  };
  document.addEventListener('visibilitychange', onVisibility);
  createForegroundInterval(() => void refresh(), FETCH_MS, { document, events });
  createForegroundInterval(tickEnvironment, TICK_MS, { document, events });
  events.addEventListener(
    'pagehide',
    () => {
      generation += 1; // what is still under way no longer matters
      running?.abort();
      document.removeEventListener('visibilitychange', onVisibility);
    },
    { once: true },
  );
  tickAndRefresh();
}

const readPlaces = (document: Document): Record<string, WeatherPlace> =>
  JSON.parse(document.getElementById('home-weather-locations')?.textContent || '{}');

import { createForegroundInterval, onVisibilityChange } from '../../runtime/page/page-visibility';
import type { LightWeather, SceneTheme } from '../../scene/environment/scene-theme';
import { type MapAppearance, type MapPhase, mapAppearance } from '../map/appearance';

/** The weather as the API server reports it; `observed_at` is ISO text. */
export type HomeWeather = LightWeather & { observed_at?: string | null };

export type HomeEnvironment = {
  state: {
    /** The place whose sun the page follows. */
    lat: number;
    lon: number;
    /** Server clock minus device clock, ms. */
    offset: number;
    weather: HomeWeather;
  };
  /** Brings the page's colours and the map's light up to this moment. */
  update(): void;
  mapAppearance(altitude: number): MapAppearance;
  /** The time of the home page, ms: the device's clock, put right by the server's. */
  now(): number;
};

declare global {
  var airportHomeEnvironment: HomeEnvironment | undefined;
}

const TAOYUAN = { lat: 25.077, lon: 121.232 };
const THEME_COLOUR = { night: '#0c1925', day: '#f3f7f8' };
const REFRESH_MS = 15_000;
const NOTES = {
  day: '白天台灣 · 海底地形依地理資料',
  night: '夜晚台灣 · 夜光：依聚落與道路資料繪製',
  morning: '清晨台灣 · 夜光：依聚落與道路資料繪製',
  evening: '傍晚台灣 · 夜光：依聚落與道路資料繪製',
};

const noteOf = (phase: MapPhase, rising: boolean): string =>
  NOTES[phase === 'twilight' ? (rising ? 'morning' : 'evening') : phase];

export type HomeThemeOptions = {
  theme: SceneTheme;
  /** The script's data: the airport whose remembered weather counts, and where it lies. */
  place: DOMStringMap;
  document?: Document;
  clock?: () => number;
};

/** The light of the home page: it turns dark and light like the airport scenes, and the map follows the sun. */
export function createHomeEnvironment({
  theme,
  place,
  document = globalThis.document,
  clock = Date.now,
}: HomeThemeOptions): HomeEnvironment {
  const root = document.documentElement;
  const cached = theme.cachedEnvironment(place['airport'] ?? '');
  const state: HomeEnvironment['state'] = {
    lat: Number(place['lat']) || TAOYUAN.lat,
    lon: Number(place['lon']) || TAOYUAN.lon,
    offset: cached?.offset ?? 0,
    weather: (cached?.payload.weather as HomeWeather | null | undefined) ?? { status: 'unavailable' },
  };
  const now = () => clock() + state.offset;

  function update(): void {
    const { altitude, azimuth } = theme.solarPosition(new Date(now()), state.lat, state.lon);
    const { night, weatherDimming } = theme.lightingState(altitude, state.weather);
    theme.setNight(night);
    const dark = root.classList.contains('night'); // the user's choice of appearance may have overruled the sun
    root.dataset['homeTheme'] = dark ? 'night' : 'day';
    document
      .querySelector('meta[name="theme-color"]')
      ?.setAttribute('content', dark ? THEME_COLOUR.night : THEME_COLOUR.day);

    const map = mapAppearance(altitude);
    const rising = azimuth < 180;
    const properties = {
      '--home-weather-dimming': weatherDimming,
      '--map-twilight-fill': rising ? 'url(#map-sunrise-fill)' : 'url(#map-sunset-fill)',
      '--map-night-opacity': map.night,
      '--map-twilight-opacity': map.twilight * 0.24,
      '--map-relief-brightness': map.relief,
      '--map-ocean-opacity': map.oceanOpacity,
      '--map-terrain-opacity': map.terrainOpacity,
      '--ocean-bg': map.sea,
      '--ocean-ink': map.ink,
      '--ocean-text': map.text,
      '--land-start': map.landStart,
      '--land-end': map.landEnd,
      '--land-edge': map.edge,
    };
    for (const [name, value] of Object.entries(properties)) root.style.setProperty(name, String(value));
    root.dataset['mapPhase'] = map.phase;
    const note = document.getElementById('map-phase-note');
    if (note) note.textContent = noteOf(map.phase, rising);
  }

  return { state, update, mapAppearance, now };
}

/** Colours the page at once, and again as time goes on while somebody looks. */
export function installHomeTheme(options: HomeThemeOptions & { events?: EventTarget }): HomeEnvironment {
  const { document = globalThis.document, events = window } = options;
  const environment = createHomeEnvironment(options);
  globalThis.airportHomeEnvironment = environment;
  environment.update();

  createForegroundInterval(environment.update, REFRESH_MS, { document, events });
  const leaving = new AbortController();
  onVisibilityChange((seen) => seen && environment.update(), leaving.signal, document);
  events.addEventListener('pagehide', () => leaving.abort(), { once: true });
  return environment;
}

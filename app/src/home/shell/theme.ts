import { createForegroundInterval, onVisibilityChange } from '../../runtime/page/page-visibility';
import type { LightWeather, SceneTheme } from '../../scene/environment/scene-theme';
import { type MapAppearance, type MapPhase, mapAppearance } from '../map/appearance';

/** Weather as the API returns it. `observed_at` is a date in ISO 8601. */
export type HomeWeather = LightWeather & { observed_at?: string | null };

export type HomeEnvironment = {
  state: {
    /** Position for which the altitude of the sun is calculated, degrees. */
    lat: number;
    lon: number;
    /** Server clock minus device clock, ms. */
    offset: number;
    weather: HomeWeather;
  };
  /** Adapts the colours of the page and its map to the current time. */
  update(): void;
  mapAppearance(altitude: number): MapAppearance;
  /** Current time in ms: the device's clock, corrected by the server's. */
  now(): number;
};

declare global {
  var airportHomeEnvironment: HomeEnvironment | undefined;
}

const TAOYUAN = { lat: 25.077, lon: 121.232 };
const THEME_COLOUR = { night: '#0c1925', day: '#f3f7f8' };
const MAX_TWILIGHT_OPACITY = 0.24;
const UPDATE_INTERVAL_MS = 15_000;
const NOTES = {
  day: '白天台灣 · 海底地形依地理資料',
  night: '夜晚台灣 · 夜光：依聚落與道路資料繪製',
  morning: '清晨台灣 · 夜光：依聚落與道路資料繪製',
  evening: '傍晚台灣 · 夜光：依聚落與道路資料繪製',
};

function phaseNote(phase: MapPhase, isSunRising: boolean): string {
  if (phase !== 'twilight') return NOTES[phase];
  return isSunRising ? NOTES.morning : NOTES.evening;
}

export type CreateHomeEnvironmentOptions = {
  theme: SceneTheme;
  /**
   * Data attributes of the `<script>` element that loads the theme: an airport and its position. The theme starts with
   * the weather that is cached for this airport.
   */
  scriptData: DOMStringMap;
  document?: Document;
  clock?: () => number;
};

/**
 * Makes the page dark or light and colours the map. The page depends on the sun and the weather, like an airport page.
 * The map depends only on the sun.
 */
export function createHomeEnvironment({
  theme,
  scriptData,
  document = globalThis.document,
  clock = Date.now,
}: CreateHomeEnvironmentOptions): HomeEnvironment {
  const root = document.documentElement;
  const cached = theme.cachedEnvironment(scriptData['airport'] ?? '');
  const state: HomeEnvironment['state'] = {
    lat: Number(scriptData['lat']) || TAOYUAN.lat,
    lon: Number(scriptData['lon']) || TAOYUAN.lon,
    offset: cached?.offset ?? 0,
    weather: (cached?.payload.weather as HomeWeather | null | undefined) ?? { status: 'unavailable' },
  };
  const now = () => clock() + state.offset;

  function update(): void {
    const { altitude, azimuth } = theme.solarPosition(new Date(now()), state.lat, state.lon);
    const { night, weatherDimming } = theme.lightingState(altitude, state.weather);
    theme.setNight(night);
    const isDark = root.classList.contains('night'); // the user's choice of appearance may overrule the sun
    root.dataset['homeTheme'] = isDark ? 'night' : 'day';
    document
      .querySelector('meta[name="theme-color"]')
      ?.setAttribute('content', isDark ? THEME_COLOUR.night : THEME_COLOUR.day);

    const map = mapAppearance(altitude);
    const isSunRising = azimuth < 180;
    const properties = {
      '--home-weather-dimming': weatherDimming,
      '--map-twilight-fill': isSunRising ? 'url(#map-sunrise-fill)' : 'url(#map-sunset-fill)',
      '--map-night-opacity': map.night,
      '--map-twilight-opacity': map.twilight * MAX_TWILIGHT_OPACITY,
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
    if (note) note.textContent = phaseNote(map.phase, isSunRising);
  }

  return { state, update, mapAppearance, now };
}

/** Adapts the colours of the home page to the sun and the weather: now, every 15 s, and when it becomes visible. */
export function installHomeEnvironment(
  options: CreateHomeEnvironmentOptions & { events?: EventTarget },
): HomeEnvironment {
  const { document = globalThis.document, events = window } = options;
  const environment = createHomeEnvironment(options);
  globalThis.airportHomeEnvironment = environment;
  environment.update();

  createForegroundInterval(environment.update, UPDATE_INTERVAL_MS, { document, events });
  const listeners = new AbortController();
  const updateIfVisible = (isVisible: boolean) => {
    if (isVisible) environment.update();
  };
  onVisibilityChange(updateIfVisible, listeners.signal, document);
  events.addEventListener('pagehide', () => listeners.abort(), { once: true });
  return environment;
}

import { readStoredJson, writeStored } from '../../runtime/settings/storage';
import { solarPosition } from './solar-position';

/** The weather that affects the light. It is ignored unless `status` is "live" or "stale". */
export type LightWeather = {
  status?: string;
  /** Share of the sky under clouds, 0 to 1. */
  cloud_cover?: number | null;
  /** Strength of the rain, 0 to 1. */
  rain?: number | null;
  visibility_m?: number | null;
};

export type LightingState = {
  night: boolean;
  /** The lamps are on while the sun is at or below this altitude, degrees. */
  switchAltitude: number;
  /** Share of the daylight that clouds and rain absorb. */
  weatherDimming: number;
};

/** Response of /api/environment. It is stored unchecked, so its readers must check what they use. */
export type RememberedEnvironment = { server_time: string; weather?: unknown; [field: string]: unknown };

export type EnvironmentCache = {
  payload: RememberedEnvironment;
  /** Device time of the response, ms. */
  received: number;
  /** Server time minus device time, ms. */
  offset: number;
};

/** In good weather, the lamps are on while the sun is at or below this altitude. */
const LAMPS_ON_BELOW_DEG = 6;
/** In bad weather the lamps are switched on earlier. These are the additional degrees of the sun's altitude. */
const EARLIER_IN_BAD_WEATHER_DEG = { overcast: 8, rain: 4, poorVisibility: 3 };
const MIN_CLOUD_SHARE = 0.6;
const POOR_VISIBILITY_M = 3000;
const DIMMING = { cloud: 0.12, rain: 0.14 };
const CACHE_MS = 300_000;

const cacheKey = (icao: string): string => `airport-environment:${icao}`;
const getSessionStorage = (): Storage => sessionStorage;
const toShare = (value: unknown): number => Math.min(1, Math.max(0, Number(value) || 0));

/** Returns whether it is dark enough for lamps, and how much daylight the weather absorbs. */
export function lightingState(sunAltitudeDeg: number, weather: LightWeather = {}): LightingState {
  const { status, cloud_cover, rain: rainfall, visibility_m: visibility } = weather;
  const isReported = status === 'live' || status === 'stale';
  const cloud = isReported ? toShare(cloud_cover) : 0;
  const rain = isReported ? toShare(rainfall) : 0;
  const isPoorVisibility = isReported && Number(visibility) > 0 && Number(visibility) < POOR_VISIBILITY_M;
  const overcast = toShare((cloud - MIN_CLOUD_SHARE) / (1 - MIN_CLOUD_SHARE));
  const lampsOnBelowDeg =
    LAMPS_ON_BELOW_DEG +
    overcast * EARLIER_IN_BAD_WEATHER_DEG.overcast +
    rain * EARLIER_IN_BAD_WEATHER_DEG.rain +
    (isPoorVisibility ? EARLIER_IN_BAD_WEATHER_DEG.poorVisibility : 0);
  return {
    night: sunAltitudeDeg <= lampsOnBelowDeg,
    switchAltitude: lampsOnBelowDeg,
    weatherDimming: cloud * DIMMING.cloud + rain * DIMMING.rain,
  };
}

/** Switches the page to its dark theme at night. In the app, the user's appearance setting decides instead. */
export function setNight(isNightOutside: boolean): void {
  if (typeof document === 'undefined') return;
  const { airportAppAppearance: appearanceSetting } = globalThis as {
    airportAppAppearance?: { resolveNight(): boolean };
  };
  const isDarkTheme = appearanceSetting ? appearanceSetting.resolveNight() : isNightOutside;
  document.documentElement.classList.toggle('night', isDarkTheme);
  document.body?.classList.toggle('night', isDarkTheme);
}

/** Stores the last response for the next page of this session, so that it opens in the right light. */
export function rememberEnvironment(icao: string, payload: RememberedEnvironment): void {
  const received = Date.now();
  const cache: EnvironmentCache = { payload, received, offset: Date.parse(payload.server_time) - received };
  writeStored(cacheKey(icao), JSON.stringify(cache), getSessionStorage);
}

export function cachedEnvironment(icao: string): EnvironmentCache | null {
  const cache = readStoredJson(cacheKey(icao), getSessionStorage) as Partial<EnvironmentCache> | null;
  const isFresh =
    cache?.payload != null &&
    Math.abs(Date.now() - Number(cache.received)) <= CACHE_MS &&
    Number.isFinite(cache.offset);
  return isFresh ? (cache as EnvironmentCache) : null;
}

const sceneTheme = { solarPosition, lightingState, setNight, rememberEnvironment, cachedEnvironment };
export type SceneTheme = typeof sceneTheme;

declare global {
  /** Functions that decide between day and night. The home page and the airport pages share them. */
  var airportSceneTheme: SceneTheme | undefined;
}

export function installSceneTheme(): SceneTheme {
  globalThis.airportSceneTheme = sceneTheme;
  return sceneTheme;
}

/**
 * Switches to the dark or light theme before the page is first drawn. The script element's data attributes name the
 * airport and its position.
 */
export function applyFirstTheme({ airport = '', lat, lon }: DOMStringMap): void {
  if (!lat || !lon) return;
  const cache = cachedEnvironment(airport);
  const now = new Date(Date.now() + (cache?.offset ?? 0));
  const { altitude } = solarPosition(now, Number(lat), Number(lon));
  setNight(lightingState(altitude, (cache?.payload.weather as LightWeather | null) ?? {}).night);
}

import type { MeshStandardMaterial, Object3D } from 'three';
import { asRecord, text } from '../../core/readers';
import { isAppForeground, onVisibilityChange } from '../../runtime/page/page-visibility';
import { togglePanel } from '../../runtime/page/panel-registry';
import { startFeed } from '../../runtime/requests/feed';
import { type PageClock, pageClock } from '../../runtime/requests/page-clock';
import { readStored, writeStored } from '../../runtime/settings/storage';
import type { AirportSceneData } from '../contracts/scene-data';
import { PREVIEW_ALTITUDE_DEG } from '../contracts/scene-lights';
import { createDaylight, type DaylightOptions, MAX_VISIBILITY_M } from './daylight';
import { createEnvironmentReadout, type LightPreview } from './environment-panel';
import { sceneLightLevels } from './light-levels';
import { createRain } from './rain';
import { installSceneTheme } from './scene-theme';
import { normalizeWeather, type WeatherObservation, windVector } from './weather';

const REFRESH_MS = 300_000;
/** Interval for updating the light, because the sun moves and weather reports become outdated. */
const UPDATE_MS = 15_000;
const CLEAR_SKY = { cloud_cover: 0, visibility_m: MAX_VISIBILITY_M, rain: 0 };
const MAX_PREVIEW_WAIT_MS = 5_000;
const PAVEMENT = { materials: ['asphalt', 'taxi', 'concrete', 'parkingAsphalt'], wet: 0.4, dry: 0.85 };
const THEME_COLOUR = { night: '#0a1420', day: '#e7eef4' };

export type EnvironmentOptions = Omit<DaylightOptions, 'bearing'> & {
  /** Group of lamps that is visible only at night. */
  nightLights: Object3D;
  data: Pick<AirportSceneData, 'meta' | 'capabilities'>;
  /** Called when the user opens the panel. */
  onOpen(): void;
  /** Compiles the shader programs for a preview of day or night. Called when the panel opens. */
  prepareForPreview?(half: LightPreview): Promise<void>;
  document?: Document;
  events?: EventTarget;
  clock?(): number;
  serverClock?: PageClock;
};
export type EnvironmentController = ReturnType<typeof createEnvironmentController>;

/** Lights the scene as the airport is lit at the moment: by sun, sky, clouds, fog, rain and lamps. */
export function createEnvironmentController({
  scene,
  camera,
  nightLights,
  airport: model,
  data,
  onOpen,
  prepareForPreview = async () => undefined,
  document = globalThis.document,
  events = window,
  clock = () => performance.now(),
  serverClock = pageClock,
  ...daylightOptions
}: EnvironmentOptions) {
  const { icao, origin, bearing } = data.meta;
  const theme = installSceneTheme();
  const hasWeather = data.capabilities?.ready?.includes('weather') ?? true;
  const sunnyKey = `airport-weather-sunny-v1:${icao}`;
  const readout = createEnvironmentReadout(document, icao);
  const root = document.documentElement;

  const cached = theme.cachedEnvironment(icao);
  if (cached?.payload.weather) serverClock.syncTo((Date.now() + cached.offset) / 1000);
  let weather: WeatherObservation = normalizeWeather(hasWeather ? cached?.payload.weather : null, now(), icao);
  let wind = windVector(weather, bearing);
  let lastShownAt = 0;
  let areLampsOn = false;
  let isLightingEnabled = true;
  let preview: LightPreview | null = null;
  let isNightNow = false;
  /** Resolves when `prepareForPreview` has finished. A preview that starts before that would block the page. */
  let previewPreparation: Promise<void> | undefined;
  let isPreviewDelayed = false;
  let isClearSkySimulated = readStored(sunnyKey) === '1';

  const daylight = createDaylight({ scene, camera, airport: model, bearing, ...daylightOptions });
  const rain = createRain();
  scene.add(rain.streaks);

  function now(): Date {
    return new Date(Math.round(serverClock.nowS() * 1000));
  }

  const weatherNow = () => normalizeWeather(weather, now(), icao);
  const sunNow = () => theme.solarPosition(now(), origin.lat, origin.lon);

  /** Adapts the scene and the page to the sun's position, the weather and the user's settings. */
  function applyLight(): void {
    const report = weatherNow();
    const sunPosition = sunNow();
    const altitude = preview ? PREVIEW_ALTITUDE_DEG[preview] : sunPosition.altitude;
    const sceneWeather = isClearSkySimulated ? { ...report, ...CLEAR_SKY } : report;
    const hasReport = isClearSkySimulated || report.status !== 'unavailable';
    const cloud = hasReport ? (sceneWeather.cloud_cover ?? undefined) : undefined;
    const realLevels = sceneLightLevels(sunPosition.altitude, cloud, icao, sceneWeather);
    const shownLevels = preview ? sceneLightLevels(altitude, cloud, icao) : realLevels;
    isNightNow = realLevels.night;

    const visibilityM = hasReport ? sceneWeather.visibility_m : null;
    daylight.show({ levels: shownLevels, altitude, azimuth: sunPosition.azimuth, visibilityM, isClearSkySimulated });
    updatePageTheme(shownLevels.night);
    areLampsOn = shownLevels.night && isLightingEnabled;
    nightLights.visible = areLampsOn;
    model.setCityLightingState({
      date: now(),
      altitude,
      weather: sceneWeather,
      preview: preview !== null,
      enabled: isLightingEnabled,
      night: areLampsOn,
    });
    const rainfall = hasReport ? sceneWeather.rain : 0;
    rain.setAmount(rainfall);
    for (const name of PAVEMENT.materials) {
      const material = model.materials[name] as MeshStandardMaterial | undefined;
      if (material) material.roughness = rainfall > 0 ? PAVEMENT.wet : PAVEMENT.dry;
    }
    readout.showSun({ now: now(), sun: sunPosition, preview, isNightNow });
  }

  function updatePageTheme(night: boolean): void {
    theme.setNight(night);
    document.getElementById('day-night')?.classList.toggle('active', night);
    root.dataset['sceneLightingPhase'] = night ? 'night' : 'day';
    root.dataset['lighting'] = night && isLightingEnabled ? 'on' : 'off';
    // In the app, `setNight` follows the user's appearance setting, so the theme can be light at night.
    const isDarkTheme = root.classList.contains('night');
    const colour = isDarkTheme ? THEME_COLOUR.night : THEME_COLOUR.day;
    document.querySelector('meta[name="theme-color"]')?.setAttribute('content', colour);
  }

  /** Shows the current weather and lights the scene by it. */
  function showWeather(): void {
    lastShownAt = clock();
    const report = weatherNow();
    wind = windVector(report, bearing);
    readout.showWeather({ weather: report, isSunDown: sunNow().altitude < 0, isClearSkySimulated });
    applyLight();
  }

  /** Checks that the response belongs to this airport and has a valid time. */
  function parseWeatherResponse(response: unknown) {
    const payload = asRecord(response);
    const server_time = text(payload['server_time']) ?? '';
    const report = payload['weather'];
    if (payload['airport'] !== icao || asRecord(report)['station'] !== icao || Number.isNaN(Date.parse(server_time)))
      throw new Error('wrong weather scope');
    return { ...payload, server_time, weather: report };
  }

  /**
   * Requests weather reports regularly. After a failed request the last report stays, and the panel says that it may be
   * outdated.
   */
  function startWeatherUpdates() {
    return startFeed({
      url: `/api/environment?airport=${encodeURIComponent(icao)}`,
      errorMessage: 'weather unavailable',
      intervalMs: REFRESH_MS,
      read: parseWeatherResponse,
      serverTime: ({ server_time }) => Date.parse(server_time) / 1000,
      clock: serverClock,
      isNeeded: () => isAppForeground({ document }),
      onChange({ response, hasFailed }) {
        if (response && !hasFailed) {
          weather = normalizeWeather(response.weather, now(), icao);
          theme.rememberEnvironment(icao, { ...response, weather });
        } else {
          weather = { ...weather, connection_status: 'delayed' };
          if (!weather.observed_at) weather.status = 'unavailable';
        }
        showWeather();
      },
    });
  }

  const refreshWeather = async () => weatherUpdates?.refresh();

  /** Disables the preview button until the preparation has finished, but no longer than `MAX_PREVIEW_WAIT_MS`. */
  async function waitForPreviewPreparation(preparation: Promise<void>): Promise<void> {
    const button = document.getElementById('night-preview');
    isPreviewDelayed = true;
    button?.setAttribute('aria-disabled', 'true');
    await Promise.race([preparation, new Promise((resolve) => setTimeout(resolve, MAX_PREVIEW_WAIT_MS))]);
    button?.removeAttribute('aria-disabled');
    isPreviewDelayed = false;
  }

  /** Returns the half of the day that a preview shows: day at night, and night by day. */
  const getOtherHalf = (): LightPreview => (isNightNow ? 'day' : 'night');

  function bindPanel(): void {
    const find = (id: string) => document.getElementById(id);
    const onButtonClick = (id: string, action: () => void) => find(id)?.addEventListener('click', action);
    const hidePanel = () => {
      const panel = find('environment-panel');
      if (panel) panel.hidden = true;
    };

    onButtonClick('day-night', () => {
      if (!togglePanel('environment-panel')) return;
      onOpen();
      showWeather();
      previewPreparation ??= prepareForPreview(getOtherHalf())
        .catch((cause) => console.warn('The preview will block the page for a moment', cause))
        .finally(() => {
          previewPreparation = undefined;
        });
    });
    onButtonClick('close-environment', hidePanel);
    document.addEventListener('keydown', (event) => {
      if (event.key !== 'Escape' || find('environment-panel')?.hidden !== false) return;
      if (document.querySelector('dialog[open]')) return; // Escape closes only the dialog
      event.preventDefault(); // otherwise the key would also lead back to the home page
      hidePanel();
    });
    onButtonClick('weather-refresh', refreshWeather);
    onButtonClick('night-preview', async () => {
      if (isPreviewDelayed) return;
      if (previewPreparation && !preview) await waitForPreviewPreparation(previewPreparation);
      applyLight(); // updates `isNightNow`, which `getOtherHalf` reads
      preview = preview ? null : getOtherHalf();
      applyLight();
    });
    onButtonClick('end-lighting-preview', () => {
      preview = null;
      applyLight();
    });

    const sunnySwitch = find('sunny-simulation') as HTMLInputElement | null;
    if (!sunnySwitch) return;
    sunnySwitch.checked = isClearSkySimulated;
    sunnySwitch.addEventListener('change', () => {
      isClearSkySimulated = sunnySwitch.checked;
      writeStored(sunnyKey, isClearSkySimulated ? '1' : '0');
      showWeather();
    });
  }

  bindPanel();
  const abortController = new AbortController();
  const updateWhenVisible = (isVisible: boolean) => {
    if (isVisible) applyLight();
  };
  onVisibilityChange(updateWhenVisible, abortController.signal, document);
  if (hasWeather) applyLight();
  else showWeather();
  const weatherUpdates = hasWeather ? startWeatherUpdates() : undefined;
  events.addEventListener('pagehide', (event) => {
    weatherUpdates?.dispose();
    abortController.abort();
    if (!(event as PageTransitionEvent).persisted) daylight.dispose();
  });

  return {
    update(dt: number, shadows?: { canWait: boolean }): void {
      daylight.update(dt, wind, shadows);
      if (clock() - lastShownAt > UPDATE_MS) showWeather();
      rain.update(dt, camera.position, wind);
    },
    /** The server's time. */
    now,
    refresh: refreshWeather,
    setLightingEnabled(on: boolean): void {
      isLightingEnabled = on;
      applyLight();
    },
    isLightingEnabled: () => isLightingEnabled,
    wind: () => wind,
    /** Whether the lamps are on. They are at night, unless the user has switched them off. */
    isNight: () => areLampsOn,
  };
}

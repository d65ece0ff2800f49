import { applyFirstRunSoundDefaults } from '../audio/sound-settings';
import { flightStatusMarkup, startArrivalEstimateTicker } from '../flights/flight-status';
import type { AppConfig } from './app-config';
import { installBrandAssets } from './brand-assets';
import { installDeviceLoadBridge } from './device-load';
import { createGeolocation, getLocationSettings } from './device-location';
import { trackAppForeground } from './foreground';
import { createHomeRouter } from './home-router';
import { loadingPlaceholder } from './loading-placeholder';
import { publishRuntime } from './runtime-object';

/** Gives the home page its runtime. Runs once, before any other module asks for data. */
export function installHomeRuntime(config: AppConfig): void {
  void installDeviceLoadBridge();
  applyFirstRunSoundDefaults();
  const runtime = publishRuntime({
    loadingPlaceholder,
    flightStatusMarkup,
    native: true,
    centralTransitReady: config.centralTransitContract === 1,
    mediaEnabled: true,
    liveMediaEnabled: false,
    licensedMusicEnabled: false,
    foreground: !document.hidden,
    geolocation: createGeolocation(),
    location: getLocationSettings(),
    fetch: createHomeRouter({ apiBaseUrl: config.apiBaseUrl, platformFetch: window.fetch.bind(window) }),
  });
  installBrandAssets(runtime);
  startArrivalEstimateTicker();
  trackAppForeground();
}

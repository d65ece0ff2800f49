import { applyFirstRunSoundDefaults } from '../audio/sound-settings';
import { flightStatusMarkup, startArrivalEstimateTicker } from '../flights/flight-status';
import type { AppConfig } from './app-config';
import { createGeolocation, getLocationSettings } from './location/device-location';
import { trackAppForeground } from './native/app-foreground';
import { installBrandAssets } from './native/brand-assets';
import { installDeviceLoadBridge } from './native/device-load';
import { loadingPlaceholder } from './page/loading-placeholder';
import { isPageVisible } from './page/page-visibility';
import { createHomeRouter } from './requests/home-router';
import { publishRuntime } from './runtime-object';

/** Version of the server's transit data that this app can read. */
const TRANSIT_CONTRACT = 1;

/**
 * Publishes the functions and settings that the home page's features share (its runtime). Call it once, before any
 * feature requests data.
 */
export function installHomeRuntime(config: AppConfig): void {
  void installDeviceLoadBridge();
  applyFirstRunSoundDefaults();
  const runtime = publishRuntime({
    loadingPlaceholder,
    flightStatusMarkup,
    native: true,
    centralTransitReady: config.centralTransitContract === TRANSIT_CONTRACT,
    mediaEnabled: true,
    liveMediaEnabled: false,
    licensedMusicEnabled: false,
    foreground: isPageVisible(),
    geolocation: createGeolocation(),
    location: getLocationSettings(),
    fetch: createHomeRouter({ apiBaseUrl: config.apiBaseUrl, platformFetch: window.fetch.bind(window) }),
  });
  installBrandAssets(runtime);
  startArrivalEstimateTicker();
  trackAppForeground();
}

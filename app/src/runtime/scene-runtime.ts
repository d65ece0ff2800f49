/*
 * Sets up an airport page in a fixed order. The map package is inspected before audio, vehicle
 * assets and packaged data are prepared with the browser's fetch, and the router joins them with
 * the bus handler and the connection note. The runtime that holds this router is then published
 * for the page's features. Brand assets, the share button and the links to the website follow, and
 * the package's status is returned last.
 */
import { createNativePovBinding } from '../audio/pov/binding';
import { applyFirstRunSoundDefaults } from '../audio/sound-settings';
import { createPackageAudio } from '../audio/speech/packaged-speech';
import { flightStatusMarkup, startArrivalEstimateTicker } from '../flights/flight-status';
import type { AppConfig } from './app-config';
import { applyAppVersion } from './app-version';
import { createGeolocation, getLocationSettings } from './location/device-location';
import { trackAppForeground } from './native/app-foreground';
import { installBrandAssets } from './native/brand-assets';
import { installDeviceLoadBridge } from './native/device-load';
import { createPackageData } from './packages/data';
import { type MapPackageStatus, MapPackages } from './packages/map-packages';
import { installVehicleAssets } from './packages/vehicle-assets';
import { loadingPlaceholder } from './page/loading-placeholder';
import { isPageVisible } from './page/page-visibility';
import { withJsonFromBlobs } from './requests/app-fetch';
import { createBusHandler } from './requests/bus-handler';
import { createConnectionNote } from './requests/connection-note';
import { createSceneRouter } from './requests/scene-router';
import { publishRuntime } from './runtime-object';
import { installShareButton } from './sheets/share-dialog';

/** Pages of the website that the app does not contain. Links to them open in the browser. */
const WEBSITE_ONLY_PATHS = ['/aircraft', '/metro-models', '/privacy', '/contribute'];

/**
 * Sets up an airport page to run from the installed map package. Returns the package's status. If it fails, the error's
 * message can be shown to the user.
 */
export async function installSceneRuntime(airport: string, config: AppConfig): Promise<MapPackageStatus> {
  await installDeviceLoadBridge();
  applyFirstRunSoundDefaults();

  const status = await MapPackages.inspect({ airport });
  // Throws before anything is published, so a page without its map gets no runtime. The package's
  // own status is kept as the error's cause.
  if (status.status !== 'ready') throw new Error('地圖尚未完成安裝，請返回下載。', { cause: status.status });

  // Browsers reject `fetch` when it is called as a member of another object, so it is bound to the
  // window before it is passed on.
  const platformFetch = withJsonFromBlobs(window.fetch.bind(window));
  const audio = await createPackageAudio({ maps: MapPackages, airport, config, fetcher: platformFetch });
  await installVehicleAssets(MapPackages, config, platformFetch);

  const packageData = createPackageData({ airport, status, maps: MapPackages, platformFetch });
  const note = createConnectionNote();
  const runtime = publishRuntime({
    loadingPlaceholder,
    flightStatusMarkup,
    native: true,
    mediaEnabled: true,
    liveMediaEnabled: false,
    povMediaEnabled: true,
    bindNativePOV: createNativePovBinding(config),
    licensedMusicEnabled: false,
    foreground: isPageVisible(),
    airport,
    audioUrl: audio.url,
    geolocation: createGeolocation(),
    location: getLocationSettings(),
    fetch: createSceneRouter({
      airport,
      apiBaseUrl: config.apiBaseUrl,
      packageData,
      audio,
      busHandler: createBusHandler({ airport, config, fixed: packageData.readBusData }),
      note,
      platformFetch,
    }),
  });
  installBrandAssets(runtime);
  startArrivalEstimateTicker();
  trackAppForeground();
  note.mount();

  // The runtime is already published at this point, but the share button and the website links
  // wait for the brand assets.
  await runtime.brandAssetsReady;
  installShareButton({ airport, config, maps: MapPackages });
  // Not awaited, so a missing version only logs a warning and does not stop the page.
  applyAppVersion({ scene: true }).catch((cause) => console.warn('App version is not available', cause));
  openWebsitePagesOutside(config.apiBaseUrl);
  return status;
}

function openWebsitePagesOutside(apiBaseUrl: string): void {
  const onClick = (event: MouseEvent) => {
    // The click may land on an element inside the link, such as an icon, so the nearest link
    // around it is used.
    const link = event.target instanceof Element ? event.target.closest<HTMLAnchorElement>('a[href]') : null;
    // Compares the path without its query, so /privacy?x=1 matches. Links to other origins and
    // other paths keep their normal behaviour.
    if (!link || link.origin !== location.origin || !WEBSITE_ONLY_PATHS.includes(link.pathname)) return;
    event.preventDefault();
    MapPackages.openExternal({ url: apiBaseUrl + link.pathname }).catch((cause) =>
      console.warn('The page could not be opened outside the app', cause),
    );
  };
  // Listening on the document also covers links that are added later. In the capture phase it runs
  // before handlers on the link itself, which could otherwise stop the event.
  document.addEventListener('click', onClick, { capture: true });
}

/*
 * Creates the objects that the features of the home page share and hands them on. The
 * configuration and `navigation` go to the trips, the runways and the packages, among others,
 * while the runtime object receives functions and collections under fixed names. The package
 * manager and the downloads need each other, so one of them is reached through a callback. The
 * page is marked as ready before the packages are refreshed and an airport from the URL is opened.
 */
import { airlineTailBadge, chineseAirlineName } from '../flights/airline-names';
import { createJourneyController } from '../journeys/journey-controller';
import { type AirportInfo, loadAppConfig, sceneAirports } from '../runtime/app-config';
import { applyAppVersion } from '../runtime/app-version';
import { installHomeRuntime } from '../runtime/home-runtime';
import { mountLocationSetting } from '../runtime/location/setting-row';
import { signalLaunchFinished } from '../runtime/native/launch';
import { syncSystemBars } from '../runtime/native/system-bars';
import { MapPackages } from '../runtime/packages/map-packages';
import { markLoadingStatuses } from '../runtime/page/loading-placeholder';
import { openAirportScene } from '../runtime/page/navigation-memory';
import { pageClock } from '../runtime/requests/page-clock';
import { currentRuntime } from '../runtime/runtime-object';
import { bindSettingsStorageStatus } from '../runtime/settings/settings-storage-status';
import { installSelectSheets } from '../runtime/sheets/select-sheets';
import { bindTransport } from '../transport';
import { bindHomeBoard } from './flights/board';
import { currentHomeScheduleRows } from './flights/current-window';
import { bindDailyFlights } from './flights/daily-flights';
import { bindFlightAirportDirectory, restoreBoardAirport } from './flights/directory';
import { bindNationalFlightSearch } from './flights/search';
import { bindAirportCards, bindCardHaptics } from './map/airport-cards';
import { bindIslandAircraft } from './map/island-aircraft';
import { bindHomeLayout, bindMapAirportTaps, bindRegionalMap } from './map/island-map';
import { drawLandOutline } from './map/land-outline';
import { bindHomeRelief } from './map/relief';
import { bindUpcomingDialog } from './map/upcoming-dialog';
import { bindMemberAccountCard } from './more/member-card';
import { bindAppearanceSettings, bindOnlineSwitch, bindPrivacyRow } from './more/settings';
import { openAirportFromUrl } from './packages/addressed-airport';
import { connectAirportEntry } from './packages/airport-entry-wiring';
import { createPackageDownloads } from './packages/downloads';
import { createPackageManager } from './packages/manager';
import { bindPackageControls, insertPackageMarkup, refreshPackages } from './packages/wiring';
import { bindRunwaysPage } from './runways/page';
import { bindHomeEnvironment } from './shell/environment';
import { routeExternalLinks } from './shell/external-links';
import { replaceMissingPictures } from './shell/missing-pictures';
import { createHomeNavigation } from './shell/navigation';
import { bindFlightPullRefresh } from './shell/pull-to-refresh';

/**
 * Starts the features of the home page. The order matters: first the runtime, through which the features send requests,
 * then the app's pages, which contain the elements of the features, and at the end the saved state, which can be
 * restored only when all controls are ready. If a step throws, the later ones do not run.
 */
export async function startHome(): Promise<void> {
  // Not awaited until just before `bindHomeRelief()`, so that the outline can be drawn while the
  // configuration loads and other features start.
  const outlineDrawn = drawLandOutline();
  const onPageHide = (dispose: () => void) => window.addEventListener('pagehide', dispose, { once: true });

  // Until the first response of a server, the page uses the server time that was cached by the last visit.
  if (globalThis.airportHomeEnvironment) pageClock.syncTo(globalThis.airportHomeEnvironment.now() / 1000);
  syncSystemBars();
  replaceMissingPictures();
  const config = await loadAppConfig();
  insertPackageMarkup();
  installHomeRuntime(config);
  // Is set only because `installHomeRuntime()` ran on the line before, so these two must keep
  // their order.
  const runtime = currentRuntime()!;
  await runtime.brandAssetsReady;
  runtime.chineseAirlineName = chineseAirlineName;
  runtime.airlineTailBadge = airlineTailBadge;
  markLoadingStatuses();
  runtime.currentHomeScheduleRows = currentHomeScheduleRows;

  // bindFlightAirportDirectory() later adds more airports to these three collections, when they have a flight board.
  const flightDirectory: Record<string, Partial<AirportInfo>> = { ...config.airports };
  const airports: Partial<AirportInfo>[] = Object.values(config.airports);
  const flightAirportCodes = Object.values(config.airports).map(({ icao }) => icao);
  runtime.flightDirectory = flightDirectory;
  runtime.flightAirportCodes = flightAirportCodes;
  runtime.isSceneAirport = (icao) => sceneAirports.includes(icao);
  const boardAirport = document.getElementById('board-airport') as HTMLSelectElement;
  restoreBoardAirport(boardAirport);

  // Has to be finished before the trips, the daily flights, transport, the runways and the
  // packages are set up, since they all take `navigation`.
  const navigation = await createHomeNavigation({
    airports: config.airports,
    codes: sceneAirports,
    flightAirports: flightDirectory,
  });
  mountLocationSetting();
  bindSettingsStorageStatus();
  bindMemberAccountCard();
  const journeys = createJourneyController(config, navigation);
  bindDailyFlights(navigation);
  await bindTransport(navigation, { streetMapTiles: config.streetMapTiles });
  bindRunwaysPage(config, navigation);
  installSelectSheets();
  bindAppearanceSettings();
  // From here on the outline is complete. If drawing it failed, the error surfaces here and stops
  // the start.
  await outlineDrawn;
  bindHomeRelief();
  bindCardHaptics();
  // Gets the same `airports` array that `bindFlightAirportDirectory()` is given further down.
  // `search.refresh` is later used for pulling down the flights page.
  const search = bindNationalFlightSearch(config, airports);

  const packages = createPackageManager({
    config,
    navigation,
    reportMapVersions: (rows) => journeys.maps(rows),
    // `downloads` is declared only below. This works because the function reads it when it is
    // called, not when it is created. A call before that declaration has run would throw, so the
    // manager must not install anything while it is being created.
    install: (icao, entry, update) => downloads.ensureAirportPackage(icao, entry, update),
  });
  const downloads = createPackageDownloads({
    config,
    manager: packages,
    enterAirport(icao) {
      // Storing the recent airport is not awaited, and a failure is only logged, so neither keeps
      // the user from entering the airport.
      journeys.recent(icao).catch((cause) => console.warn('The recent airport could not be stored', cause));
      openAirportScene(icao);
    },
  });
  const packageControls = bindPackageControls({ packages, downloads });

  const prepareAirport = await connectAirportEntry({
    config,
    // As a string, the context can be compared by its contents. Two context objects would differ
    // even with equal contents.
    owner: () => JSON.stringify(navigation.context()),
    // Looks up the catalogue entry anew at each call, so an airport is prepared with the entry
    // that is known at that moment.
    prepare: (icao, options) =>
      downloads.ensureAirportPackage(icao, packages.findCatalogEntry(icao), false, true, options),
    // Both functions belong to the same entry, so cancelling through the runtime applies to what
    // was started through the runtime.
    publish(entry) {
      runtime.prepareAirport = entry;
      runtime.cancelAirportEntry = () => entry.cancel();
    },
  });
  runtime.recordRecentAirport = (icao) => journeys.recent(icao);
  runtime.airportDestination = (icao) => `/airports/${icao}.html`;
  bindMapAirportTaps({ airports: sceneAirports, prepare: prepareAirport });

  packageControls.bindCancel();
  // Adding the listener is asynchronous and yields a handle, which is needed to remove it when the
  // page is left.
  const progressListener = await MapPackages.addListener('progress', (event) => downloads.showPackageProgress(event));
  onPageHide(() => void progressListener.remove());
  bindOnlineSwitch();
  packageControls.bindCatalogButton();
  bindPrivacyRow(config);

  await import('../scene/panels/display-settings-dialog'); // binds the settings on the page when it is imported
  bindRegionalMap();
  bindUpcomingDialog();
  const cards = bindAirportCards();
  onPageHide(() => cards?.dispose());
  const { refreshHomeSchedule } = bindHomeBoard();

  // These must be the very objects that were given to the runtime above, not copies. Otherwise
  // airports added here would be missing from `runtime.flightDirectory` and
  // `runtime.flightAirportCodes`.
  bindFlightAirportDirectory({
    registry: flightDirectory,
    codes: flightAirportCodes,
    airports,
    select: boardAirport,
    fetcher: runtime.fetch,
  });
  // Can be bound only now, because it needs the refresh functions of both the search and the
  // board.
  bindFlightPullRefresh({ refreshBoard: refreshHomeSchedule, refreshSearch: search.refresh });
  bindHomeEnvironment();
  bindIslandAircraft();
  bindHomeLayout();

  document.addEventListener('click', routeExternalLinks(config));
  // Runs on its own: the start does not wait for the version, and an error is only logged.
  applyAppVersion().catch((cause) => console.error('The app version could not be determined', cause));
  packageControls.bindRefreshTriggers();
  packages.renderMapPackages();
  navigation.restoreSceneState();
  void signalLaunchFinished();
  // Set before the two waits below, so that a slow or failed refresh of the packages does not hold
  // it back.
  document.documentElement.dataset['homeReady'] = 'true';
  await refreshPackages(packages);
  // Comes after the refresh because `prepareAirport` looks up the airport's catalogue entry in
  // `packages`.
  await openAirportFromUrl({ airports: sceneAirports, prepare: prepareAirport });
}

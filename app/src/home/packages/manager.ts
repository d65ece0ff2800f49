/*
 * Keeps one state object about the stored map packages and the catalogue, and redraws the page
 * from it. The refresh functions write what the store answers into that state and then render
 * everything again, so no element is updated on its own. Clicks on the rows open an airport's
 * detail, and clicks in the detail start a removal here or hand an installation to the `install`
 * callback. The state is also returned, because the download code sets its lock flags on the same
 * object; these flags keep installations, removals and catalogue requests from starting over one
 * another.
 */
import { type AppConfig, sceneAirports } from '../../runtime/app-config';
import { confirmWithUser } from '../../runtime/native/native-bridge';
import { morphHTML } from '../../runtime/page/morph-html';
import { setText } from '../../runtime/page/page-utilities';
import type { HomeNavigation } from '../shell/navigation';
import {
  createPackageState,
  describeMapPackage,
  isLocked,
  isPackageListLoaded,
  occupiedBytes,
  type PackageState,
} from './state';
import { type MapPackageCatalogEntry, type PackageStore, packageStore } from './store';
import {
  airportName,
  airportRowsMarkup,
  audioStatusMarkup,
  mapPackageMarkup,
  type PackageAction,
  vehicleStatusText,
} from './view';

/** Installed and latest version of an airport's map. */
export type MapUpdateRow = {
  airport: string;
  name: string;
  /**
   * Empty if the catalogue has no entry for the airport.
   */
  version: string;
  /**
   * Empty if the device reports no version.
   */
  installed: string;
  /**
   * Can be true although both versions are equal, for example when the shared vehicle models are
   * not ready.
   */
  updateAvailable: boolean;
};

export type PackageManagerOptions = {
  config: AppConfig;
  navigation: Pick<HomeNavigation, 'openAirportMap' | 'getAirportMap'>;
  /** Receives the versions of all maps, so that the home tab can list the maps that have an update. */
  reportMapVersions: (rows: MapUpdateRow[]) => void;
  /** Downloads or updates the map of one airport. */
  install: (icao: string, entry: MapPackageCatalogEntry | undefined, update: boolean) => Promise<unknown>;
  store?: PackageStore;
  document?: Document;
  ask?: typeof confirmWithUser;
  now?: () => number;
};

export type PackageManager = {
  /** The same object that `createPackageDownloads` uses and changes. */
  state: PackageState;
  /** Whether an installation, a removal or the update of all maps is running. */
  isBusy(): boolean;
  findCatalogEntry(icao: string): MapPackageCatalogEntry | undefined;
  renderMapPackages(): void;
  /**
   * Rejects if the store cannot be read, so callers have to catch that.
   */
  refreshMapPackageList(): Promise<void>;
  /**
   * Does nothing while the packages are locked or another request runs. A failed request is shown
   * on the page and does not reject.
   */
  refreshMapCatalog(requireFresh?: boolean): Promise<void>;
  /** Time of the last successful catalogue request, epoch ms. 0 before the first one. */
  lastCatalogAt(): number;
};

/** Manages the offline maps on the device: lists them in the More tab, and removes them. */
export function createPackageManager({
  config,
  navigation,
  reportMapVersions,
  install,
  store = packageStore,
  document = globalThis.document,
  ask = confirmWithUser,
  now = Date.now,
}: PackageManagerOptions): PackageManager {
  const state = createPackageState();
  const findElement = (id: string) => document.getElementById(id);

  const setStatus = (id: string, text: string) => setText(findElement(id), text);
  // Morphs the existing content towards the new markup. Does nothing if the page lacks the
  // element.
  function setMarkup(id: string, markup: string): void {
    const container = findElement(id);
    if (container) morphHTML(container, markup);
  }
  function setDisabled(id: string, disabled: boolean): void {
    findElement(id)?.toggleAttribute('disabled', disabled);
  }

  function createUpdateRow(airport: string): MapUpdateRow {
    const { state: listEntry, entry: catalogEntry, update: hasUpdate } = describeMapPackage(state, airport);
    return {
      airport,
      name: airportName(config, airport),
      version: catalogEntry?.packageVersion ?? '',
      installed: listEntry?.packageVersion ?? '',
      updateAvailable: hasUpdate,
    };
  }

  // Redraws every part from the state, so it can be called after any change to it. Callers that
  // set a flag such as `busy` call it both after setting and after clearing it, or the buttons
  // would keep their old state.
  function renderMapPackages(): void {
    const areAllMapsListed = isPackageListLoaded(state);
    const areButtonsLocked = isLocked(state) || state.catalogRefreshing;
    // Without both the list and the catalogue, the comparison of versions would be incomplete, so
    // nothing is reported yet.
    if (state.catalog && areAllMapsListed) reportMapVersions(sceneAirports.map(createUpdateRow));
    setMarkup('app-airport-downloads', airportRowsMarkup(state, config));
    setStatus('app-vehicle-download-status', vehicleStatusText(state, config));
    setMarkup('app-audio-download-status', audioStatusMarkup(state, config));
    setDisabled('update-all-maps', areButtonsLocked || !areAllMapsListed);
    setDisabled('refresh-catalog', areButtonsLocked);
    const shownAirport = navigation.getAirportMap();
    // An empty string clears the detail when no airport is open.
    setMarkup('app-airport-map-detail', shownAirport ? mapPackageMarkup(state, config, shownAirport) : '');
  }

  async function refreshMapPackageList(): Promise<void> {
    const { airports, vehicleAssets } = await store.list();
    state.vehicleAssetsState = vehicleAssets;
    // A missing answer about the vehicles counts as not ready.
    state.vehicleAssetsReady = vehicleAssets?.compatible === true;
    const isAnyAirportStored = airports.some((entry) => occupiedBytes(entry) > 0);
    // Vehicle models are shared, so their space is offered for removal only when no airport
    // occupies any. With 2 MB of vehicles and one stored airport this is 0; once that airport is
    // gone, it is 2 MB.
    state.orphanVehicleBytes = isAnyAirportStored ? 0 : occupiedBytes(vehicleAssets);
    // Entries are replaced one by one, so an airport that the answer leaves out keeps its earlier
    // entry.
    for (const entry of airports) state.packageEntries.set(entry.airport, entry);
    renderMapPackages();
  }

  async function refreshMapCatalog(requireFresh = false): Promise<void> {
    if (isLocked(state) || state.catalogRefreshing) return;
    // Set before the first `await`, so that a second call in the meantime returns at the check
    // above.
    state.catalogRefreshing = true;
    renderMapPackages();
    try {
      state.catalog = await store.catalog({ requireFresh });
      // Reached only after a successful request, so a failure leaves both the previous catalogue
      // and its time in place.
      state.lastCatalogAt = now();
      setStatus('catalog-feedback', requireFresh ? '地圖清單已更新。' : '');
    } catch (cause) {
      console.warn('The catalogue of map packages could not be loaded', cause);
      setStatus('catalog-feedback', '暫時無法檢查更新；已下載地圖仍可開啟。');
    } finally {
      state.catalogRefreshing = false;
      renderMapPackages();
    }
  }

  // Asks first, then holds the `busy` lock during the removal. The list is read again after
  // success and failure alike, since only the store knows what is left on the device.
  async function removePackage(icao: string): Promise<void> {
    const name = airportName(config, icao);
    if (isLocked(state)) return;
    const confirmed = await ask(`移除${name}地圖與未完成下載？再次操作時需重新下載，儲存視角會保留。`);
    if (!confirmed || isLocked(state)) return; // a download may have started while the dialog was open
    state.busy = true;
    renderMapPackages();
    try {
      await store.remove({ airport: icao });
      setStatus('map-detail-feedback', `已移除${name}下載資料。`);
    } catch (cause) {
      console.warn('The map package could not be removed', cause);
      setStatus('map-detail-feedback', (cause as Error | undefined)?.message || '無法移除下載資料，請稍後重試。');
    } finally {
      // Released before the list is read again, so a failing read cannot leave the buttons locked.
      state.busy = false;
      renderMapPackages();
    }
    await refreshMapPackageList().catch((cause) => console.warn('The installed maps could not be read', cause));
  }

  const findCatalogEntry = (icao: string) => describeMapPackage(state, icao).entry;

  // The entry is undefined if the catalogue is not loaded; `ensureAirportPackage` accepts that and
  // fetches the catalogue itself.
  function startInstall(icao: string, update: boolean): Promise<unknown> {
    setStatus('map-detail-feedback', ''); // clears an earlier message about this map
    return install(icao, findCatalogEntry(icao), update);
  }

  const actions: Record<PackageAction, (icao: string) => Promise<unknown>> = {
    // Passes false for a map without an update, in which case `ensureAirportPackage` installs
    // nothing if the airport can already be opened.
    install: (icao) => startInstall(icao, describeMapPackage(state, icao).update),
    // Forces the installation even if the map looks current, so that its resources are checked
    // too.
    refresh: (icao) => startInstall(icao, true),
    remove: removePackage,
  };
  // The click may hit an element inside the button, so the nearest button is looked up. Outside
  // any button the result is an empty object, and the handlers do nothing.
  const clickedButtonData = (event: Event) => (event.target as Element).closest<HTMLElement>('button')?.dataset ?? {};

  // The listeners sit on the containers, because the buttons inside come and go with each
  // rendering.
  findElement('app-airport-downloads')?.addEventListener('click', (event) => {
    const icao = clickedButtonData(event)['packageAirport'];
    if (icao) navigation.openAirportMap(icao);
  });
  findElement('app-airport-map-detail')?.addEventListener('click', (event) => {
    const action = clickedButtonData(event)['packageAction'] as PackageAction | undefined;
    // The airport comes from the navigation, not from the button, so an action applies to the
    // detail that is open at the time of the click.
    const icao = navigation.getAirportMap();
    if (action && icao) void actions[action](icao);
  });

  return {
    state,
    isBusy: () => isLocked(state),
    findCatalogEntry,
    renderMapPackages,
    refreshMapPackageList,
    refreshMapCatalog,
    // A function rather than a value, since the time changes with later requests.
    lastCatalogAt: () => state.lastCatalogAt,
  };
}

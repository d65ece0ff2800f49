import { type AppConfig, rendererContractFor, sceneAirports, VEHICLE_PACKAGE } from '../../runtime/app-config';
import { confirmWithUser } from '../../runtime/native/native-bridge';
import { createDownloadDialog } from './download-dialog';
import type { PackageManager } from './manager';
import { formatSize, isLocked, mapDownloadBytes, type UpdateRun, vehicleDownloadBytes } from './state';
import { type MapPackageCatalogEntry, type PackageStore, packageStore } from './store';
import { airportName } from './view';

const FIRST_DOWNLOAD = '首次進入需下載地圖、交通工具及可用音效與廣播素材；其他機場會重用共用資源。';
const NEW_FORMAT = '此版場景需要更新地圖資料；原下載會保留到新資料安裝完成。';
const FAILED = '下載失敗，請檢查網路或可用空間後重試。';
const STOPPED = '已停止全部下載／更新。';

const PHASES: Record<string, string> = {
  downloading: '下載中',
  retrying: '連線中斷，正在重試',
  verifying: '檢查檔案',
  installing: '安裝中',
  ready: '安裝完成',
};
const CANCELLABLE_PHASES = ['downloading', 'retrying'];

/**
 * Progress of an installation, as the native plugin reports it. `airport` is "VEHICLES" for the shared vehicle models.
 * Without `totalBytes`, the percentage is unknown.
 */
export type MapPackageProgress = { airport: string; phase: string; receivedBytes?: number; totalBytes?: number };

export type PackageDownloadOptions = {
  config: AppConfig;
  manager: PackageManager;
  /** Called after a successful retry, if the user wanted to open the airport. */
  enterAirport: (icao: string) => void;
  store?: PackageStore;
  document?: Document;
  ask?: typeof confirmWithUser;
  now?: () => number;
};

export type PackageDownloads = {
  /**
   * Installs or updates an airport's package if necessary. Resolves with true if the airport can then be opened, and
   * with false otherwise.
   * @param update Installs the package even if the airport can be opened without that.
   * @param entering The user wants to open the airport. If this fails and the user retries it in the download dialog,
   * the airport opens after the retry.
   * @param options `current` returns false once the caller no longer needs the package.
   */
  ensureAirportPackage(
    icao: string,
    entry: MapPackageCatalogEntry | undefined,
    update?: boolean,
    entering?: boolean,
    options?: { current?: () => boolean },
  ): Promise<boolean>;
  updateAllMapPackages(): Promise<void>;
  retryDownload(): Promise<void>;
  cancelMapDownload(): Promise<void>;
  showPackageProgress(progress: unknown): void;
  closeDownloadDialog(): void;
};

type ConnectionCheck = {
  /** Whether the user has already allowed a download by a metered connection, so that the question is left out. */
  isMeteredDownloadAllowed?: boolean;
  throwIfCancelled?: () => void;
  /** Message of the error if the phone is offline. */
  offlineMessage: string;
  /** Question before a download by a metered connection. */
  question: string;
  /** Message of the error if the user answers no. */
  declinedMessage: string;
};

const errorMessage = (cause: unknown, otherwise: string): string => (cause as Error | undefined)?.message || otherwise;

/** Downloads map packages of one airport or all of them, and shows the progress in a dialog. */
export function createPackageDownloads({
  config,
  manager,
  enterAirport,
  store = packageStore,
  document = globalThis.document,
  ask = confirmWithUser,
  now = Date.now,
}: PackageDownloadOptions): PackageDownloads {
  const { state } = manager;
  const dialog = createDownloadDialog({ document, store });
  /** The latest download of a single airport, which the retry button starts again. */
  let lastDownload: { retryAirport: string; retryUpdate: boolean; retryEntering: boolean } | undefined;

  const refreshInstalledList = () =>
    manager.refreshMapPackageList().catch((cause) => console.warn('The installed maps could not be read', cause));

  function showResult(text: string): void {
    const feedback = document.getElementById('catalog-feedback');
    if (feedback) feedback.textContent = text;
  }

  /** After a failure, the download dialog stays open and offers a retry. */
  async function ensureAirportPackage(
    icao: string,
    entry: MapPackageCatalogEntry | undefined,
    update = false,
    entering = false,
    { current: isNeeded = () => true }: { current?: () => boolean } = {},
  ): Promise<boolean> {
    if (!isNeeded() || isLocked(state)) return false;
    const throwIfCancelled = () => {
      if (!isNeeded()) throw new Error('The package is no longer needed');
    };
    const download = { retryAirport: icao, retryUpdate: update, retryEntering: entering };
    lastDownload = download;
    const title = update ? '更新機場地圖' : '下載機場地圖';
    dialog.setHeading({ title, description: FIRST_DOWNLOAD, cancel: '暫停下載' });
    markAsBusy();
    try {
      const { isInstalled, hasCurrentFormat } = await inspectPackageAndVehicles(icao, throwIfCancelled);
      const canBeOpened = isInstalled && hasCurrentFormat && state.vehicleAssetsReady;
      if (canBeOpened && !update) return true;
      if (isInstalled && !hasCurrentFormat) {
        download.retryUpdate = true;
        dialog.setHeading({ title: '更新機場地圖', description: NEW_FORMAT, cancel: '暫停下載' });
      }
      await installPackage(icao, entry, { throwIfCancelled });
      throwIfCancelled();
      dialog.close();
      return true;
    } catch (cause) {
      if (isNeeded()) showFailure(icao, cause);
      else dialog.close(); // otherwise it would still show the cancelled download
      return false;
    } finally {
      dialog.setCancelButton({ visible: false });
      markAsIdle();
      void refreshInstalledList();
    }
  }

  function showFailure(icao: string, cause: unknown): void {
    console.warn(`The map package of ${icao} is not ready`, cause);
    dialog.setNotice(errorMessage(cause, FAILED));
    dialog.openDownloadDialog();
    dialog.setRetryButton({ visible: true });
  }

  function markAsBusy(): void {
    state.busy = true;
    dialog.setProgress(undefined);
    dialog.setRetryButton({ visible: false });
    manager.renderMapPackages();
  }

  function markAsIdle(): void {
    state.busy = false;
    dialog.setProgress(undefined);
    manager.renderMapPackages();
  }

  /** Checks the installed package. Also stores whether the vehicle models that all airports use are installed. */
  async function inspectPackageAndVehicles(icao: string, throwIfCancelled = () => {}) {
    const { status, rendererContract, vehicleAssetsReady } = await store.inspect({ airport: icao });
    throwIfCancelled();
    state.vehicleAssetsReady = vehicleAssetsReady === true;
    return {
      isInstalled: status === 'ready',
      /** Whether this version of the app can read the installed scene data. */
      hasCurrentFormat: rendererContract === rendererContractFor(icao, config),
    };
  }

  /**
   * Installs a package, or adds what it lacks, and shows the steps in the dialog. Until the installation itself starts,
   * calls `throwIfCancelled` after each step, so that the caller can stop.
   */
  async function installPackage(
    icao: string,
    knownEntry: MapPackageCatalogEntry | undefined,
    options: { throwIfCancelled: () => void; isMeteredDownloadAllowed?: boolean },
  ): Promise<void> {
    const { throwIfCancelled } = options;
    dialog.setNotice(`正在準備${airportName(config, icao)}地圖…`);
    dialog.openDownloadDialog();
    const entry = knownEntry ?? (await fetchCatalogEntry(icao, throwIfCancelled));
    const size = formatSize(mapDownloadBytes(state, entry) + vehicleDownloadBytes(state, config));
    const allowMetered = await confirmMeteredDownload({
      ...options,
      offlineMessage: '目前沒有可用網路，請連網後下載地圖。',
      question: `目前使用行動網路或計量連線，下載約 ${size}（地圖及交通工具估計值；另需下載音效與廣播素材）。要繼續嗎？`,
      declinedMessage: '已暫停下載，切換 Wi-Fi 後可再試。',
    });
    dialog.setNotice('正在檢查安裝空間…');
    await store.install({ airport: icao, packageVersion: entry.packageVersion, allowMetered });
  }

  async function fetchCatalogEntry(icao: string, throwIfCancelled: () => void): Promise<MapPackageCatalogEntry> {
    const catalog = await store.catalog();
    throwIfCancelled();
    state.catalog = catalog;
    manager.renderMapPackages();
    const entry = manager.findCatalogEntry(icao);
    if (!entry) throw new Error('目前沒有這座機場的下載資料，請稍後重試。');
    return entry;
  }

  /**
   * If the connection is metered, asks the user to allow the download. Resolves with true if the user allows it, and
   * with false if the connection is not metered. Throws if the phone is offline or the user declines.
   */
  async function confirmMeteredDownload({
    isMeteredDownloadAllowed = false,
    throwIfCancelled = () => {},
    offlineMessage,
    question,
    declinedMessage,
  }: ConnectionCheck): Promise<boolean> {
    const connection = await store.connectionInfo();
    throwIfCancelled();
    if (!connection.online) throw new Error(offlineMessage);
    if (!connection.metered) return false;
    if (isMeteredDownloadAllowed) return true;
    const isConfirmed = await ask(question);
    throwIfCancelled();
    if (!isConfirmed) throw new Error(declinedMessage);
    return true;
  }

  async function retryDownload(): Promise<void> {
    if (!lastDownload) return;
    const { retryAirport: icao, retryUpdate: isUpdate, retryEntering: opensAirport } = lastDownload;
    // Without an entry, the catalogue is loaded again: the download may have failed because there is a newer version.
    const isReady = await ensureAirportPackage(icao, undefined, isUpdate, opensAirport);
    if (isReady && opensAirport) enterAirport(icao);
  }

  async function updateAllMapPackages(): Promise<void> {
    if (isLocked(state) || state.catalogRefreshing) return;
    const queue: UpdateRun = { cancelled: false, error: '', updated: 0 };
    state.queue = queue;
    manager.renderMapPackages();
    lastDownload = undefined;
    dialog.setHeading({
      title: '全部下載／更新',
      description: '正在檢查所有支援的機場地圖與資源。',
      cancel: '停止全部下載／更新',
    });
    dialog.setRetryButton({ visible: false });
    dialog.setProgress(undefined);
    dialog.setCancelButton({ visible: true });
    dialog.setNotice('正在檢查地圖更新…');
    dialog.openDownloadDialog();
    try {
      await updateAllAirportMaps(queue);
      showResult(`已完成 ${queue.updated} 座機場及相關資源下載／更新。`);
      dialog.close();
    } catch (cause) {
      console.warn('Some map packages could not be updated', cause);
      const message = errorMessage(cause, '暫時無法下載或更新地圖。');
      showResult(message);
      dialog.setDescription(''); // removes the text about the current airport
      dialog.setNotice(message);
    } finally {
      state.queue = undefined;
      dialog.setCancelButton({ visible: false });
      dialog.setProgress(undefined);
      manager.renderMapPackages();
      await refreshInstalledList();
    }
  }

  /** Updates the maps of all airports, one after the other. If it stops early, the message of its error says why. */
  async function updateAllAirportMaps(run: UpdateRun): Promise<void> {
    const entries = await fetchAllCatalogEntries(run);
    const count = entries.length;
    const mapBytes = entries.reduce((sum, entry) => sum + mapDownloadBytes(state, entry), 0);
    const size = formatSize(mapBytes + vehicleDownloadBytes(state, config));
    const isMeteredDownloadAllowed = await confirmMeteredDownload({
      offlineMessage: '目前沒有可用網路，請連網後更新地圖。',
      question: `目前使用行動網路或計量連線，${count} 座機場地圖及交通工具估計 ${size}，另需下載音效與廣播素材。要全部下載／更新嗎？`,
      declinedMessage: '已暫停全部下載／更新，切換 Wi-Fi 後可再試。',
    });

    for (const [index, entry] of entries.entries()) {
      if (run.cancelled || run.error) break;
      dialog.setDescription(`第 ${index + 1}／${count} 座 · ${airportName(config, entry.airport)}`);
      await updateAirportMap(entry, run, isMeteredDownloadAllowed);
    }
    const { cancelled, error, updated } = run;
    if (cancelled) throw new Error(`已停止全部下載／更新，已完成 ${updated}／${count} 座；可稍後再次更新。`);
    if (error) throw new Error(`已完成 ${updated}／${count} 座。${error} 可稍後再次按「全部下載／更新」。`);
  }

  async function fetchAllCatalogEntries(run: UpdateRun): Promise<MapPackageCatalogEntry[]> {
    state.catalog = await store.catalog({ requireFresh: true });
    state.lastCatalogAt = now();
    await manager.refreshMapPackageList();
    if (run.cancelled) throw new Error(STOPPED);
    const entries = sceneAirports.flatMap((icao) => manager.findCatalogEntry(icao) ?? []);
    if (entries.length < sceneAirports.length) throw new Error('部分機場的下載資料暫時不可用，請稍後重試。');
    return entries;
  }

  /** Updates the map of one airport, and stores the result in `run`. */
  async function updateAirportMap(
    entry: MapPackageCatalogEntry,
    run: UpdateRun,
    isMeteredDownloadAllowed: boolean,
  ): Promise<void> {
    const throwIfCancelled = () => {
      if (run.cancelled) throw new Error(STOPPED);
    };
    markAsBusy();
    try {
      await inspectPackageAndVehicles(entry.airport); // updates vehicleAssetsReady, which the download's size depends on
      await installPackage(entry.airport, entry, { throwIfCancelled, isMeteredDownloadAllowed });
      run.updated += 1;
    } catch (cause) {
      console.warn(`The map package of ${entry.airport} is not ready`, cause);
      run.error = errorMessage(cause, FAILED);
    } finally {
      markAsIdle();
      await refreshInstalledList(); // the size of the next download depends on this list
    }
  }

  async function cancelMapDownload(): Promise<void> {
    const { queue } = state;
    if (queue) {
      queue.cancelled = true;
      dialog.setCancelButton({ visible: true, enabled: false });
      dialog.setNotice('正在停止更新，完成中的安裝會安全結束。');
    }
    try {
      await store.cancel();
      if (!queue) dialog.setNotice('已取消下載，可稍後重試。');
    } catch (cause) {
      console.warn('The download cannot be stopped now', cause);
      dialog.setNotice('暫時無法暫停，請等待目前地圖處理完成。');
    }
  }

  function showPackageProgress(progress: unknown): void {
    const { airport: packageId, phase, receivedBytes = 0, totalBytes = 0 } = progress as MapPackageProgress;
    const percent = totalBytes > 0 ? Math.min(100, (receivedBytes / totalBytes) * 100) : undefined;
    if (!state.queue?.cancelled) {
      const airportMapName = config.airports[packageId]?.short_name ?? '機場地圖';
      const subject = packageId === VEHICLE_PACKAGE ? '共用交通工具資源' : airportMapName;
      const percentText = percent === undefined ? '' : ` ${Math.floor(percent)}%`;
      dialog.setNotice(`${subject} · ${PHASES[phase] ?? '處理中'}${percentText}`);
    }
    dialog.setProgress(percent);
    dialog.setCancelButton({
      visible: state.queue !== undefined || CANCELLABLE_PHASES.includes(phase),
      enabled: !state.queue?.cancelled,
    });
  }

  return {
    ensureAirportPackage,
    updateAllMapPackages,
    retryDownload,
    cancelMapDownload,
    showPackageProgress,
    closeDownloadDialog() {
      if (!isLocked(state)) dialog.close();
    },
  };
}

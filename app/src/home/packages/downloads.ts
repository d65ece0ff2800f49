import { type AppConfig, rendererContractFor, sceneAirports } from '../../runtime/app-config';
import { confirmWithUser } from '../../runtime/native/native-bridge';
import { createDownloadDialog } from './download-dialog';
import type { PackageManager } from './manager';
import { formatSize, isLocked, mapDownloadBytes, type UpdateQueue, vehicleDownloadBytes } from './state';
import { type MapPackageCatalogEntry, type PackageStore, packageStore } from './store';
import { airportName } from './view';

const FIRST_DOWNLOAD = '首次進入需下載地圖、交通工具及可用音效與廣播素材；其他機場會重用共用資源。';
const NEW_CONTRACT = '此版場景需要更新地圖資料；原下載會保留到新資料安裝完成。';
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

/** Progress of an installation, as the native plugin reports it. Without `totalBytes` the percentage is unknown. */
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

export type EnsureOptions = {
  /** Returns false once the caller no longer needs the package. */
  current?: () => boolean;
  /** The update of all airports, if this download is part of it. */
  queue?: UpdateQueue;
  allowMetered?: boolean;
};

export type PackageDownloads = {
  /** Resolves with true if the package fits the scene and `current` still returns true. */
  ensureAirportPackage(
    icao: string,
    entry: MapPackageCatalogEntry | undefined,
    update?: boolean,
    entering?: boolean,
    options?: EnsureOptions,
  ): Promise<boolean>;
  updateAllMapPackages(): Promise<void>;
  retryDownload(): Promise<void>;
  cancelMapDownload(): Promise<void>;
  showPackageProgress(progress: unknown): void;
  closeDownloadDialog(): void;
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
  /** The last airport that was downloaded alone, for the retry button. */
  let retryAirport: string | undefined;
  let retryUpdate = false;
  let retryEntering = false;

  const refreshInstalledList = () =>
    manager.refreshMapPackageList().catch((cause) => console.warn('The installed maps could not be read', cause));

  function showResult(text: string): void {
    const feedback = document.getElementById('catalog-feedback');
    if (feedback) feedback.textContent = text;
  }

  async function ensureAirportPackage(
    icao: string,
    entry: MapPackageCatalogEntry | undefined,
    update = false,
    entering = false,
    { current = () => true, queue, allowMetered: isMeteredAllowed = false }: EnsureOptions = {},
  ): Promise<boolean> {
    if (!current() || state.busy || state.queue !== queue) return false;
    state.busy = true;
    manager.renderMapPackages();
    if (!queue) {
      retryAirport = icao;
      retryUpdate = update;
      retryEntering = entering;
      const title = update ? '更新機場地圖' : '下載機場地圖';
      dialog.setHeading({ title, description: FIRST_DOWNLOAD, cancel: '暫停下載' });
    }
    dialog.showProgress();
    dialog.showRetryButton(false);

    /** Awaits a call, then throws if the caller no longer needs the package. */
    async function requireCurrent<Answer>(call: Promise<Answer>): Promise<Answer> {
      const answer = await call;
      if (!current()) throw new Error('The package is no longer needed');
      return answer;
    }

    async function installIfNeeded(): Promise<void> {
      const { status, rendererContract, vehicleAssetsReady } = await requireCurrent(store.inspect({ airport: icao }));
      state.vehicleAssetsReady = vehicleAssetsReady === true;
      const isReady = status === 'ready';
      const fitsScene = rendererContract === rendererContractFor(icao, config);
      if (isReady && fitsScene && state.vehicleAssetsReady && !update) return;
      if (isReady && !fitsScene && !queue) {
        retryUpdate = true;
        dialog.setHeading({ title: '更新機場地圖', description: NEW_CONTRACT, cancel: '暫停下載' });
      }
      dialog.setNotice(`正在準備${airportName(config, icao)}地圖…`);
      dialog.openDownloadDialog();
      const catalogEntry = entry ?? (await fetchCatalogEntry());
      const { allowMetered } = await checkConnection(catalogEntry);
      if (queue?.cancelled) throw new Error(STOPPED);
      dialog.setNotice('正在檢查安裝空間…');
      const { packageVersion } = catalogEntry;
      await requireCurrent(store.install({ airport: icao, packageVersion, allowMetered }));
      if (!queue) dialog.close();
    }

    async function fetchCatalogEntry(): Promise<MapPackageCatalogEntry> {
      state.catalog = await requireCurrent(store.catalog());
      manager.renderMapPackages();
      const catalogEntry = manager.catalogEntry(icao);
      if (!catalogEntry) throw new Error('目前沒有這座機場的下載資料，請稍後重試。');
      return catalogEntry;
    }

    /**
     * Asks the user before a download by a metered connection. Throws if the phone is offline or the user declines.
     */
    async function checkConnection(catalogEntry: MapPackageCatalogEntry): Promise<{ allowMetered: boolean }> {
      const { online, metered } = await requireCurrent(store.connectionInfo());
      if (!online) throw new Error('目前沒有可用網路，請連網後下載地圖。');
      if (!metered) return { allowMetered: false };
      if (isMeteredAllowed) return { allowMetered: true };
      const size = formatSize(mapDownloadBytes(state, catalogEntry) + vehicleDownloadBytes(state, config));
      const question = `目前使用行動網路或計量連線，下載約 ${size}（地圖及交通工具估計值；另需下載音效與廣播素材）。要繼續嗎？`;
      const isConfirmed = await requireCurrent(ask(question));
      if (!isConfirmed) throw new Error('已暫停下載，切換 Wi-Fi 後可再試。');
      return { allowMetered: true };
    }

    try {
      await installIfNeeded();
      return true;
    } catch (cause) {
      if (!current()) {
        if (!queue) dialog.close(); // otherwise it would still show the cancelled download
        return false;
      }
      console.warn(`The map package of ${icao} is not ready`, cause);
      const message = errorMessage(cause, FAILED);
      if (queue) queue.error = message;
      else {
        dialog.setNotice(message);
        dialog.openDownloadDialog();
        dialog.showRetryButton(true);
      }
      return false;
    } finally {
      state.busy = false;
      if (!queue) dialog.showCancelButton(false);
      dialog.showProgress();
      manager.renderMapPackages();
      const refreshed = refreshInstalledList();
      if (queue) await refreshed; // the size of the next download depends on this list
    }
  }

  async function retryDownload(): Promise<void> {
    if (!retryAirport) return;
    const icao = retryAirport;
    const entering = retryEntering;
    const ready = await ensureAirportPackage(icao, manager.catalogEntry(icao), retryUpdate, entering);
    if (ready && entering) enterAirport(icao);
  }

  async function updateAllMapPackages(): Promise<void> {
    if (isLocked(state) || state.catalogRefreshing) return;
    const queue: UpdateQueue = { cancelled: false, error: '', updated: 0 };
    state.queue = queue;
    manager.renderMapPackages();
    retryAirport = undefined;
    dialog.setHeading({
      title: '全部下載／更新',
      description: '正在檢查所有支援的機場地圖與資源。',
      cancel: '停止全部下載／更新',
    });
    dialog.showRetryButton(false);
    dialog.showProgress();
    dialog.showCancelButton(true);
    dialog.setNotice('正在檢查地圖更新…');
    dialog.openDownloadDialog();
    try {
      await updateAirports(queue);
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
      dialog.showCancelButton(false);
      dialog.showProgress();
      manager.renderMapPackages();
      await refreshInstalledList();
    }
  }

  /** Throws an error whose message tells the user why not all airports were updated. */
  async function updateAirports(queue: UpdateQueue): Promise<void> {
    const count = sceneAirports.length;
    state.catalog = await store.catalog({ requireFresh: true });
    state.lastCatalogAt = now();
    await manager.refreshMapPackageList();
    if (queue.cancelled) throw new Error(STOPPED);
    const entries = sceneAirports.flatMap((icao) => manager.catalogEntry(icao) ?? []);
    if (entries.length < count) throw new Error('部分機場的下載資料暫時不可用，請稍後重試。');
    const { allowMetered } = await checkConnectionForAll(entries);

    for (const [index, entry] of entries.entries()) {
      if (queue.cancelled) break;
      dialog.setDescription(`第 ${index + 1}／${count} 座 · ${airportName(config, entry.airport)}`);
      if (!(await ensureAirportPackage(entry.airport, entry, true, false, { queue, allowMetered }))) break;
      queue.updated += 1;
    }
    const { cancelled, error, updated } = queue;
    if (cancelled) throw new Error(`已停止全部下載／更新，已完成 ${updated}／${count} 座；可稍後再次更新。`);
    if (error) throw new Error(`已完成 ${updated}／${count} 座。${error} 可稍後再次按「全部下載／更新」。`);
  }

  async function checkConnectionForAll(entries: readonly MapPackageCatalogEntry[]): Promise<{ allowMetered: boolean }> {
    const { online, metered } = await store.connectionInfo();
    if (!online) throw new Error('目前沒有可用網路，請連網後更新地圖。');
    if (!metered) return { allowMetered: false };
    const mapBytes = entries.reduce((sum, entry) => sum + mapDownloadBytes(state, entry), 0);
    const total = formatSize(mapBytes + vehicleDownloadBytes(state, config));
    const question = `目前使用行動網路或計量連線，${entries.length} 座機場地圖及交通工具估計 ${total}，另需下載音效與廣播素材。要全部下載／更新嗎？`;
    const isConfirmed = await ask(question);
    if (!isConfirmed) throw new Error('已暫停全部下載／更新，切換 Wi-Fi 後可再試。');
    return { allowMetered: true };
  }

  async function cancelMapDownload(): Promise<void> {
    const { queue } = state;
    if (queue) {
      queue.cancelled = true;
      dialog.showCancelButton(true, false);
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
    const { airport, phase, receivedBytes = 0, totalBytes = 0 } = progress as MapPackageProgress;
    const percent = totalBytes > 0 ? Math.min(100, (receivedBytes / totalBytes) * 100) : undefined;
    if (!state.queue?.cancelled) {
      const subject =
        airport === 'VEHICLES' ? '共用交通工具資源' : (config.airports[airport]?.short_name ?? '機場地圖');
      const percentText = percent === undefined ? '' : ` ${Math.floor(percent)}%`;
      dialog.setNotice(`${subject} · ${PHASES[phase] ?? '處理中'}${percentText}`);
    }
    dialog.showProgress(percent);
    dialog.showCancelButton(state.queue !== undefined || CANCELLABLE_PHASES.includes(phase), !state.queue?.cancelled);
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

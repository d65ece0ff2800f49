/*
 * Backs the calls by which pages read, install, remove and open offline map packages, mostly by
 * passing them on to the host's `map-packages` services. Installing and cancelling go through one
 * installer, whose progress leaves as `progress` events and whose busy state blocks removal. A
 * file is resolved in two stages: the package's status supplies the version and the list of paths,
 * and from these `files` builds a `file:` URL. The last catalog loaded is kept in `storage` for
 * times when loading fails.
 */
import type { Device } from '../device';
import type { Dialogs } from '../dialogs';
import { createEntryOverlay } from '../entry-overlay';
import type { HostClient } from '../host-client';
import { createPluginEvents, type NativePlugin, nativeError, type Options } from '../plugin';
import { captureScene } from '../scene-capture';
import type { DeviceFiles } from './device-files';
import { createPackageInstaller, packagePath } from './installer';

type MapPackagesOptions = {
  page: Window;
  host: HostClient;
  device: Device;
  dialogs: Dialogs;
  files: DeviceFiles;
  storage: Storage;
  apiBaseUrl: () => Promise<string>;
  /** Whether pages treat all available map packages as installed. */
  treatsMapsAsInstalled: boolean;
};

type PackageStatus = {
  status: string;
  packageVersion: string;
  rendererContract: string;
  resources: Record<string, string>;
  /** Paths of all files in the package. */
  files: string[];
  vehicleAssetsReady: boolean;
};
type AudioAssets = { ready: boolean; catalog: { files: { id: string; path: string }[] } };

const CATALOG_KEY = 'host:map-catalog';

const CONSENTS = {
  confirmLocationTracking: {
    title: '使用裝置定位？',
    text: 'Quillbay 會在你切換頁面或鎖定螢幕時持續取得位置，用來顯示你在地圖上的位置。你可以隨時從設定或系統通知停止。',
    accept: '允許持續定位',
  },
  confirmRailGuidanceTracking: {
    title: '自動辨識車站？',
    text: '乘車途中，Quillbay 會依裝置位置判斷你經過的車站並更新下一站。位置只留在這台裝置。',
    accept: '自動辨識',
  },
};

/** Creates the plugin for offline map packages. The files are stored and checked by the host. */
export function createMapPackages(options: MapPackagesOptions): NativePlugin {
  const { page, host, device, dialogs, files, storage, apiBaseUrl } = options;
  const events = createPluginEvents();
  const installer = createPackageInstaller({ host, device, emit: (progress) => events.emit('progress', progress) });
  /** With `auto=1`, the host responds as if every published package were installed. */
  const installedOverrideQuery = options.treatsMapsAsInstalled ? '?auto=1' : '';

  // The query starts with `?`, so it has to stay at the very end of the URL, after any further
  // path such as `/audio`.
  const readPackageStatus = ({ airport }: Options) =>
    host.call<PackageStatus>(packagePath(airport) + installedOverrideQuery);
  const readAudioAssets = ({ airport }: Options) =>
    host.call<AudioAssets>(`${packagePath(airport)}/audio${installedOverrideQuery}`);

  // Builds the URL from the version that the status reports, so callers need not know it. Version
  // `3` of `ABC` with the path `audio/a.mp3` gives a URL ending in `packages/ABC/3/audio%2Fa.mp3`.
  // The encoded slash keeps the path in one segment, which `toPageUrl` relies on when it splits
  // the URL.
  async function resolveFile(airport: unknown, path: unknown): Promise<{ uri: string }> {
    const { status, packageVersion, files: installedPaths } = await readPackageStatus({ airport });
    if (status !== 'ready') throw nativeError('地圖尚未完成安裝，請返回下載。', 'NOT_INSTALLED');
    if (!installedPaths.includes(String(path))) throw nativeError(`離線地圖缺少檔案：${path}`, 'FILE_NOT_FOUND');
    return { uri: files.packageUri(String(airport), packageVersion, String(path)) };
  }

  async function fetchCatalog(): Promise<unknown> {
    if (device.state.network === 'offline') throw nativeError('目前沒有可用網路。', 'OFFLINE');
    const catalog = await host.call('map-packages/catalog');
    storage.setItem(CATALOG_KEY, JSON.stringify(catalog));
    return catalog;
  }

  /**
   * Returns the list of available packages. If it cannot be loaded now, returns the one that was loaded last, unless
   * `requireFresh` is set.
   */
  async function readCatalog({ requireFresh = false }: Options): Promise<unknown> {
    // Being offline also ends up in the `catch`, because `fetchCatalog` throws for it, so the
    // stored list serves offline pages too. If nothing is stored, the caller gets the original
    // error.
    try {
      return await fetchCatalog();
    } catch (error) {
      const lastCatalog = storage.getItem(CATALOG_KEY);
      if (requireFresh || !lastCatalog) throw error;
      return JSON.parse(lastCatalog);
    }
  }

  let captureCount = 0;
  async function storeSceneCapture(): Promise<{ uri: string }> {
    // Counted before the capture is awaited, so that overlapping calls get different names.
    // `files.store` keeps the first content of a name, so a reused one would return an old
    // picture. A failed capture leaves a gap in the numbers.
    captureCount += 1;
    const name = `captures/scene-${captureCount}.png`;
    return { uri: files.store(name, await captureScene(page)) };
  }

  /** Opens a link in a new tab. For addresses of the API server, opens the same path on this host. */
  async function openLink({ url }: Options): Promise<void> {
    // Relative addresses do not parse without a base, so they are refused like values that are not
    // strings.
    const target = typeof url === 'string' && URL.canParse(url) ? new URL(url) : undefined;
    if (!target || !/^https?:$/.test(target.protocol)) throw nativeError('無法開啟這個連結。', 'INVALID_URL');
    const isOnApiServer = target.origin === new URL(await apiBaseUrl()).origin;
    const tab = page.open(isOnApiServer ? target.pathname + target.search : target.href, '_blank');
    // `noopener` cannot be passed to `open`, because the result would then be null even on success
    // and look like a blocked tab. The link back to this page is cut afterwards instead.
    if (!tab) throw nativeError('瀏覽器擋下了新分頁，請允許彈出視窗後重試。', 'BLOCKED');
    tab.opener = null;
  }

  return {
    name: 'MapPackages',
    events,
    methods: {
      inspect: readPackageStatus,
      list: () => host.call(`map-packages${installedOverrideQuery}`),
      catalog: readCatalog,
      connectionInfo: () => ({ online: page.navigator.onLine, metered: device.state.network === 'metered' }),
      // Only a real `true` permits a metered download; a missing value or the string `'true'` does
      // not.
      install: ({ airport, packageVersion, allowMetered }) =>
        installer.install(String(airport ?? ''), String(packageVersion ?? ''), allowMetered === true),
      cancel: installer.cancel,
      async remove({ airport }) {
        // Applies to an installation of any airport, not just the one to be removed.
        if (installer.isBusy()) throw nativeError('正在安裝地圖，請先停止下載。', 'BUSY');
        await host.call(packagePath(airport), { method: 'DELETE' });
      },
      resourceUrl: ({ airport, path }) => resolveFile(airport, path),
      // Models that are not ready are reported by `compatible: false`, whereas `resolveFile`
      // throws in that case.
      vehicleAssets: async () => {
        const { status, packageVersion, resources } = await readPackageStatus({ airport: 'VEHICLES' });
        return { compatible: status === 'ready', packageVersion, resources };
      },
      audioAssets: readAudioAssets,
      // Maps the sound's id to its path, which must then pass the checks of `resolveFile` as well:
      // being in the audio catalog is not enough.
      async audioResourceUrl({ airport, id }) {
        const { catalog } = await readAudioAssets({ airport });
        const sound = catalog.files.find((file) => file.id === id);
        if (!sound) throw nativeError(`離線地圖沒有這個音檔：${id}`, 'FILE_NOT_FOUND');
        return resolveFile(airport, sound.path);
      },
      markOpened: ({ airport }) => host.call(`${packagePath(airport)}/opened`, { method: 'POST' }),
      rollback: ({ airport }) => host.call(`${packagePath(airport)}/rollback`, { method: 'POST' }),
      entryLoading: createEntryOverlay({ document: page.document, dialogs, events }),
      captureScene: storeSceneCapture,
      async copyAirportLink({ airport }) {
        await readPackageStatus({ airport }); // throws an error if the airport is unknown
        // the phone's app links to the API server, but the simulated one's address does not work outside the app
        const link = new URL('/', page.location.origin);
        link.searchParams.set('airport', String(airport));
        await page.navigator.clipboard.writeText(link.href).catch((cause) => {
          throw nativeError('瀏覽器不允許複製。', 'CLIPBOARD', cause);
        });
      },
      openExternal: openLink,
      openTransportLink: openLink,
      // Only asks the question and returns the answer; tracking is not started here.
      confirmLocationTracking: async () => ({ confirmed: await dialogs.ask(CONSENTS.confirmLocationTracking) }),
      confirmRailGuidanceTracking: async () => ({ confirmed: await dialogs.ask(CONSENTS.confirmRailGuidanceTracking) }),
    },
  };
}

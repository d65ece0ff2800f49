import type { Device } from '../device';
import type { Dialogs } from '../dialogs';
import { createEntryOverlay } from '../entry-overlay';
import type { HostClient } from '../host-client';
import { createPluginEvents, type NativePlugin, nativeError, type Options } from '../plugin';
import { captureScene } from '../scene-capture';
import type { DeviceFiles } from './device-files';
import { createPackageInstaller } from './installer';

type MapPackagesOptions = {
  page: Window;
  host: HostClient;
  device: Device;
  dialogs: Dialogs;
  files: DeviceFiles;
  storage: Storage;
  apiBaseUrl: () => Promise<string>;
  autoInstall: boolean;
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
  const autoInstallQuery = options.autoInstall ? '?auto=1' : '';
  const servicePath = (airport: unknown) => `map-packages/${encodeURIComponent(String(airport ?? ''))}`;
  const installer = createPackageInstaller({ host, device, emit: (progress) => events.emit('progress', progress) });
  let captures = 0;

  const readPackageStatus = ({ airport }: Options) => host.call<PackageStatus>(servicePath(airport) + autoInstallQuery);

  async function resolveFile(airport: unknown, path: unknown): Promise<{ uri: string }> {
    const { status, packageVersion, files: present } = await readPackageStatus({ airport });
    if (status !== 'ready') throw nativeError('地圖尚未完成安裝，請返回下載。', 'NOT_INSTALLED');
    if (!present.includes(String(path))) throw nativeError(`離線地圖缺少檔案：${path}`, 'FILE_NOT_FOUND');
    return { uri: files.packageUri(String(airport), packageVersion, String(path)) };
  }

  /**
   * Returns the list of available packages. While the device is offline, returns the last list that was loaded, unless
   * `requireFresh` is set.
   */
  async function readCatalog({ requireFresh = false }: Options) {
    const storedCatalog = storage.getItem(CATALOG_KEY);
    try {
      if (device.state.network === 'offline') throw nativeError('目前沒有可用網路。', 'OFFLINE');
      const fresh = await host.call('map-packages/catalog');
      storage.setItem(CATALOG_KEY, JSON.stringify(fresh));
      return fresh;
    } catch (error) {
      if (requireFresh || !storedCatalog) throw error;
      return JSON.parse(storedCatalog);
    }
  }

  /** Opens a link in a new tab. For addresses of the API server, opens the same path on this host. */
  async function openLink({ url }: Options): Promise<void> {
    const target = typeof url === 'string' && URL.canParse(url) ? new URL(url) : undefined;
    if (!target || !/^https?:$/.test(target.protocol)) throw nativeError('無法開啟這個連結。', 'INVALID_URL');
    const isOwn = target.origin === new URL(await apiBaseUrl()).origin;
    const tab = page.open(isOwn ? target.pathname + target.search : target.href, '_blank');
    if (!tab) throw nativeError('瀏覽器擋下了新分頁，請允許彈出視窗後重試。', 'BLOCKED');
    tab.opener = null;
  }

  return {
    name: 'MapPackages',
    events,
    methods: {
      inspect: readPackageStatus,
      list: () => host.call(`map-packages${autoInstallQuery}`),
      catalog: readCatalog,
      connectionInfo: () => ({ online: page.navigator.onLine, metered: device.state.network === 'metered' }),
      install: ({ airport, packageVersion, allowMetered }) =>
        installer.install(String(airport ?? ''), String(packageVersion ?? ''), allowMetered === true),
      cancel: installer.cancel,
      async remove({ airport }) {
        if (installer.isBusy()) throw nativeError('正在安裝地圖，請先停止下載。', 'BUSY');
        await host.call(servicePath(airport), { method: 'DELETE' });
      },
      resourceUrl: ({ airport, path }) => resolveFile(airport, path),
      vehicleAssets: async () => {
        const { status, packageVersion, resources } = await readPackageStatus({ airport: 'VEHICLES' });
        return { compatible: status === 'ready', packageVersion, resources };
      },
      audioAssets: ({ airport }) => host.call(`${servicePath(airport)}/audio${autoInstallQuery}`),
      async audioResourceUrl({ airport, id }) {
        const { catalog: sounds } = await host.call<AudioAssets>(`${servicePath(airport)}/audio${autoInstallQuery}`);
        const sound = sounds.files.find((file) => file.id === id);
        if (!sound) throw nativeError(`離線地圖沒有這個音檔：${id}`, 'FILE_NOT_FOUND');
        return resolveFile(airport, sound.path);
      },
      markOpened: ({ airport }) => host.call(`${servicePath(airport)}/opened`, { method: 'POST' }),
      rollback: ({ airport }) => host.call(`${servicePath(airport)}/rollback`, { method: 'POST' }),
      entryLoading: createEntryOverlay({ document: page.document, dialogs, events }),
      async captureScene() {
        return { uri: files.store(`captures/scene-${++captures}.png`, await captureScene(page)) };
      },
      async copyAirportLink({ airport }) {
        await readPackageStatus({ airport }); // throws an error if the airport is unknown
        // a link to this host, because the API server's address does not work outside the app
        const link = new URL('/', page.location.origin);
        link.searchParams.set('airport', String(airport));
        await page.navigator.clipboard.writeText(link.href).catch((cause) => {
          throw nativeError('瀏覽器不允許複製。', 'CLIPBOARD', cause);
        });
      },
      openExternal: openLink,
      openTransportLink: openLink,
      confirmLocationTracking: async () => ({ confirmed: await dialogs.ask(CONSENTS.confirmLocationTracking) }),
      confirmRailGuidanceTracking: async () => ({ confirmed: await dialogs.ask(CONSENTS.confirmRailGuidanceTracking) }),
    },
  };
}

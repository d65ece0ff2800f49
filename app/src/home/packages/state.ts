import { type AppConfig, sceneAirports } from '../../runtime/app-config';
import type { MapPackageCatalog, MapPackageCatalogEntry, MapPackageListEntry, SharedVehicles } from './store';

/** Progress of the running update of all maps. */
export type UpdateRun = { cancelled: boolean; error: string; updated: number };

/** State of the offline maps, shared by the manager, its views and the downloads. */
export type PackageState = {
  catalog: MapPackageCatalog | undefined;
  /** By airport code. Entries are replaced, but never deleted. */
  packageEntries: Map<string, MapPackageListEntry>;
  vehicleAssetsState: SharedVehicles | undefined;
  vehicleAssetsReady: boolean;
  /** Bytes of the shared vehicle models if no airport on the device needs them, else 0. */
  orphanVehicleBytes: number;
  /** Whether an installation or a removal is running. */
  busy: boolean;
  queue: UpdateRun | undefined;
  catalogRefreshing: boolean;
  lastCatalogAt: number;
};

export const createPackageState = (): PackageState => ({
  catalog: undefined,
  packageEntries: new Map(),
  vehicleAssetsState: undefined,
  vehicleAssetsReady: false,
  orphanVehicleBytes: 0,
  busy: false,
  queue: undefined,
  catalogRefreshing: false,
  lastCatalogAt: 0,
});

export const formatSize = (bytes: number): string => `${(bytes / 1024 / 1024).toFixed(1)} MB`;

export const occupiedBytes = ({ storedBytes = 0, stagedBytes = 0 }: Partial<SharedVehicles> = {}): number =>
  storedBytes + stagedBytes;

export const isLocked = ({ busy, queue }: PackageState): boolean => busy || queue !== undefined;
export const isPackageListLoaded = ({ packageEntries }: PackageState): boolean =>
  sceneAirports.every((icao) => packageEntries.has(icao));
export const needsRepair = (listEntry?: MapPackageListEntry): boolean =>
  listEntry?.status === 'corrupt' || listEntry?.status === 'scene-error';

export type PackageDescription = {
  /** The package on the device. */
  state: MapPackageListEntry | undefined;
  /** The package on the server. */
  entry: MapPackageCatalogEntry | undefined;
  ready: boolean;
  /** Whether the installed package is outdated or incomplete. */
  update: boolean;
  /** Size of the data on the device, bytes. */
  occupied: number;
  text: string;
};

/** Returns the state of an airport's package, and a text that describes it. */
export function describeMapPackage(packages: PackageState, icao: string): PackageDescription {
  const listEntry = packages.packageEntries.get(icao);
  const catalogEntry = packages.catalog?.entries.find(({ airport }) => airport === icao);
  const isReady = listEntry?.status === 'ready';
  const isOtherVersion = catalogEntry?.packageVersion !== listEntry?.packageVersion;
  const lacksAudio = listEntry?.audioAssets?.ready !== true;
  const lacksVehicles = !packages.vehicleAssetsReady;
  const hasUpdate = isReady && catalogEntry !== undefined && (isOtherVersion || lacksAudio || lacksVehicles);
  const occupied = occupiedBytes(listEntry);

  function statusText(): string {
    if (!listEntry) return '正在讀取地圖狀態…';
    if (hasUpdate && isOtherVersion) return '有地圖更新';
    if (hasUpdate && lacksAudio) return '需下載音效與語音素材';
    if (hasUpdate && lacksVehicles) return '已下載'; // the page shows the state of the vehicles separately
    if (isReady) return '已下載，可離線開啟';
    if (needsRepair(listEntry)) return '地圖需要修復';
    if (listEntry.partialBytes) return '下載尚未完成';
    return catalogEntry ? `尚未下載 · ${formatSize(catalogEntry.bytes)}` : '尚未下載';
  }

  return {
    state: listEntry,
    entry: catalogEntry,
    ready: isReady,
    update: hasUpdate,
    occupied,
    text: statusText() + (occupied > 0 ? ` · 已佔用 ${formatSize(occupied)}` : ''),
  };
}

/** Bytes to download for an airport's map, without vehicles and sounds. */
export function mapDownloadBytes(packages: PackageState, { airport, packageVersion, bytes }: MapPackageCatalogEntry) {
  const listEntry = packages.packageEntries.get(airport);
  return listEntry?.status === 'ready' && listEntry.packageVersion === packageVersion ? 0 : bytes;
}

export const vehicleDownloadBytes = ({ vehicleAssetsReady }: PackageState, { vehicleAssets }: AppConfig): number =>
  vehicleAssetsReady ? 0 : (vehicleAssets?.bytes ?? 0);

// Not built yet: the state of the offline map packages and their view in the More tab. Lists nothing, refreshes nothing.
import type { AppConfig } from '../runtime/app-config';
import type { HomeNavigation } from './navigation';

/** One airport's map as the trips of the home page need to know it. */
export type MapUpdateRow = {
  airport: string;
  name: string;
  version: string;
  installed: string;
  updateAvailable: boolean;
};

export type MapPackageCatalogEntry = {
  airport: string;
  packageVersion: string;
  bytes: number;
  installedBytes: number;
};
export type MapPackageCatalog = { entries: MapPackageCatalogEntry[] };

export type PackageManagerOptions = {
  config: AppConfig;
  navigation: Pick<HomeNavigation, 'openAirportMap' | 'getAirportMap'>;
  /** The journeys' list of maps that can be updated. */
  reportMaps: (rows: MapUpdateRow[]) => void;
};

export type PackageManager = {
  /** An install, a removal or the update of all runs. */
  isBusy(): boolean;
  catalogEntry(icao: string): MapPackageCatalogEntry | undefined;
  renderMapPackages(): void;
  refreshMapPackageList(): Promise<void>;
  refreshMapCatalog(requireFresh?: boolean): Promise<void>;
  /** Epoch ms of the last catalogue that arrived; 0 before the first. */
  lastCatalogAt(): number;
};

export function createPackageManager(_options: PackageManagerOptions): PackageManager {
  return {
    isBusy: () => false,
    catalogEntry: () => undefined,
    renderMapPackages() {},
    async refreshMapPackageList() {},
    async refreshMapCatalog() {},
    lastCatalogAt: () => 0,
  };
}

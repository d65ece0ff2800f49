import { registerPlugin } from '../../runtime/native/native-bridge';
import type { MapPackageStatus, MapPackagesPlugin, PackagedAudio } from '../../runtime/packages/map-packages';

type AirportOption = { airport: string };

/** A package that the server offers. */
export type MapPackageCatalogEntry = {
  airport: string;
  packageVersion: string;
  bytes: number;
  installedBytes: number;
};
export type MapPackageCatalog = { entries: MapPackageCatalogEntry[] };

/** Sounds of a package; files with the same digest lie on the device once. */
export type AudioCatalog = { files?: readonly { id?: string; sha256?: string; bytes?: unknown }[] };

/** What lies on the device for one airport. Missing sizes are 0. */
export type MapPackageListEntry = {
  airport: string;
  /** "ready", "corrupt", "scene-error"; anything else is not installed. */
  status: string;
  packageVersion?: string;
  storedBytes?: number;
  /** Downloaded and not installed yet. */
  stagedBytes?: number;
  /** Of a download that was interrupted. */
  partialBytes?: number;
  audioAssets?: Partial<Omit<PackagedAudio, 'catalog'>> & { catalog?: AudioCatalog };
};

/** The vehicle models that all airports share. */
export type SharedVehicles = { compatible?: boolean; storedBytes?: number; stagedBytes?: number };

export type ConnectionInfo = { online: boolean; metered: boolean };

/** What the download manager asks of the native packages, beside what every page does. */
export type PackageStore = Pick<MapPackagesPlugin, 'entryLoading'> & {
  inspect(options: AirportOption): Promise<MapPackageStatus>;
  list(): Promise<{ airports: MapPackageListEntry[]; vehicleAssets?: SharedVehicles }>;
  /** With `requireFresh` the server is asked now, and no older answer counts. */
  catalog(options?: { requireFresh: boolean }): Promise<MapPackageCatalog>;
  connectionInfo(): Promise<ConnectionInfo>;
  /** Also for an airport that is current: it then brings what is missing. */
  install(options: AirportOption & { packageVersion: string; allowMetered: boolean }): Promise<unknown>;
  cancel(): Promise<unknown>;
  remove(options: AirportOption): Promise<unknown>;
};

export const packageStore = registerPlugin<PackageStore>('MapPackages');

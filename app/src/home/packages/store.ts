import { registerPlugin } from '../../runtime/native/native-bridge';
import type { MapPackageStatus, MapPackagesPlugin, PackagedAudio } from '../../runtime/packages/map-packages';

type AirportOption = { airport: string };

/** A package on the server. */
export type MapPackageCatalogEntry = {
  airport: string;
  packageVersion: string;
  bytes: number;
  installedBytes: number;
};
export type MapPackageCatalog = { entries: MapPackageCatalogEntry[] };

/** Sound files of a package. The device stores files with the same `sha256` only once. */
export type AudioCatalog = { files?: readonly { id?: string; sha256?: string; bytes?: unknown }[] };

/** The data that the device stores for one airport. Missing sizes are 0. */
export type MapPackageListEntry = {
  airport: string;
  /** "ready", "corrupt" or "scene-error". Any other value means that the package is not installed. */
  status: string;
  packageVersion?: string;
  storedBytes?: number;
  /** Size of data that are downloaded but not installed yet. */
  stagedBytes?: number;
  /** Size of an interrupted download. */
  partialBytes?: number;
  audioAssets?: Partial<Omit<PackagedAudio, 'catalog'>> & { catalog?: AudioCatalog };
};

/** Vehicle models that all airports share. */
export type SharedVehicles = { compatible?: boolean; storedBytes?: number; stagedBytes?: number };

export type ConnectionInfo = { online: boolean; metered: boolean };

/**
 * The methods of the native plugin that the home page uses. Other pages use `entryLoading` too, so its type is shared.
 */
export type PackageStore = Pick<MapPackagesPlugin, 'entryLoading'> & {
  inspect(options: AirportOption): Promise<MapPackageStatus>;
  list(): Promise<{ airports: MapPackageListEntry[]; vehicleAssets?: SharedVehicles }>;
  /** With `requireFresh`, cached catalogues are not accepted. */
  catalog(options?: { requireFresh: boolean }): Promise<MapPackageCatalog>;
  connectionInfo(): Promise<ConnectionInfo>;
  /** Installs a package. If it is installed already, adds only what is missing. */
  install(options: AirportOption & { packageVersion: string; allowMetered: boolean }): Promise<unknown>;
  cancel(): Promise<unknown>;
  remove(options: AirportOption): Promise<unknown>;
};

export const packageStore = registerPlugin<PackageStore>('MapPackages');

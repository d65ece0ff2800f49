import { type PluginEvents, registerPlugin } from '../native/native-bridge';

export type MapPackageStatus = {
  /** Pages go on only when this is "ready". */
  status: string;
  /** API path (such as /api/airport) or another served path → file of the package. */
  resources: Record<string, string>;
  rendererContract: string;
  packageVersion: string;
  vehicleAssetsReady?: boolean;
};

type AirportOption = { airport: string };
type FileAddress = { uri: string };
type Consent = { confirmed: boolean };

export type EntryLoadingRequest = {
  visible: boolean;
  backOnly?: boolean;
  dark?: boolean;
  title?: string;
  /** Hiding without one removes whatever is shown. */
  token?: string;
};
export type EntryLoadingAction = { cancelled: boolean; token: string };

export type VehicleAssets = { compatible: boolean; packageVersion: string; resources: Record<string, string> };
export type PackagedAudio = { ready: boolean; catalog: unknown };

/**
 * Installs the offline map packages, serves their files to the pages and hosts a few native dialogs.
 * Every operation is asynchronous, and a failure rejects. What only the home page's download manager
 * calls is typed there.
 */
export type MapPackagesPlugin = PluginEvents<{ entryLoadingAction: EntryLoadingAction; progress: unknown }> & {
  inspect(options: AirportOption): Promise<MapPackageStatus>;
  /** `path` is a file name out of `resources`; the airport "VEHICLES" means the vehicle package. */
  resourceUrl(options: AirportOption & { path: string }): Promise<FileAddress>;
  vehicleAssets(): Promise<VehicleAssets>;
  audioAssets(options: AirportOption): Promise<PackagedAudio>;
  audioResourceUrl(options: AirportOption & { id: string }): Promise<FileAddress>;
  /** The scene opened: this version becomes the one to go back to. */
  markOpened(options: AirportOption): Promise<unknown>;
  /** The scene failed after its module had been requested. */
  rollback(options: AirportOption): Promise<unknown>;
  entryLoading(options: EntryLoadingRequest): Promise<unknown>;
  captureScene(options: AirportOption): Promise<FileAddress>;
  copyAirportLink(options: AirportOption): Promise<unknown>;
  openExternal(options: { url: string }): Promise<unknown>;
  openTransportLink(options: { url: string }): Promise<unknown>;
  confirmLocationTracking(): Promise<Consent>;
  confirmRailGuidanceTracking(): Promise<Consent>;
};

export const MapPackages = registerPlugin<MapPackagesPlugin>('MapPackages');

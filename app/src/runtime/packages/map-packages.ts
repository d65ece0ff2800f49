import { type PluginEvents, registerPlugin } from '../native/native-bridge';

export type MapPackageStatus = {
  /** Airport pages start only if this is "ready". */
  status: string;
  /** Names of the package's files, by request path such as /api/airport. */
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
  /** With `visible: false`, hides only the overlay that has this token. Without a token, hides any. */
  token?: string;
};
export type EntryLoadingAction = { cancelled: boolean; token: string };

export type VehicleAssets = { compatible: boolean; packageVersion: string; resources: Record<string, string> };
export type PackagedAudio = { ready: boolean; catalog: unknown };

/**
 * The native plugin that installs map packages, provides their files and shows some native dialogs. Operations that
 * only the home page's downloads use are declared in home/packages/.
 */
export type MapPackagesPlugin = PluginEvents<{ entryLoadingAction: EntryLoadingAction; progress: unknown }> & {
  inspect(options: AirportOption): Promise<MapPackageStatus>;
  /** `path` is a file name from the package's `resources`. For the vehicle package, pass "VEHICLES" as the airport. */
  resourceUrl(options: AirportOption & { path: string }): Promise<FileAddress>;
  vehicleAssets(): Promise<VehicleAssets>;
  audioAssets(options: AirportOption): Promise<PackagedAudio>;
  audioResourceUrl(options: AirportOption & { id: string }): Promise<FileAddress>;
  /** Call when the scene is ready. Marks the installed version as working, so that `rollback` can return to it. */
  markOpened(options: AirportOption): Promise<unknown>;
  /** Call when the scene fails to start. Returns to the last version that worked. */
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

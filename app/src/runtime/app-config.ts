import { AIRPORT_CODES } from '../core/capabilities';

/** The airports that have a 3D page. */
export const sceneAirports: readonly string[] = AIRPORT_CODES;

export type AirportInfo = {
  icao: string;
  iata: string;
  name: string;
  short_name: string;
  city: string;
  lat: number;
  lon: number;
};

/** Stands for an airport's code in calls of the native plugin that are about the models of vehicles. */
export const VEHICLE_PACKAGE = 'VEHICLES';

/** The shared package of vehicle models that belongs to this version of the app. */
export type VehicleAssetsConfig = {
  airport: typeof VEHICLE_PACKAGE;
  packageVersion: string;
  engineRevision: string;
  rendererContract: 'airport-vehicles-v1';
  bytes: number;
  installedBytes: number;
  manifestPath: string;
  manifestSha256: string;
};

/** Content of /app-config.json. Read only. */
export type AppConfig = {
  airports: Record<string, AirportInfo>;
  /** Absolute origin of the API server, without a trailing slash. */
  apiBaseUrl: string;
  rendererContract: string;
  rendererContracts: Record<string, string>;
  centralTransitContract?: number;
  centralTransitWebVersion?: string;
  /** URL template of the tiles that the street map loads instead of its default ones, with {z}, {x} and {y}. */
  streetMapTiles?: string;
  vehicleAssets?: VehicleAssetsConfig;
  // Read by the native side only.
  mapBaseUrl?: string;
  publicKey?: string;
  trustedKeys?: Record<string, string>;
  keyId?: string;
  development?: boolean;
};

const UNREADABLE = '無法讀取 App 設定。';

/** Reads the app's configuration. Call it first: the page's runtime, which `appFetch` uses, is created from it. */
export async function loadAppConfig(fetcher: typeof fetch = fetch): Promise<AppConfig> {
  const response = await fetcher('/app-config.json');
  if (!response.ok) throw new Error(UNREADABLE, { cause: response.status });
  return parseAppConfig(await response.json().catch((cause) => Promise.reject(new Error(UNREADABLE, { cause }))));
}

function parseAppConfig(body: unknown): AppConfig {
  const config = body as AppConfig | null;
  if (typeof config?.airports !== 'object' || !config.airports || !URL.canParse(config.apiBaseUrl))
    throw new Error(UNREADABLE, { cause: 'airports or apiBaseUrl is missing' });
  return config;
}

/**
 * Returns the version of the scene data (its contract) that an airport's map package must have for this version of the
 * app.
 */
export const rendererContractFor = (icao: string, config: AppConfig): string =>
  config.rendererContracts?.[icao] ?? config.rendererContract;

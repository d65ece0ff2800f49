import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { AIRPORT_PAGES } from '../../app/src/airports/facts';
import { AIRPORT_CODES } from '../../app/src/core/capabilities';
import type { PublicKeys } from './signing-keys';

/**
 * Origin of the API server in the app's configuration. It must be an https address, because some features require one.
 * The native bridge sends requests for it to this host instead.
 */
const API_BASE_URL = 'https://quillbay.localhost';

const AIRPORTS = Object.fromEntries(
  AIRPORT_CODES.toSorted().map((icao) => {
    const { iata, name, city, lat, lon } = AIRPORT_PAGES[icao];
    return [icao, { icao, iata, name, short_name: name, city, lat, lon }];
  }),
);

// The app calls the version of a data format a "contract". It only installs packages with the versions that are listed
// here.
const DEFAULT_SCENE_FORMAT = 'airport-scene-v2';
const SCENE_FORMATS = {
  RCTP: 'airport-scene-v3',
  RCSS: DEFAULT_SCENE_FORMAT,
  RCKH: DEFAULT_SCENE_FORMAT,
  RCMQ: DEFAULT_SCENE_FORMAT,
};
const VEHICLE_FORMAT = 'airport-vehicles-v1';

type AppConfigOptions = {
  /** Folder with the map and vehicle packages that `npm run data` has created. */
  packagesFolder: string;
  keys: PublicKeys;
  /**
   * Whether pages use the packaged vehicle models. False for pages that run from their sources, which may need newer
   * models.
   */
  usesVehiclePackage: boolean;
  /** Address of the street map's tiles, if the app should not use its default map. */
  streetMapTiles?: string | undefined;
};

/** Returns the content of /app-config.json for this deployment. */
export function buildAppConfig(options: AppConfigOptions) {
  const { packagesFolder, usesVehiclePackage, streetMapTiles } = options;
  const { keyId, trustedKeys } = options.keys;
  const vehicleManifest = usesVehiclePackage ? join(packagesFolder, 'VEHICLES/manifest.json') : undefined;
  return {
    airports: AIRPORTS,
    apiBaseUrl: API_BASE_URL,
    rendererContract: DEFAULT_SCENE_FORMAT,
    rendererContracts: SCENE_FORMATS,
    centralTransitContract: 1, // the app offers guidance on public transport only with this value
    centralTransitWebVersion: '1',
    streetMapTiles,
    vehicleAssets: describeVehiclePackage(vehicleManifest),
    mapBaseUrl: `${API_BASE_URL}/__host/packages/`,
    publicKey: trustedKeys[keyId],
    trustedKeys,
    keyId,
    development: false,
  };
}

type VehicleManifest = { packageVersion: string; engineRevision: string; files: { bytes: number }[] };

/** Describes a missing vehicle package. No real package has this version. */
const NO_VEHICLES: VehicleManifest = {
  packageVersion: `v1-${'0'.repeat(16)}`,
  engineRevision: '0'.repeat(64),
  files: [],
};

/**
 * Returns what the app has to know about the vehicle package: its version, size and digest. Without a manifest,
 * describes an empty package, because the app expects all these members.
 */
function describeVehiclePackage(manifestFile: string | undefined) {
  const hasPackage = manifestFile !== undefined && existsSync(manifestFile);
  const manifestContent = hasPackage ? readFileSync(manifestFile) : Buffer.alloc(0);
  const manifest: VehicleManifest = hasPackage ? JSON.parse(manifestContent.toString('utf8')) : NO_VEHICLES;
  const fileBytes = manifest.files.reduce((sum, file) => sum + file.bytes, 0);
  return {
    airport: 'VEHICLES', // the app installs the package like that of an airport
    packageVersion: manifest.packageVersion,
    engineRevision: manifest.engineRevision,
    rendererContract: VEHICLE_FORMAT,
    bytes: fileBytes,
    installedBytes: fileBytes + manifestContent.length,
    manifestPath: `VEHICLES/${manifest.packageVersion}/manifest.json`,
    manifestSha256: createHash('sha256').update(manifestContent).digest('hex'),
  };
}

import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { AIRPORT_PAGES } from '../../app/src/airports/facts';
import { AIRPORT_CODES } from '../../app/src/core/capabilities';
import type { SigningKeys } from './signing-keys';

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

const SCENE_CONTRACT = 'airport-scene-v2';
const SCENE_CONTRACTS = { RCTP: 'airport-scene-v3', RCSS: SCENE_CONTRACT, RCKH: SCENE_CONTRACT, RCMQ: SCENE_CONTRACT };
const VEHICLE_CONTRACT = 'airport-vehicles-v1';

type AppConfigOptions = {
  packages: string;
  keys: SigningKeys;
  /**
   * Whether pages use the packaged vehicle models. False for pages that run from their sources, which may need newer
   * models.
   */
  vehicles: boolean;
  /** Address of the street map's tiles, if the app should not use its default map. */
  streetMapTiles?: string | undefined;
};

/** Returns the content of /app-config.json for this deployment. */
export function buildAppConfig({ packages, keys, vehicles, streetMapTiles }: AppConfigOptions) {
  const { keyId, trustedKeys } = keys;
  return {
    airports: AIRPORTS,
    apiBaseUrl: API_BASE_URL,
    rendererContract: SCENE_CONTRACT,
    rendererContracts: SCENE_CONTRACTS,
    centralTransitContract: 1,
    centralTransitWebVersion: '1',
    streetMapTiles,
    vehicleAssets: describeVehiclePackage(vehicles ? join(packages, 'VEHICLES/manifest.json') : undefined),
    mapBaseUrl: `${API_BASE_URL}/__host/packages/`,
    publicKey: trustedKeys[keyId],
    trustedKeys,
    keyId,
    development: false,
  };
}

type VehicleManifest = { packageVersion: string; engineRevision: string; files: { bytes: number }[] };

/**
 * Returns what the app has to know about the vehicle package: its version, size and digest. If there is no package, the
 * version is one that no package has.
 */
function describeVehiclePackage(file: string | undefined) {
  const source = file && existsSync(file) ? readFileSync(file) : undefined;
  const manifest: VehicleManifest = source
    ? JSON.parse(source.toString('utf8'))
    : { packageVersion: `v1-${'0'.repeat(16)}`, engineRevision: '0'.repeat(64), files: [] };
  const bytes = manifest.files.reduce((sum, entry) => sum + entry.bytes, 0);
  return {
    airport: 'VEHICLES',
    packageVersion: manifest.packageVersion,
    engineRevision: manifest.engineRevision,
    rendererContract: VEHICLE_CONTRACT,
    bytes,
    installedBytes: bytes + (source?.length ?? 0),
    manifestPath: `VEHICLES/${manifest.packageVersion}/manifest.json`,
    manifestSha256: createHash('sha256')
      .update(source ?? '')
      .digest('hex'),
  };
}

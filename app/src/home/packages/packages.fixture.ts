/*
 * Sets up the package manager and the downloads around a fake store, so that tests can drive both
 * without a native plugin or a server. The fake store works out its answers on each call from
 * `device`, `contracts` and `vehicles`, which `openPackages` returns, so a test changes these
 * objects to change what the next call reports. The fakes for installing and removing write to
 * `device` as well, so a refresh after them sees the result.
 */
import { vi } from 'vitest';
import { type AppConfig, sceneAirports } from '../../runtime/app-config';
import { renderDownloadDialog, renderPackageSettings } from '../page/package-markup';
import { createPackageDownloads } from './downloads';
import { createPackageManager } from './manager';
import type { MapPackageListEntry, PackageStore } from './store';

export const MB = 1024 * 1024;
/**
 * The `!` only satisfies the type checker. For an unknown id the result is null, and `textOf` then
 * throws.
 */
export const byId = (id: string) => document.getElementById(id)!;
export const textOf = (id: string) => byId(id).textContent;

/**
 * A pair of key and value, as `Object.fromEntries` expects it.
 */
const airport = (icao: string, iata: string, short_name: string) => [icao, { icao, iata, short_name }];
const CONFIG = {
  airports: Object.fromEntries([
    airport('RCTP', 'TPE', '桃園'),
    airport('RCSS', 'TSA', '松山'),
    airport('RCKH', 'KHH', '高雄'),
    airport('RCMQ', 'RMQ', '臺中'),
  ]),
  apiBaseUrl: 'https://api.example',
  rendererContract: 'scene-v2',
  rendererContracts: { RCTP: 'scene-v3' },
  vehicleAssets: { bytes: 2 * MB },
} as unknown as AppConfig;

/** List entry of an airport with a complete and current map. */
export const installed = (fields: Partial<MapPackageListEntry> = {}): Partial<MapPackageListEntry> => ({
  status: 'ready',
  packageVersion: 'v2',
  storedBytes: 10 * MB,
  audioAssets: { ready: true },
  ...fields,
});

/**
 * Creates the package manager for a device with these packages. The server offers version "v2" of 10 MB for each
 * airport.
 */
export function openPackages(device: Record<string, Partial<MapPackageListEntry>> = {}) {
  // Replaces the whole body, so nothing from an earlier call remains, and the elements exist
  // before the manager and the downloads are created.
  document.body.innerHTML = `${renderDownloadDialog()}${renderPackageSettings()}<div id="app-airport-map-detail"></div><p id="map-detail-feedback"></p>`;
  const vehicles = { compatible: true, storedBytes: 0, stagedBytes: 0 };
  // Starts out equal to the contracts in `CONFIG`. A test can change an entry to simulate a map
  // for another renderer.
  const contracts: Record<string, string> = { RCTP: 'scene-v3' };
  const store = {
    list: vi.fn(async () => ({
      airports: sceneAirports.map((icao) => ({ airport: icao, status: 'missing', ...device[icao] })),
      vehicleAssets: vehicles,
    })),
    inspect: vi.fn(async ({ airport: icao }: { airport: string }) => ({
      status: 'missing',
      packageVersion: '',
      resources: {},
      ...device[icao],
      rendererContract: contracts[icao] ?? 'scene-v2',
      vehicleAssetsReady: vehicles.compatible,
    })),
    catalog: vi.fn(async () => ({
      entries: sceneAirports.map((icao) => ({
        airport: icao,
        packageVersion: 'v2',
        bytes: 10 * MB,
        installedBytes: 12 * MB,
      })),
    })),
    connectionInfo: vi.fn(async () => ({ online: true, metered: false })),
    install: vi.fn(async ({ airport: icao }: { airport: string }): Promise<void> => {
      // Replaces the entry, so earlier fields such as `partialBytes` are gone. `vehicles` stays as
      // it is.
      device[icao] = installed();
      contracts[icao] = CONFIG.rendererContracts[icao] ?? 'scene-v2';
    }),
    cancel: vi.fn(async () => undefined),
    remove: vi.fn(async ({ airport: icao }: { airport: string }): Promise<void> => {
      // Without an entry, `list` and `inspect` fall back to the status "missing".
      delete device[icao];
    }),
    entryLoading: vi.fn(async () => undefined),
  } satisfies PackageStore;
  // Agrees to every question unless a test overrides the answer.
  const ask = vi.fn(async (_question: string) => true);
  const reportMapVersions = vi.fn();
  const enterAirport = vi.fn();
  const page = { airport: null as string | null };
  const navigation = { openAirportMap: vi.fn(), getAirportMap: () => page.airport };
  const manager = createPackageManager({
    config: CONFIG,
    navigation,
    reportMapVersions,
    // The manager and the downloads need each other. This function reads `downloads` only when it
    // is called. Passing the method itself would throw here, because the constant is not
    // initialized yet.
    install: (icao, entry, update) => downloads.ensureAirportPackage(icao, entry, update),
    store,
    ask,
  });
  const downloads = createPackageDownloads({ config: CONFIG, manager, enterAirport, store, ask });
  return {
    ask,
    contracts,
    device,
    downloads,
    enterAirport,
    manager,
    navigation,
    page,
    reportMapVersions,
    store,
    vehicles,
  };
}

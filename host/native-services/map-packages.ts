import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { AIRPORT_CODES } from '../../app/src/core/capabilities';
import type { HostRequest, HostResponse, HostRouter } from '../server/router';
import { totalBytes } from './package-manifest';
import { createPackageStore, type MapPackage, VEHICLES } from './package-store';
import { Refusal, readJsonObject, respondToRefusals, respondWithJson } from './refusal';

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.json': 'application/json; charset=utf-8',
  '.geojson': 'application/geo+json; charset=utf-8',
  '.wav': 'audio/wav',
  '.mp3': 'audio/mpeg',
  '.webp': 'image/webp',
  '.png': 'image/png',
};

type ReadPackage = (airport: string) => Promise<MapPackage | undefined>;

function statusOf(mapPackage: MapPackage | undefined): string {
  if (!mapPackage) return 'missing';
  return mapPackage.isComplete ? 'ready' : 'corrupt';
}

/** Returns what the app needs to know about the sounds in an airport's package. */
function describeAudio(airport: string, mapPackage: MapPackage | undefined) {
  const files = (mapPackage?.manifest.files ?? []).flatMap(({ audio, path, bytes, sha256 }) =>
    audio ? [{ ...audio, path, bytes, sha256 }] : [],
  );
  const version = mapPackage?.manifest.packageVersion ?? '';
  return { ready: statusOf(mapPackage) === 'ready', catalog: { airport, version, files } };
}

/** Adds the endpoints for offline map packages: list them, read their files, install and remove them. */
export function mount(router: HostRouter): void {
  const store = createPackageStore({
    publishedFolder: router.folders.packages,
    deviceFolder: join(router.folders.state, 'map-packages'),
  });
  const readAirport = ({ params }: HostRequest) => params['airport']!;
  const readVersion = ({ body }: HostRequest) => readJsonObject(body)['version'];

  /**
   * Returns the function that reads the packages on the simulated phone. With `auto=1`, all published packages are
   * treated as installed.
   */
  function packageReaderFor({ query }: HostRequest): ReadPackage {
    const treatsAllAsInstalled = query.get('auto') === '1';
    return treatsAllAsInstalled ? store.readPublished : store.readInstalled;
  }

  /** Whether the package with the vehicle models is complete and up to date. Also true if this host offers none. */
  async function isVehiclePackageReady(readPackage: ReadPackage): Promise<boolean> {
    const published = await store.readPublishedManifest(VEHICLES);
    if (!published) return true;
    const current = await readPackage(VEHICLES);
    return statusOf(current) === 'ready' && current?.manifest.packageVersion === published.packageVersion;
  }

  router.get(
    '/__host/map-packages',
    respondWithJson(async (request) => {
      const readPackage = packageReaderFor(request);
      const airports = await Promise.all(
        AIRPORT_CODES.map(async (airport) => {
          const mapPackage = await readPackage(airport);
          const { storedBytes, stagedBytes } = await store.measureUsage(airport);
          return {
            airport,
            status: statusOf(mapPackage),
            packageVersion: mapPackage?.manifest.packageVersion ?? '',
            storedBytes,
            stagedBytes,
            partialBytes: stagedBytes,
            audioAssets: describeAudio(airport, mapPackage),
          };
        }),
      );
      const vehiclesUsage = await store.measureUsage(VEHICLES);
      return { airports, vehicleAssets: { compatible: await isVehiclePackageReady(readPackage), ...vehiclesUsage } };
    }),
  );

  router.get(
    '/__host/map-packages/catalog',
    respondWithJson(async () => {
      const manifests = await Promise.all(AIRPORT_CODES.map(store.readPublishedManifest));
      const entries = manifests
        .filter((manifest) => manifest !== undefined)
        .map((manifest) => {
          const bytes = totalBytes(manifest);
          return { airport: manifest.icao, packageVersion: manifest.packageVersion, bytes, installedBytes: bytes };
        });
      if (!entries.length) throw new Refusal('目前沒有地圖清單，請稍後重試。', 503, 'NO_CATALOG');
      return { entries };
    }),
  );

  router.get(
    '/__host/map-packages/:airport',
    respondWithJson(async (request) => {
      const readPackage = packageReaderFor(request);
      const mapPackage = await readPackage(readAirport(request));
      const files = mapPackage?.manifest.files ?? [];
      return {
        status: statusOf(mapPackage),
        packageVersion: mapPackage?.manifest.packageVersion ?? '',
        rendererContract: mapPackage?.manifest.rendererContract ?? '',
        resources: Object.fromEntries(files.flatMap(({ apiPath, path }) => (apiPath ? [[apiPath, path]] : []))),
        files: files.map((file) => file.path),
        vehicleAssetsReady: await isVehiclePackageReady(readPackage),
      };
    }),
  );

  router.get(
    '/__host/map-packages/:airport/audio',
    respondWithJson(async (request) => {
      const airport = readAirport(request);
      const readPackage = packageReaderFor(request);
      return describeAudio(airport, await readPackage(airport));
    }),
  );

  router.get(
    '/__host/map-packages/:airport/plan',
    respondWithJson((request) => store.planDownload(readAirport(request), request.query.get('version') ?? undefined)),
  );

  router.post(
    '/__host/map-packages/:airport/files',
    respondWithJson((request) => {
      const { version, path } = readJsonObject(request.body);
      return store.downloadFile(readAirport(request), version, path);
    }),
  );
  router.post(
    '/__host/map-packages/:airport/verify',
    respondWithJson((request) => store.verifyAndFinishDownload(readAirport(request), readVersion(request))),
  );
  router.post(
    '/__host/map-packages/:airport/install',
    respondWithJson((request) => store.install(readAirport(request), readVersion(request))),
  );
  router.post(
    '/__host/map-packages/:airport/opened',
    respondWithJson((request) => store.markOpened(readAirport(request))),
  );
  router.post(
    '/__host/map-packages/:airport/rollback',
    respondWithJson((request) => store.rollback(readAirport(request))),
  );
  router.delete(
    '/__host/map-packages/:airport',
    respondWithJson((request) => store.remove(readAirport(request))),
  );

  router.get(
    '/__host/map-package-files/:airport/:version',
    respondToRefusals(async (request) => {
      const airport = readAirport(request);
      const packages = [await store.readInstalled(airport), await store.readPublished(airport)];
      const mapPackage = packages.find((one) => one?.manifest.packageVersion === request.params['version']);
      const file = mapPackage?.manifest.files.find(({ path }) => path === request.query.get('path'));
      if (!mapPackage || !file) return { status: 404, json: { error: 'the package has no such file' } };
      return createFileResponse(await readFile(join(mapPackage.folder, file.path)), file.path);
    }),
  );
}

/** Returns the response for a file of a package. Browsers unpack files that are compressed by gzip. */
function createFileResponse(bytes: Uint8Array, path: string): HostResponse {
  const isCompressed = path.endsWith('.gz');
  const extension = extname(isCompressed ? path.slice(0, -'.gz'.length) : path);
  const response = { status: 200, bytes, contentType: CONTENT_TYPES[extension] ?? 'application/octet-stream' };
  return isCompressed ? { ...response, headers: { 'Content-Encoding': 'gzip' } } : response;
}

import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { AIRPORT_CODES } from '../../app/src/core/capabilities';
import type { HostRequest, HostRouter } from '../server/router';
import { totalBytes } from './package-manifest';
import { createPackageStore, type Installed, VEHICLES } from './package-store';
import { handleRefusals, Refusal, readJsonObject, respondWithJson } from './refusal';

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.json': 'application/json; charset=utf-8',
  '.geojson': 'application/geo+json; charset=utf-8',
  '.wav': 'audio/wav',
  '.mp3': 'audio/mpeg',
  '.webp': 'image/webp',
  '.png': 'image/png',
};

/** Adds the endpoints for offline map packages: list them, read their files, install and remove them. */
export function mount(router: HostRouter): void {
  const store = createPackageStore({
    published: router.folders.packages,
    device: join(router.folders.state, 'map-packages'),
  });
  /** With `auto=1`, a request treats every published package as if it were installed. */
  const countsPublishedAsInstalled = ({ query }: HostRequest) => query.get('auto') === '1';
  const airportParam = ({ params }: HostRequest) => params['airport']!;

  function statusOf(installed: Installed | undefined): string {
    if (!installed) return 'missing';
    return installed.isComplete ? 'ready' : 'corrupt';
  }

  /**
   * Whether the installed vehicle models are complete and have the version that this host offers. Also true if it
   * offers none.
   */
  async function areVehiclesReady(publishedCounts: boolean): Promise<boolean> {
    const [installed, offered] = await Promise.all([
      store.installed(VEHICLES, publishedCounts),
      store.offered(VEHICLES),
    ]);
    if (!offered) return true;
    const isCurrent = installed?.manifest.packageVersion === offered.packageVersion;
    return isCurrent && statusOf(installed) === 'ready';
  }

  async function describeAudio(airport: string, publishedCounts: boolean) {
    const installed = await store.installed(airport, publishedCounts);
    const files = (installed?.manifest.files ?? []).flatMap(({ audio: sound, path, bytes, sha256 }) =>
      sound ? [{ ...sound, path, bytes, sha256 }] : [],
    );
    const version = installed?.manifest.packageVersion ?? '';
    return { ready: statusOf(installed) === 'ready', catalog: { airport, version, files } };
  }

  router.get(
    '/__host/map-packages',
    respondWithJson(async (request) => {
      const publishedCounts = countsPublishedAsInstalled(request);
      const airports = await Promise.all(
        AIRPORT_CODES.map(async (airport) => {
          const installed = await store.installed(airport, publishedCounts);
          const { storedBytes, stagedBytes } = await store.usage(airport);
          return {
            airport,
            status: statusOf(installed),
            packageVersion: installed?.manifest.packageVersion ?? '',
            storedBytes,
            stagedBytes,
            partialBytes: stagedBytes,
            audioAssets: await describeAudio(airport, publishedCounts),
          };
        }),
      );
      return {
        airports,
        vehicleAssets: { compatible: await areVehiclesReady(publishedCounts), ...(await store.usage(VEHICLES)) },
      };
    }),
  );

  router.get(
    '/__host/map-packages/catalog',
    respondWithJson(async () => {
      const manifests = await Promise.all(AIRPORT_CODES.map((airport) => store.offered(airport)));
      const entries = manifests.flatMap((manifest) => {
        if (!manifest) return [];
        const bytes = totalBytes(manifest);
        return [{ airport: manifest.icao, packageVersion: manifest.packageVersion, bytes, installedBytes: bytes }];
      });
      if (!entries.length) throw new Refusal(503, '目前沒有地圖清單，請稍後重試。', 'NO_CATALOG');
      return { entries };
    }),
  );

  router.get(
    '/__host/map-packages/:airport',
    respondWithJson(async (request) => {
      const publishedCounts = countsPublishedAsInstalled(request);
      const installed = await store.installed(airportParam(request), publishedCounts);
      const files = installed?.manifest.files ?? [];
      return {
        status: statusOf(installed),
        packageVersion: installed?.manifest.packageVersion ?? '',
        rendererContract: installed?.manifest.rendererContract ?? '',
        resources: Object.fromEntries(files.flatMap(({ apiPath, path }) => (apiPath ? [[apiPath, path]] : []))),
        files: files.map((file) => file.path),
        vehicleAssetsReady: await areVehiclesReady(publishedCounts),
      };
    }),
  );

  router.get(
    '/__host/map-packages/:airport/audio',
    respondWithJson((request) => describeAudio(airportParam(request), countsPublishedAsInstalled(request))),
  );

  router.get(
    '/__host/map-packages/:airport/plan',
    respondWithJson((request) => store.plan(airportParam(request), request.query.get('version') ?? undefined)),
  );

  router.post(
    '/__host/map-packages/:airport/files',
    respondWithJson((request) => {
      const { version, path } = readJsonObject(request.body);
      return store.fetchFile(airportParam(request), version, path);
    }),
  );

  for (const step of ['verify', 'install'] as const)
    router.post(
      `/__host/map-packages/:airport/${step}`,
      respondWithJson((request) => store[step](airportParam(request), readJsonObject(request.body)['version'])),
    );

  router.post(
    '/__host/map-packages/:airport/opened',
    respondWithJson((request) => store.markOpened(airportParam(request))),
  );
  router.post(
    '/__host/map-packages/:airport/rollback',
    respondWithJson((request) => store.rollback(airportParam(request))),
  );
  router.delete(
    '/__host/map-packages/:airport',
    respondWithJson((request) => store.remove(airportParam(request))),
  );

  router.get(
    '/__host/map-package-files/:airport/:version',
    handleRefusals(async (request) => {
      const { version } = request.params;
      const candidates = [
        await store.installed(airportParam(request)),
        await store.installed(airportParam(request), true),
      ];
      const installed = candidates.find((one) => one?.manifest.packageVersion === version);
      const file = installed?.manifest.files.find((one) => one.path === request.query.get('path'));
      if (!installed || !file) return { status: 404, json: { error: 'the package has no such file' } };
      const packed = file.path.endsWith('.gz');
      return {
        status: 200,
        bytes: await readFile(join(installed.folder, file.path)),
        contentType: CONTENT_TYPES[extname(packed ? file.path.slice(0, -3) : file.path)] ?? 'application/octet-stream',
        ...(packed ? { headers: { 'Content-Encoding': 'gzip' } } : {}),
      };
    }),
  );
}

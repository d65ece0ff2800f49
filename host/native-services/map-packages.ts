import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { AIRPORT_CODES } from '../../app/src/core/capabilities';
import type { HostRequest, HostRouter } from '../server/router';
import { totalBytes } from './package-manifest';
import { createPackageStore, type Installed, VEHICLES } from './package-store';
import { answering, Refusal, recordOf, refusing } from './refusal';

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.json': 'application/json; charset=utf-8',
  '.geojson': 'application/geo+json; charset=utf-8',
  '.wav': 'audio/wav',
  '.mp3': 'audio/mpeg',
  '.webp': 'image/webp',
  '.png': 'image/png',
};

/** Mounts the device's offline map packages: their list and files, the steps of an installation, and removal. */
export function mount(router: HostRouter): void {
  const store = createPackageStore({
    published: router.folders.packages,
    device: join(router.folders.state, 'map-packages'),
  });
  const isAuto = ({ query }: HostRequest) => query.get('auto') === '1';
  const airportOf = ({ params }: HostRequest) => params['airport']!;

  function statusOf(installed: Installed | undefined): string {
    if (!installed) return 'missing';
    return installed.isWhole ? 'ready' : 'corrupt';
  }

  /**
   * Whether the vehicle models are installed. Pages need those of their own deployment. If it has none, none are
   * missing.
   */
  async function vehiclesReady(auto: boolean): Promise<boolean> {
    const [installed, offered] = await Promise.all([store.installed(VEHICLES, auto), store.offered(VEHICLES)]);
    const isSame = installed?.manifest.packageVersion === offered?.packageVersion;
    return !offered || (isSame && statusOf(installed) === 'ready');
  }

  async function audio(airport: string, auto: boolean) {
    const installed = await store.installed(airport, auto);
    const files = (installed?.manifest.files ?? []).flatMap(({ audio: sound, path, bytes, sha256 }) =>
      sound ? [{ ...sound, path, bytes, sha256 }] : [],
    );
    const version = installed?.manifest.packageVersion ?? '';
    return { ready: statusOf(installed) === 'ready', catalog: { airport, version, files } };
  }

  router.get(
    '/__host/map-packages',
    answering(async (request) => {
      const auto = isAuto(request);
      const airports = await Promise.all(
        AIRPORT_CODES.map(async (airport) => {
          const installed = await store.installed(airport, auto);
          const { storedBytes, stagedBytes } = await store.usage(airport);
          return {
            airport,
            status: statusOf(installed),
            packageVersion: installed?.manifest.packageVersion ?? '',
            storedBytes,
            stagedBytes,
            partialBytes: stagedBytes,
            audioAssets: await audio(airport, auto),
          };
        }),
      );
      return { airports, vehicleAssets: { compatible: await vehiclesReady(auto), ...(await store.usage(VEHICLES)) } };
    }),
  );

  router.get(
    '/__host/map-packages/catalog',
    answering(async () => {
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
    answering(async (request) => {
      const auto = isAuto(request);
      const installed = await store.installed(airportOf(request), auto);
      const files = installed?.manifest.files ?? [];
      return {
        status: statusOf(installed),
        packageVersion: installed?.manifest.packageVersion ?? '',
        rendererContract: installed?.manifest.rendererContract ?? '',
        resources: Object.fromEntries(files.flatMap(({ apiPath, path }) => (apiPath ? [[apiPath, path]] : []))),
        files: files.map((file) => file.path),
        vehicleAssetsReady: await vehiclesReady(auto),
      };
    }),
  );

  router.get(
    '/__host/map-packages/:airport/audio',
    answering((request) => audio(airportOf(request), isAuto(request))),
  );

  router.get(
    '/__host/map-packages/:airport/plan',
    answering((request) => store.plan(airportOf(request), request.query.get('version') ?? undefined)),
  );

  router.post(
    '/__host/map-packages/:airport/files',
    answering((request) => {
      const { version, path } = recordOf(request.body);
      return store.fetchFile(airportOf(request), version, path);
    }),
  );

  for (const step of ['verify', 'install'] as const)
    router.post(
      `/__host/map-packages/:airport/${step}`,
      answering((request) => store[step](airportOf(request), recordOf(request.body)['version'])),
    );

  router.post(
    '/__host/map-packages/:airport/opened',
    answering((request) => store.markOpened(airportOf(request))),
  );
  router.post(
    '/__host/map-packages/:airport/rollback',
    answering((request) => store.rollback(airportOf(request))),
  );
  router.delete(
    '/__host/map-packages/:airport',
    answering((request) => store.remove(airportOf(request))),
  );

  router.get(
    '/__host/map-package-files/:airport/:version',
    refusing(async (request) => {
      const { version } = request.params;
      const candidates = [await store.installed(airportOf(request)), await store.installed(airportOf(request), true)];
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

import { readdirSync, readFileSync } from 'node:fs';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import { isIP } from 'node:net';
import { join, resolve } from 'node:path';
import { mountPlayers } from '../sound/players';
import { timeZonesByAirport } from '../world/places';
import { planAhead } from '../world/world';
import { createApiHandler } from './api';
import { buildAppConfig } from './app-config';
import { createBridgeScript } from './bridge-script';
import { createHostClock, mountClock, type SimulationSettings } from './clock';
import { BodyError, findFile, readBody, readSafePath, sendFile, sendResponse, sendText } from './http';
import { listenOnLocalhost } from './localhost';
import { mountNativeServices } from './native-services';
import { createBuiltPages, createSourcePages } from './pages';
import { createRouter, type HostResponse } from './router';
import { createUnavailablePage } from './server-pages';
import { loadSigningKeys } from './signing-keys';
import { createStreetTile, LOCAL_TILES } from './street-tiles';

const ROOT = resolve(import.meta.dirname, '../..');
// how often the host checks whether the current day's flights are planned; short, because its clock may run fast
const PLAN_INTERVAL_MS = 5000;
const STATIC_FOLDERS = [join(ROOT, 'build/static'), join(ROOT, 'public/static')];
const PACKAGES = join(ROOT, 'build/packages');

type HostOptions = {
  /**
   * "built" serves the pages that are built in build/pages/. "source" serves the sources without a build. "reload" does
   * the same, and reloads pages when a source changes.
   */
  pages: 'built' | 'source' | 'reload';
  /** First port to try. 0 takes any free one. */
  port?: number;
  /** Settings for the simulated day, such as its time and weather. */
  clock?: SimulationSettings;
  /** Returns the real time in milliseconds, from which the host's time is calculated. Tests replace it. */
  now?: (() => number) | undefined;
  /** Camera view with which airport scenes start. */
  view?: string | undefined;
  /** Whether the host's panel is shown beside the page. */
  panel?: boolean;
  /** Whether the street map comes from the internet. By default the host draws simple tiles. */
  usesInternetMap?: boolean;
  /** Folder in which the simulated phone stores its data. */
  stateFolder?: string;
  /** Folder for Vite's cache. Hosts that run at the same time need different ones. */
  cacheDir?: string;
};

export async function startHost(options: HostOptions) {
  const { port: firstPort = 0, panel = false, stateFolder = join(ROOT, 'build/host') } = options;
  const clock = createHostClock(options.clock, options.now);
  const isBuilt = options.pages === 'built';
  // Every page needs these keys, to check the signatures of map packages. So if they cannot be read or created, the
  // start must fail.
  const keys = loadSigningKeys(join(ROOT, 'build/keys'));

  const folders = { packages: PACKAGES, state: stateFolder };
  const { router, answer: handleService } = createRouter({ folders, clock });
  await mountNativeServices(router);
  mountClock(router);
  mountPlayers(router);
  router.get('/__host/packages', () => ({ status: 200, json: { packages: listPackages() } }));
  const handleApi = createApiHandler(clock);
  const buildBridgeScript = createBridgeScript({
    clock,
    page: { view: options.view, panel },
    rebuildsScripts: !isBuilt,
  });

  const server = createServer((request, response) => {
    handle(request, response).catch((error: unknown) => sendFailure(request, response, error));
  });
  const pages = isBuilt
    ? createBuiltPages()
    : await createSourcePages({ server, reload: options.pages === 'reload', cacheDir: options.cacheDir });

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = 'GET', headers } = request;
    if (!isFromOwnPage(headers.host, headers.origin))
      return sendResponse(response, createErrorResponse(403, 'only pages of this host'));
    const path = readSafePath(request.url ?? '/');
    if (!path) return sendResponse(response, createErrorResponse(400, 'no such path'));
    if (isFromOtherOrigin(headers) && !opensPage(headers, path))
      return sendResponse(response, createErrorResponse(403, 'only by a link'));

    if (path.startsWith('/__host/tiles/')) {
      const tile = await createStreetTile(path);
      response.writeHead(200, { 'Content-Type': 'image/png', 'Cache-Control': 'max-age=3600' }).end(tile);
      return;
    }
    const isApi = path.startsWith('/api/');
    const isService = path.startsWith('/__host/') && !isHostFile(path);
    if (isApi || isService) {
      const query = new URL(request.url!, 'http://host').searchParams;
      const body = await readBody(request);
      const hostRequest = { method, path, query, headers: headers as Record<string, string>, body };
      return sendResponse(response, await (isApi ? handleApi(hostRequest) : handleService(hostRequest)));
    }
    if (method !== 'GET' && method !== 'HEAD')
      return sendResponse(response, createErrorResponse(405, `${path} is only read`));
    await sendFileOrPage(request, response, path);
  }

  async function sendFileOrPage(request: IncomingMessage, response: ServerResponse, path: string): Promise<void> {
    if (path === '/__host/bridge.js') return sendText(response, '.js', await buildBridgeScript());
    if (path === '/app-config.json') {
      const streetMapTiles = options.usesInternetMap ? undefined : LOCAL_TILES;
      const json = buildAppConfig({ packagesFolder: PACKAGES, keys, usesVehiclePackage: isBuilt, streetMapTiles });
      return sendResponse(response, { status: 200, json });
    }
    if (path === '/static/data/airport-timezones.json')
      return sendResponse(response, { status: 200, json: timeZonesByAirport() });

    const file = findHostFile(path);
    if (file) return sendFile(request, response, file);
    const isPageHandled = !path.startsWith('/static/') && (await pages.handle(request, response, path));
    if (isPageHandled) return;
    const unavailablePage = createUnavailablePage(path);
    if (unavailablePage) return sendText(response, '.html', unavailablePage);
    if (path === '/favicon.ico') return sendResponse(response, { status: 204 });
    sendResponse(response, createErrorResponse(404, `${path} does not exist`));
  }

  let lastPlanError = '';
  /** Plans the flights of the simulated days before pages ask for them. A request would otherwise wait for the plan. */
  async function planFlights(daysBack?: number): Promise<void> {
    try {
      await planAhead(clock.now() / 1000, daysBack);
    } catch (error) {
      const { message } = error as Error;
      // repeated errors are logged only once
      if (message !== lastPlanError) console.error(`The simulated day has no plan: ${message}`);
      lastPlanError = message;
    }
  }
  // Build the bridge script in advance, so that the first page need not wait for it. If that fails, the request of a
  // page reports the error.
  await Promise.all([buildBridgeScript().catch(() => undefined), planFlights(1)]);
  const planTimer = setInterval(() => planFlights(), PLAN_INTERVAL_MS).unref();

  const { port, close } = await listenOnLocalhost(server, firstPort);
  return {
    url: `http://localhost:${port}/`,
    port,
    clock,
    async close(): Promise<void> {
      clearInterval(planTimer);
      close();
      server.closeAllConnections();
      await Promise.all([new Promise((done) => server.close(done)), pages.close()]);
    },
  };
}

/** Responds to a request whose handler has thrown an error. */
function sendFailure(request: IncomingMessage, response: ServerResponse, error: unknown): void {
  const isClientGone = error === request.errored; // it has disconnected during an upload
  if (isClientGone) return;
  const isBadRequest = error instanceof BodyError;
  if (!isBadRequest) console.error(`${request.method} ${request.url}:`, error);
  if (response.headersSent) response.destroy();
  else if (isBadRequest) sendResponse(response, createErrorResponse(error.status, error.message));
  else sendResponse(response, createErrorResponse(500, 'the host failed'));
}

/** Returns the file for a path that does not belong to the pages: data, models, packages, and the app's version. */
function findHostFile(path: string) {
  if (path === '/app-version.json') return findFile([join(ROOT, 'public')], path);
  if (path.startsWith('/static/')) return findFile(STATIC_FOLDERS, path.slice('/static/'.length));
  if (path.startsWith('/models/')) return findFile(STATIC_FOLDERS, path);
  if (path.startsWith('/__host/packages/')) return findFile([PACKAGES], path.slice('/__host/packages/'.length));
  return undefined;
}

/** Whether a path below /__host/ is a file, and not one of the host's services. */
const isHostFile = (path: string) => path === '/__host/bridge.js' || path.startsWith('/__host/packages/');

const createErrorResponse = (status: number, error: string): HostResponse => ({ status, json: { error } });

/**
 * Whether a request comes from a page of this host. Checks the Host header as well as the Origin: another site could
 * let its own domain point to this computer.
 */
function isFromOwnPage(host = '', origin?: string): boolean {
  const name = host.replace(/:\d+$/, '');
  const isLocalName = name === 'localhost' || name === '[::1]' || (isIP(name) === 4 && name.startsWith('127.'));
  return isLocalName && (!origin || origin === `http://${host}`);
}

/**
 * Whether a page from elsewhere has sent the request. Browsers say so in the header "Sec-Fetch-Site", even for GET
 * requests, which have no Origin header. Requests without the header come from command-line tools, and are allowed.
 */
const isFromOtherOrigin = ({ 'sec-fetch-site': site }: IncomingHttpHeaders): boolean =>
  site === 'cross-site' || site === 'same-site'; // "same-site" includes pages on other ports of this computer

/**
 * Whether the browser opens a page, and does not only load data for one. Other sites may have links to pages, but not to
 * the API or the host's services, which could sign a user in or out.
 */
const opensPage = ({ 'sec-fetch-dest': target }: IncomingHttpHeaders, path: string): boolean =>
  target === 'document' && !path.startsWith('/api/') && !path.startsWith('/__host/');

/** Returns the manifests of all packages that are built. */
function listPackages(): unknown[] {
  let names: string[] = [];
  try {
    names = readdirSync(PACKAGES);
  } catch {
    // the folder is missing, because no package has been built yet
  }
  return names.flatMap((name) => {
    const found = findFile([PACKAGES], `${name}/manifest.json`);
    return found ? [JSON.parse(readFileSync(found.file, 'utf8'))] : [];
  });
}

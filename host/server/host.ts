import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import { isIP } from 'node:net';
import { join, resolve } from 'node:path';
import { mountPlayers } from '../sound/players';
import { timeZonesByAirport } from '../world/places';
import { planDaysAround } from '../world/world';
import { createApiHandler } from './api';
import { buildAppConfig } from './app-config';
import { createBridgeScript } from './bridge-script';
import { createHostSimulation, mountSimulationSettings, type SimulationSettings } from './clock';
import { BodyError, createTextResponse, findFile, readBody, readSafePath, sendFile, sendResponse } from './http';
import { listenOnLocalhost } from './localhost';
import { mountNativeServices } from './native-services';
import { createBuiltPageServer, createSourcePageServer } from './pages';
import { createRouter, type HostRequest, type HostResponse } from './router';
import { createUnavailablePage } from './server-pages';
import { loadPublicKeys } from './signing-keys';
import { createStreetTile, LOCAL_TILES } from './street-tiles';

const ROOT = resolve(import.meta.dirname, '../..');
// How often the host checks whether the current day's flights are planned. The interval is short, because simulated
// time can pass faster than real time.
const PLAN_INTERVAL_MS = 5000;
/**
 * How many past traffic days are planned. The app can look up yesterday's flights. They belong to the last two traffic
 * days, because a traffic day begins at 3:30. At the start only one is planned, so that the host is ready sooner.
 */
const PREVIOUS_DAYS = { atStart: 1, later: 2 };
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
  simulation?: SimulationSettings;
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
  const simulation = createHostSimulation(options.simulation, options.now);
  const isBuilt = options.pages === 'built';
  // Every page needs these keys, to check the signatures of map packages. So if they cannot be read or created, the
  // start must fail.
  const keys = loadPublicKeys(join(ROOT, 'build/keys'));

  const folders = { packages: PACKAGES, state: stateFolder };
  const { router, answer: handleHostService } = createRouter({ folders, simulation });
  await mountNativeServices(router);
  mountSimulationSettings(router);
  mountPlayers(router);
  router.get('/__host/packages', () => ({ status: 200, json: { packages: listPackages() } }));
  const handleApi = createApiHandler(simulation);
  const buildBridgeScript = createBridgeScript({
    simulation,
    page: { view: options.view, panel },
    rebuildsScripts: !isBuilt,
  });

  const server = createServer((request, response) => {
    handle(request, response).catch((error: unknown) => sendFailure(request, response, error));
  });
  const pageServer = isBuilt
    ? createBuiltPageServer()
    : await createSourcePageServer({ server, reload: options.pages === 'reload', cacheDir: options.cacheDir });

  /** Refuses requests that the host must not answer, and responds to all others. */
  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { headers } = request;
    if (!isLocalSameOriginRequest(headers)) return sendError(response, 403, 'only pages of this host');
    const path = readSafePath(request.url ?? '/');
    if (!path) return sendError(response, 400, 'no such path');
    if (isSentByOtherOrigin(headers) && !isPageNavigation(headers, path))
      return sendError(response, 403, 'only by a link');
    await respond(request, response, path);
  }

  /** Chooses what responds to a path: the street map, the API, one of the host's services, or a file or page. */
  async function respond(request: IncomingMessage, response: ServerResponse, path: string): Promise<void> {
    if (path.startsWith('/__host/tiles/')) {
      const tile = await createStreetTile(path);
      response.writeHead(200, { 'Content-Type': 'image/png', 'Cache-Control': 'max-age=3600' }).end(tile);
      return;
    }
    if (path.startsWith('/api/')) return sendResponse(response, await handleApi(await readRequest(request, path)));
    const isHostService = path.startsWith('/__host/') && !isHostFile(path);
    if (isHostService) return sendResponse(response, await handleHostService(await readRequest(request, path)));

    if (request.method !== 'GET' && request.method !== 'HEAD') return sendError(response, 405, `${path} is only read`);
    await sendFileOrPage(request, response, path);
  }

  async function sendFileOrPage(request: IncomingMessage, response: ServerResponse, path: string): Promise<void> {
    const generatedFile = await createGeneratedFile(path);
    if (generatedFile) return sendResponse(response, generatedFile);
    const file = findHostFile(path);
    if (file) return sendFile(request, response, file);
    const isPageSent = !path.startsWith('/static/') && (await pageServer.respond(request, response, path));
    if (isPageSent) return;
    const unavailablePage = createUnavailablePage(path);
    if (unavailablePage) return sendResponse(response, createTextResponse('.html', unavailablePage));
    if (path === '/favicon.ico') return sendResponse(response, { status: 204 });
    sendError(response, 404, `${path} does not exist`);
  }

  /** Returns the response for a file that the host creates for each request. Returns undefined for other paths. */
  async function createGeneratedFile(path: string): Promise<HostResponse | undefined> {
    switch (path) {
      case '/__host/bridge.js':
        return createTextResponse('.js', await buildBridgeScript());
      case '/app-config.json': {
        const streetMapTiles = options.usesInternetMap ? undefined : LOCAL_TILES;
        const usesVehiclePackage = isBuilt; // the package may be too old for pages that run from their sources
        const json = buildAppConfig({ packagesFolder: PACKAGES, keys, usesVehiclePackage, streetMapTiles });
        return { status: 200, json };
      }
      case '/static/data/airport-timezones.json':
        return { status: 200, json: timeZonesByAirport() };
      default:
        return undefined;
    }
  }

  let lastPlanError = '';
  /** Plans the flights of the simulated days before pages ask for them. A request would otherwise wait for the plan. */
  async function planFlights(previousDays: number): Promise<void> {
    try {
      await planDaysAround(simulation.now() / 1000, previousDays);
    } catch (error) {
      const { message } = error as Error;
      // repeated errors are logged only once
      if (message !== lastPlanError) console.error(`The simulated day has no plan: ${message}`);
      lastPlanError = message;
    }
  }
  // Build the bridge script in advance, so that the first page need not wait for it. If that fails, the request of a
  // page reports the error.
  await Promise.all([buildBridgeScript().catch(() => undefined), planFlights(PREVIOUS_DAYS.atStart)]);
  const planTimer = setInterval(() => planFlights(PREVIOUS_DAYS.later), PLAN_INTERVAL_MS).unref();

  const { port, close } = await listenOnLocalhost(server, firstPort);
  return {
    url: `http://localhost:${port}/`,
    port,
    simulation,
    async close(): Promise<void> {
      clearInterval(planTimer);
      close();
      server.closeAllConnections();
      await Promise.all([new Promise((done) => server.close(done)), pageServer.close()]);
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
  else if (isBadRequest) sendError(response, error.status, error.message);
  else sendError(response, 500, 'the host failed');
}

/** Reads what the API and the host's services need of a request. */
async function readRequest(request: IncomingMessage, path: string): Promise<Omit<HostRequest, 'params'>> {
  const { method = 'GET', headers } = request;
  const query = new URL(request.url!, 'http://host').searchParams;
  const body = await readBody(request);
  return { method, path, query, headers: headers as Record<string, string>, body };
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

const sendError = (response: ServerResponse, status: number, error: string): void =>
  sendResponse(response, { status, json: { error } });

/**
 * Whether the Host header names this host, and the Origin header, if there is one, too. Another site could let its own
 * domain point to this computer: the Host header then contains that domain.
 */
function isLocalSameOriginRequest({ host = '', origin }: IncomingHttpHeaders): boolean {
  const name = host.replace(/:\d+$/, '');
  const isLocalName = name === 'localhost' || name === '[::1]' || (isIP(name) === 4 && name.startsWith('127.'));
  return isLocalName && (!origin || origin === `http://${host}`);
}

/**
 * Whether a page from elsewhere has sent the request. Browsers say so in the header "Sec-Fetch-Site", even for GET
 * requests, which have no Origin header. Requests without the header come from command-line tools, and are allowed.
 */
const isSentByOtherOrigin = ({ 'sec-fetch-site': site }: IncomingHttpHeaders): boolean =>
  site === 'cross-site' || site === 'same-site'; // "same-site" means pages on other ports of this computer

/**
 * Whether the browser opens a page, and does not only load data for one. Other sites may have links to pages, but not
 * to the API or the host's services, which could sign a user in or out.
 */
const isPageNavigation = ({ 'sec-fetch-dest': target }: IncomingHttpHeaders, path: string): boolean =>
  target === 'document' && !path.startsWith('/api/') && !path.startsWith('/__host/');

/** Returns the manifests of all packages that are built. */
function listPackages(): unknown[] {
  if (!existsSync(PACKAGES)) return []; // no package has been built yet
  return readdirSync(PACKAGES)
    .map((name) => findFile([PACKAGES], `${name}/manifest.json`))
    .filter((manifest) => manifest !== undefined)
    .map(({ file }) => JSON.parse(readFileSync(file, 'utf8')));
}

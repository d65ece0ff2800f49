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
  clock?: SimulationSettings;
  /** Returns the real time in milliseconds, from which the host's time is calculated. Tests replace it. */
  now?: (() => number) | undefined;
  view?: string | undefined;
  /** Whether the host's panel is shown beside the page. */
  panel?: boolean;
  /** Whether the street map comes from the internet. By default the host draws simple tiles. */
  usesInternetMap?: boolean;
  /** Folder for the data of the native services. */
  stateFolder?: string;
  cacheDir?: string;
};

export async function startHost(options: HostOptions) {
  const { port: firstPort = 0, panel = false, stateFolder = join(ROOT, 'build/host') } = options;
  const clock = createHostClock(options.clock, options.now);
  const folders = { packages: PACKAGES, state: stateFolder };
  const fromSource = options.pages !== 'built';
  // Every page needs these keys, to check the signatures of map packages. So if they cannot be read or created, the
  // start must fail.
  const keys = loadSigningKeys(join(ROOT, 'build/keys'));

  const { router, answer: handleService } = createRouter({ folders, clock });
  await mountNativeServices(router);
  mountClock(router);
  mountPlayers(router);
  router.get('/__host/packages', () => ({ status: 200, json: { packages: listPackages() } }));
  const handleApi = createApiHandler(clock);
  const bridgeScript = createBridgeScript({ clock, page: { view: options.view, panel }, rebuildsScripts: fromSource });

  const server = createServer((request, response) => {
    handle(request, response).catch((error: unknown) => {
      // the client has disconnected during an upload and cannot receive a response
      if (error === request.errored) return;
      const known = error instanceof BodyError;
      if (!known) console.error(`${request.method} ${request.url}:`, error);
      if (response.headersSent) response.destroy();
      else
        sendResponse(
          response,
          createErrorResponse(known ? error.status : 500, known ? error.message : 'the host failed'),
        );
    });
  });
  const pages = fromSource
    ? await createSourcePages({
        server,
        reload: options.pages === 'reload',
        cacheDir: options.cacheDir,
      })
    : createBuiltPages();

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = 'GET', headers } = request;
    if (!isFromOwnPage(headers.host, headers.origin))
      return sendResponse(response, createErrorResponse(403, 'only pages of this host'));
    const path = readSafePath(request.url ?? '/');
    if (!path) return sendResponse(response, createErrorResponse(400, 'no such path'));
    if (isFromOtherSite(headers) && !isOpenedByLink(headers, path))
      return sendResponse(response, createErrorResponse(403, 'only by a link'));

    if (path.startsWith('/__host/tiles/')) {
      const tile = await createStreetTile(path);
      return void response.writeHead(200, { 'Content-Type': 'image/png', 'Cache-Control': 'max-age=3600' }).end(tile);
    }
    if (path.startsWith('/api/') || (path.startsWith('/__host/') && !isHostFile(path))) {
      const query = new URL(request.url!, 'http://host').searchParams;
      const asked = { method, path, query, headers: headers as Record<string, string>, body: await readBody(request) };
      return sendResponse(response, await (path.startsWith('/api/') ? handleApi : handleService)(asked));
    }
    if (method !== 'GET' && method !== 'HEAD')
      return sendResponse(response, createErrorResponse(405, `${path} is only read`));

    if (path === '/__host/bridge.js') return sendText(response, '.js', await bridgeScript());
    if (path === '/app-config.json')
      return sendResponse(response, {
        status: 200,
        json: buildAppConfig({
          packages: PACKAGES,
          keys,
          vehicles: !fromSource,
          streetMapTiles: options.usesInternetMap ? undefined : LOCAL_TILES,
        }),
      });
    if (path === '/static/data/airport-timezones.json')
      return sendResponse(response, { status: 200, json: timeZonesByAirport() });
    const file =
      path === '/app-version.json'
        ? findFile([join(ROOT, 'public')], path)
        : path.startsWith('/static/')
          ? findFile(STATIC_FOLDERS, path.slice('/static/'.length))
          : path.startsWith('/models/')
            ? findFile(STATIC_FOLDERS, path.slice(1))
            : path.startsWith('/__host/packages/')
              ? findFile([PACKAGES], path.slice('/__host/packages/'.length))
              : undefined;
    if (file) return sendFile(request, response, file);
    if (!path.startsWith('/static/') && (await pages.handle(request, response, path))) return;
    const serverPageHtml = createUnavailablePage(path);
    if (serverPageHtml) return sendText(response, '.html', serverPageHtml);
    if (path === '/favicon.ico') return sendResponse(response, { status: 204 });
    sendResponse(response, createErrorResponse(404, `${path} does not exist`));
  }

  // Plans the flights of each simulated day before pages ask for them. A request would otherwise have to wait for the
  // plan.
  let lastFault = '';
  const planDays = (daysBack?: number) =>
    planAhead(clock.now() / 1000, daysBack).catch(({ message }: Error) => {
      // repeated errors are logged only once
      if (message !== lastFault) console.error(`The simulated day has no plan: ${message}`);
      lastFault = message;
    });
  // Build the bridge script in advance, so that the first page need not wait for it. If that fails, the request of a
  // page reports the error.
  const scriptBuild = bridgeScript().catch(() => undefined);
  await planDays(1);
  await scriptBuild;
  const planTimer = setInterval(planDays, PLAN_INTERVAL_MS, undefined).unref();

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
 * Whether a page of another site has sent the request. Browsers say so in the header "Sec-Fetch-Site", even for GET
 * requests, which have no Origin header. Requests without the header come from command-line tools, and are allowed.
 */
const isFromOtherSite = ({ 'sec-fetch-site': site }: IncomingHttpHeaders) =>
  site === 'cross-site' || site === 'same-site'; // another port of this computer also counts as the same site

/**
 * Whether the request opens a page by a link. Other sites may have such links, but not to the API or the host's
 * services, which could sign a user in or out.
 */
const isOpenedByLink = ({ 'sec-fetch-dest': target }: IncomingHttpHeaders, path: string) =>
  target === 'document' && !path.startsWith('/api/') && !path.startsWith('/__host/');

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

import { readdirSync, readFileSync } from 'node:fs';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import { isIP } from 'node:net';
import { join, resolve } from 'node:path';
import { mountPlayers } from '../sound/players';
import { timeZonesByAirport } from '../world/places';
import { planAhead } from '../world/world';
import { createApi } from './api';
import { buildAppConfig } from './app-config';
import { createBridgeScript } from './bridge-script';
import { type ClockSettings, createHostClock, mountClock } from './clock';
import { BodyError, findFile, readBody, safePath, send, sendFile, sendText } from './http';
import { listenOnLocalhost } from './localhost';
import { mountNativeServices } from './native-services';
import { createBuiltPages, createSourcePages } from './pages';
import { createRouter, type HostAnswer } from './router';
import { serverPage } from './server-pages';
import { loadSigningKeys } from './signing-keys';
import { LOCAL_TILES, streetTile } from './street-tiles';

const ROOT = resolve(import.meta.dirname, '../..');
const PLAN_EVERY_MS = 5000; // often, because the host's clock may run fast or be set to another day
const STATIC_FOLDERS = [join(ROOT, 'build/static'), join(ROOT, 'public/static')];
const PACKAGES = join(ROOT, 'build/packages');

type HostOptions = {
  /**
   * "built" serves build/pages/. "source" serves the sources without a build. "reload" also reloads pages when a source
   * changes.
   */
  pages: 'built' | 'source' | 'reload';
  /** First port to try. 0 takes any free one. */
  port?: number;
  clock?: ClockSettings;
  /** Returns the real time, on which the host's clock is based. */
  now?: (() => number) | undefined;
  view?: string | undefined;
  /** Whether the host's panel is shown beside the page, for trials. */
  panel?: boolean;
  /** Whether the street map comes from the internet. By default the host draws simple tiles. */
  outsideTiles?: boolean;
  /** Folder for the data of the native services. */
  stateFolder?: string;
  cacheDir?: string;
};

export async function startHost(options: HostOptions) {
  const { port: firstPort = 0, panel = false, stateFolder = join(ROOT, 'build/host') } = options;
  const clock = createHostClock(options.clock, options.now);
  const folders = { packages: PACKAGES, state: stateFolder };
  const fromSource = options.pages !== 'built';
  const keys = loadSigningKeys(join(ROOT, 'build/keys')); // loaded at once, because no page can load without them

  const { router, answer: answerService } = createRouter({ folders, clock });
  await mountNativeServices(router);
  mountClock(router);
  mountPlayers(router);
  router.get('/__host/packages', () => ({ status: 200, json: { packages: listPackages() } }));
  const answerApi = createApi(clock);
  const bridgeScript = createBridgeScript({ clock, page: { view: options.view, panel }, fresh: fromSource });

  const server = createServer((request, response) => {
    handle(request, response).catch((error: unknown) => {
      if (error === request.errored) return; // the client disconnected during an upload
      const known = error instanceof BodyError;
      if (!known) console.error(`${request.method} ${request.url}:`, error);
      if (response.headersSent) response.destroy();
      else send(response, refusal(known ? error.status : 500, known ? error.message : 'the host failed'));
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
    if (!isOwnPage(headers.host, headers.origin)) return send(response, refusal(403, 'only pages of this host'));
    const path = safePath(request.url ?? '/');
    if (!path) return send(response, refusal(400, 'no such path'));
    if (isFromOtherSite(headers) && !isLink(headers, path)) return send(response, refusal(403, 'only by a link'));

    if (path.startsWith('/__host/tiles/')) {
      const tile = await streetTile(path);
      return void response.writeHead(200, { 'Content-Type': 'image/png', 'Cache-Control': 'max-age=3600' }).end(tile);
    }
    if (path.startsWith('/api/') || (path.startsWith('/__host/') && !isHostFile(path))) {
      const query = new URL(request.url!, 'http://host').searchParams;
      const asked = { method, path, query, headers: headers as Record<string, string>, body: await readBody(request) };
      return send(response, await (path.startsWith('/api/') ? answerApi : answerService)(asked));
    }
    if (method !== 'GET' && method !== 'HEAD') return send(response, refusal(405, `${path} is only read`));

    if (path === '/__host/bridge.js') return sendText(response, '.js', await bridgeScript());
    if (path === '/app-config.json')
      return send(response, {
        status: 200,
        json: buildAppConfig({
          packages: PACKAGES,
          keys,
          vehicles: !fromSource,
          streetMapTiles: options.outsideTiles ? undefined : LOCAL_TILES,
        }),
      });
    if (path === '/static/data/airport-timezones.json')
      return send(response, { status: 200, json: timeZonesByAirport() });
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
    if (!path.startsWith('/static/') && (await pages.answer(request, response, path))) return;
    const elsewhere = serverPage(path);
    if (elsewhere) return sendText(response, '.html', elsewhere);
    if (path === '/favicon.ico') return send(response, { status: 204 });
    send(response, refusal(404, `${path} does not exist`));
  }

  // Plans each day before it is needed, so that no request has to wait for that.
  let lastFault = '';
  const plan = (daysBack?: number) =>
    planAhead(clock.now() / 1000, daysBack).catch(({ message }: Error) => {
      if (message !== lastFault) console.error(`The simulated day has no plan: ${message}`); // once, not every 5 s
      lastFault = message;
    });
  const firstScript = bridgeScript().catch(() => undefined); // the request of a page reports the error
  await plan(1);
  await firstScript;
  const planning = setInterval(plan, PLAN_EVERY_MS, undefined).unref();

  const { port, close } = await listenOnLocalhost(server, firstPort);
  return {
    url: `http://localhost:${port}/`,
    port,
    clock,
    async close(): Promise<void> {
      clearInterval(planning);
      close();
      server.closeAllConnections();
      await Promise.all([new Promise((done) => server.close(done)), pages.close()]);
    },
  };
}

const isHostFile = (path: string) => path === '/__host/bridge.js' || path.startsWith('/__host/packages/');

const refusal = (status: number, error: string): HostAnswer => ({ status, json: { error } });

/**
 * Whether a request comes from a page of this host. Checks the host name as well, because a foreign domain can point to
 * this computer.
 */
function isOwnPage(host = '', origin?: string): boolean {
  const name = host.replace(/:\d+$/, '');
  const local = name === 'localhost' || name === '[::1]' || (isIP(name) === 4 && name.startsWith('127.'));
  return local && (!origin || origin === `http://${host}`);
}

/**
 * Whether a page of another site sent the request. A GET request has no Origin header, but browsers add this one. Tools
 * do not, and are allowed.
 */
const isFromOtherSite = ({ 'sec-fetch-site': site }: IncomingHttpHeaders) =>
  site === 'cross-site' || site === 'same-site'; // another port of this computer counts as the same site

/**
 * Whether the request opens a page from a link, which other sites may do. They must not call services, which could sign
 * a user in or out.
 */
const isLink = ({ 'sec-fetch-dest': target }: IncomingHttpHeaders, path: string) =>
  target === 'document' && !path.startsWith('/api/') && !path.startsWith('/__host/');

function listPackages(): unknown[] {
  let names: string[] = [];
  try {
    names = readdirSync(PACKAGES);
  } catch {
    // nothing is prepared yet
  }
  return names.flatMap((name) => {
    const found = findFile([PACKAGES], `${name}/manifest.json`);
    return found ? [JSON.parse(readFileSync(found.file, 'utf8'))] : [];
  });
}

import { existsSync, readFileSync } from 'node:fs';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { join, resolve } from 'node:path';
import type { ViteDevServer } from 'vite';
import { STAND_IN_PLAYER_ENV } from '../sound/players';
import { BRIDGE_TAG } from './bridge-script';
import { createTextResponse, findFile, sendFile, sendResponse } from './http';

const ROOT = resolve(import.meta.dirname, '../..');
const BUILT = join(ROOT, 'build/pages');

type PageServer = {
  /** Responds to a request for a page or one of its files. Returns false if it has not responded. */
  respond(request: IncomingMessage, response: ServerResponse, path: string): Promise<boolean>;
  close(): Promise<void>;
};

/** Returns the HTML file of a page's address. Returns undefined if the path is not a page. */
function pageFileOf(path: string): string | undefined {
  if (path === '/' || path === '/index.html') return '/index.html';
  return /^\/airports\/[A-Z]{4}\.html$/.test(path) ? path : undefined;
}

const withBridge = (html: string) => html.replace(/<head[^>]*>/i, (head) => `${head}\n    ${BRIDGE_TAG}`);

export function createBuiltPageServer(): PageServer {
  if (!existsSync(join(BUILT, 'index.html'))) throw new Error('The pages are not built yet: run npm run pages');
  return {
    async respond(request, response, path) {
      const page = pageFileOf(path);
      const found = findFile([BUILT], page ?? path);
      if (!found) return false;
      if (page) {
        const html = readFileSync(found.file, 'utf8');
        sendResponse(response, createTextResponse('.html', withBridge(html)));
        return true;
      }
      // built modules can be cached forever, because their names change with their content
      const cacheControl = path.startsWith('/assets/') ? 'max-age=31536000, immutable' : undefined;
      await sendFile(request, response, found, cacheControl);
      return true;
    },
    async close() {},
  };
}

type SourcePagesOptions = {
  /** Server whose WebSocket connections tell pages about changed sources. */
  server: Server;
  /** Whether pages reload when a source changes. */
  reload: boolean;
  /** Folder for Vite's cache. Servers that run at the same time need different ones. */
  cacheDir?: string | undefined;
};

/** Serves pages directly from their sources by Vite, without a build. */
export async function createSourcePageServer({ server, reload, cacheDir }: SourcePagesOptions): Promise<PageServer> {
  const [{ createServer }, { default: config }] = await Promise.all([import('vite'), import('../../vite.config')]);
  const { dependencies } = JSON.parse(readFileSync(join(ROOT, 'package.json'), 'utf8'));
  const vite: ViteDevServer = await createServer({
    ...config,
    configFile: false,
    ...(cacheDir ? { cacheDir } : {}),
    define: Object.fromEntries(
      Object.entries(STAND_IN_PLAYER_ENV).map(([name, value]) => [
        `import.meta.env.${name}`,
        JSON.stringify(process.env[name] ?? value),
      ]),
    ),
    appType: 'custom',
    logLevel: 'warn',
    clearScreen: false,
    server: {
      ...config.server,
      middlewareMode: true,
      hmr: { server },
      ...(reload ? {} : { watch: null }),
    },
    // All dependencies are listed here. Otherwise Vite would find some of them only while a page loads, and then load
    // the page again.
    optimizeDeps: { noDiscovery: true, include: Object.keys(dependencies) },
  });
  return {
    async respond(request, response, path) {
      const page = pageFileOf(path);
      if (page) {
        const file = join(vite.config.root, page);
        if (!existsSync(file)) return false;
        const html = await vite.transformIndexHtml(page, readFileSync(file, 'utf8'));
        sendResponse(response, createTextResponse('.html', withBridge(html)));
        return true;
      }
      return new Promise((done, failed) => {
        response.once('close', () => done(true));
        vite.middlewares(request, response, (error?: unknown) => (error ? failed(error) : done(false)));
      });
    },
    close: () => vite.close(),
  };
}

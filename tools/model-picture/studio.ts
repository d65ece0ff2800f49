import { rmSync } from 'node:fs';
import { resolve } from 'node:path';
import type { Page } from 'playwright-core';
import { createServer } from 'vite';
import { launchChromium } from '../chromium';

type StudioOptions = {
  /** Source text of the module that the page runs. It can import the project's modules by their paths from the root. */
  script: string;
  size: { width: number; height: number };
  query?: URLSearchParams;
};

let studioCount = 0;

/** Opens an empty page in headless Chromium that runs modules straight from their sources. */
export async function openStudio({ script, size, query = new URLSearchParams() }: StudioOptions) {
  const root = resolve(import.meta.dirname, '../..');
  // each studio has a folder of its own, because several may be open at the same time
  const cacheDir = resolve(root, `build/vite-model-${process.pid}-${++studioCount}`);
  const server = await createServer({
    root,
    configFile: false,
    cacheDir,
    logLevel: 'warn',
    appType: 'custom',
    server: { port: 0, host: '127.0.0.1', fs: { strict: false }, watch: null, hmr: false },
    optimizeDeps: { include: ['three', 'three/addons/utils/BufferGeometryUtils.js'] },
    plugins: [
      {
        name: 'studio-page',
        configureServer(vite) {
          vite.middlewares.use((request, response, next) => {
            const path = request.url?.split('?')[0];
            if (path === '/favicon.ico') return response.writeHead(204).end();
            if (path !== '/') return next();
            response.setHeader('Content-Type', 'text/html');
            response.end(`<!doctype html><meta charset="utf-8"><style>body{margin:0}</style>
              <script type="module">${script}</script>`);
          });
        },
      },
    ],
  });
  await server.listen();
  const browser = await launchChromium();
  async function close(): Promise<void> {
    await browser.close();
    await server.close();
    rmSync(cacheDir, { recursive: true, force: true });
  }
  try {
    const page: Page = await browser.newPage({ viewport: size });
    page.on('console', (message) => console.log(`[page] ${message.text()}`));
    page.on('pageerror', (error) => console.error(error));
    const address = server.httpServer!.address() as { port: number };
    await page.goto(`http://127.0.0.1:${address.port}/?${query}`);
    return { page, close };
  } catch (error) {
    await close();
    throw error;
  }
}

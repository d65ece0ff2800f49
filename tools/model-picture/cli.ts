import { mkdirSync, rmSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { createServer } from 'vite';
import { launchChromium } from '../chromium';

// npm run model -- tools/stages/aircraft.ts [--out build/pictures/aircraft] [--size 1400x900] [--night] [--set key=value]
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    out: { type: 'string', default: 'build/pictures/model' },
    size: { type: 'string', default: '1400x900' },
    night: { type: 'boolean', default: false },
    set: { type: 'string', multiple: true, default: [] },
  },
});
const [stage] = positionals;
if (!stage) throw new Error('Name the stage module, for example tools/stages/aircraft.ts');
const [width, height] = values.size.split('x').map(Number);
const root = resolve(import.meta.dirname, '../..');
const cacheDir = resolve(root, `build/vite-model-${process.pid}`); // several pictures may be made at the same time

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
      name: 'stage-page',
      configureServer(vite) {
        vite.middlewares.use((request, response, next) => {
          const [path, query = ''] = (request.url ?? '').split('?');
          if (path?.startsWith('/static/')) {
            // what the pages ask for below /static/ lies in public/, or in build/ where it is generated
            request.url = `/public${path}`;
            return next();
          }
          if (path !== '/') return next();
          response.setHeader('Content-Type', 'text/html');
          response.end(`<!doctype html><meta charset="utf-8"><style>body{margin:0}</style>
            <script type="module">import { show } from '/tools/model-picture/page.ts';
            import * as stage from '/@fs${resolve(stage)}';
            show(stage, new URLSearchParams(${JSON.stringify(query)}));</script>`);
        });
      },
    },
  ],
});
await server.listen();
const browser = await launchChromium();
try {
  const page = await browser.newPage({ viewport: { width: width!, height: height! } });
  page.on('console', (message) => console.log(`[page] ${message.text()}`));
  page.on('pageerror', (error) => console.error(error));
  const address = server.httpServer!.address() as { port: number };
  const query = new URLSearchParams(values.set.map((pair) => pair.split('=', 2) as [string, string]));
  if (values.night) query.set('night', '1');
  await page.goto(`http://127.0.0.1:${address.port}/?${query}`);
  await page.waitForFunction(() => 'pictures' in window || 'failure' in window, undefined, { timeout: 240_000 });
  const failure = await page.evaluate(() => (window as unknown as { failure?: string }).failure);
  if (failure) throw new Error(failure);
  const names = await page.evaluate(() => (window as unknown as { pictures: string[] }).pictures);
  mkdirSync(dirname(resolve(values.out)), { recursive: true });
  for (const name of names) {
    await page.evaluate((view) => (window as unknown as { draw(view: string): void }).draw(view), name);
    const path = `${values.out}-${name}.png`;
    await page.screenshot({ path });
    console.log(path);
  }
} finally {
  await browser.close();
  await server.close();
  rmSync(cacheDir, { recursive: true, force: true });
}

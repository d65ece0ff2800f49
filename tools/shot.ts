import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { WEATHERS, type Weather } from '../host/server/clock';
import { startHost } from '../host/server/host';
import { launchChromium } from './chromium';
import { openPage, pagePath } from './open-page';

const HELP = `npm run -s shot -- <page> [options]    saves a picture of a page, straight from its sources

<page>  home, RCTP, RCSS, RCKH, RCMQ, or a path such as "/#more/sources"

--out FILE       the picture (default build/pictures/<page>.png)
--size 412x915   the window, in CSS pixels
--hour 21        Taipei time of the page and of its data (21.5 is half past nine)
--weather rain   ${WEATHERS.join(', ')}
--view NAME      the camera view that the airport scene starts with
--theme dark     dark or light; by default the page decides
--click CSS      clicked when the page is ready; repeatable, in order
--wait WHAT      a CSS selector or milliseconds to wait for before the picture; after the clicks
--eval JS        prints the value of an expression, after the picture
--timeout 120    seconds to wait for the page; the picture is taken anyway
--built          the pages of "npm run pages" in place of the sources`;

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    out: { type: 'string' },
    size: { type: 'string', default: '412x915' },
    hour: { type: 'string' },
    weather: { type: 'string' },
    view: { type: 'string' },
    theme: { type: 'string' },
    click: { type: 'string', multiple: true, default: [] },
    wait: { type: 'string', multiple: true, default: [] },
    eval: { type: 'string', multiple: true, default: [] },
    timeout: { type: 'string', default: '120' },
    built: { type: 'boolean', default: false },
    help: { type: 'boolean', short: 'h', default: false },
  },
});
const [name] = positionals;
if (values.help || !name) {
  console.log(HELP);
  process.exit(values.help ? 0 : 1);
}
const size = /^(\d+)x(\d+)$/.exec(values.size);
if (!size) throw new Error(`A size is written 412x915, not ${values.size}`);
if (values.theme && values.theme !== 'dark' && values.theme !== 'light') throw new Error('A theme is dark or light');

const out = resolve(values.out ?? `build/pictures/${name.replace(/\W+/g, '-').replace(/^-|-$/g, '') || 'home'}.png`);
const scratch = mkdtempSync(join(tmpdir(), 'quillbay-shot-')); // several pictures may be made at the same time
const host = await startHost({
  pages: values.built ? 'built' : 'source',
  cacheDir: join(scratch, 'vite'),
  stateFolder: join(scratch, 'state'),
  clock: { hour: values.hour === undefined ? undefined : Number(values.hour), weather: values.weather as Weather },
  view: values.view,
});
const browser = await launchChromium();
try {
  const { page, faults, ready } = await openPage({
    browser,
    url: new URL(pagePath(name), host.url).href,
    size: { width: Number(size[1]), height: Number(size[2]) },
    theme: values.theme as 'dark' | 'light' | undefined,
    timeoutMs: Number(values.timeout) * 1000,
  });
  if (ready) console.log(`! ${ready}: the picture shows what is there`);
  for (const selector of values.click) await page.click(selector, { timeout: 15_000 });
  for (const what of values.wait) {
    if (/^\d+$/.test(what)) await page.waitForTimeout(Number(what));
    else await page.waitForSelector(what, { timeout: 60_000 });
  }
  mkdirSync(dirname(out), { recursive: true });
  await page.screenshot({ path: out, timeout: 120_000 });
  for (const expression of values.eval) {
    const value = await page.evaluate(expression).catch((error: Error) => error.message.split('\n', 1)[0]);
    console.log(JSON.stringify(value, undefined, 2));
  }
  for (const fault of faults) console.log(`! ${fault}`);
  console.log(out);
} finally {
  await browser.close();
  await host.close();
  rmSync(scratch, { recursive: true, force: true });
}

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Browser, Page } from 'playwright-core';
import { startHost } from '../../host/server/host';
import { openPage, pagePath } from '../../tools/open-page';
import { createSharedTime, type SharedTime } from '../../tools/watch/shared-time';
import { withTimeout } from '../../tools/with-timeout';
import { type BrowserCheck, CHECKED_DATE, type CheckTools, LIMIT_MS, type SharedPageChecks } from './check';

const PICTURES = resolve(import.meta.dirname, '../../build/pictures/checks');
const SMALL_WINDOW = { width: 360, height: 640 }; // small, because pages are drawn in software
// Limit for a whole check. A page that is blocked by a script of its own lets no wait time out.
const CHECK_MS = 3 * LIMIT_MS;
const LAST_PICTURE_MS = 60_000;

export type CheckOptions = {
  pages: 'built' | 'source';
  /** Also takes the screenshots that only people look at. */
  pictures?: boolean | undefined;
};
type Outcome = { name: string; failure?: string; seconds: number };

/**
 * Runs the checks of one file. They have a host of their own, so that they do not find what other checks have stored on
 * the device.
 */
export async function runCheckFile(file: string, browser: Browser, options: CheckOptions): Promise<Outcome[]> {
  const module: BrowserCheck | SharedPageChecks = await import(pathToFileURL(join(import.meta.dirname, file)).href);
  const device = await openDevice(browser, options);
  const { tools } = device;
  let page: Promise<Page> | undefined;
  const checks =
    'checks' in module
      ? Object.entries(module.checks).map(([name, check]) => ({
          name,
          run: async () => check(await (page ??= module.openPage(tools)), tools),
        }))
      : [module];
  const outcomes: Outcome[] = [];
  try {
    for (const { name, run } of checks) {
      const started = performance.now();
      const isLost = outcomes.some(({ failure }) => failure);
      const failure = isLost ? 'not run after this failure' : await device.watch(() => run(tools));
      if (failure && !isLost) await device.takeLastPictures(`failed-${file.replace('.check.ts', '')}`);
      outcomes.push({ name, ...(failure && { failure }), seconds: (performance.now() - started) / 1000 });
    }
  } finally {
    await device.close();
  }
  return outcomes;
}

async function openDevice(browser: Browser, { pages, pictures }: CheckOptions) {
  const scratch = mkdtempSync(join(tmpdir(), 'quillbay-check-'));
  let time: SharedTime | undefined;
  const host = await startHost({
    pages,
    now: () => time?.now() ?? Date.now(),
    stateFolder: join(scratch, 'state'),
    cacheDir: join(scratch, 'vite'),
  });
  /**
   * Rejected promises that no check has awaited. They also fail the checks that run at the same time, which then pass
   * when they are repeated alone.
   */
  const strays: string[] = [];
  const noteStray = (cause: unknown) => void strays.push(`nobody waited for this: ${cause}`);
  process.on('unhandledRejection', noteStray);
  const opened: { page: Page; faults(): string[]; close(): Promise<void> }[] = [];

  const tools: CheckTools = {
    pages,
    async open(name, options = {}) {
      const { clock = { hour: 10 }, size = SMALL_WINDOW, until = 'ready', before, paced, expected } = options;
      const { preview, isInSoftware } = options;
      if (paced) time ??= createSharedTime();
      host.clock.set({ date: CHECKED_DATE, ...clock });
      const opening = openPage({
        browser,
        url: new URL(pagePath(name), host.url).href,
        size,
        until,
        preview,
        isInSoftware,
        timeoutMs: LIMIT_MS,
        async prepare(page) {
          page.setDefaultTimeout(LIMIT_MS);
          for (const script of [before ?? []].flat()) await page.addInitScript(script);
          if (paced) await time?.addPage(page);
        },
      });
      const { page, ready, close, faults } = await tools.during(opening);
      opened.push({ page, close, faults: () => faults.filter((fault) => !expected?.test(fault)) });
      if (ready) throw new Error(ready);
      return page;
    },
    during: (work) => time?.advanceUntilDone(work) ?? work,
    async picture(page, name) {
      if (pictures) await tools.draw(page, name);
    },
    draw: (page, name) => tools.during(takePicture(page, name)),
  };

  return {
    tools,
    /** Runs a check. Returns why it failed and all errors of its pages, or an empty text. */
    async watch(run: () => Promise<void>): Promise<string> {
      const failures: string[] = [];
      await withTimeout(CHECK_MS, run()).catch(({ message }: Error) => failures.push(message));
      return [...failures, ...opened.flatMap(({ faults }) => faults()), ...strays].join('\n');
    },
    async takeLastPictures(name: string): Promise<void> {
      const shots = opened.map(({ page }, index) => tools.draw(page, `${name}-${index + 1}`));
      await withTimeout(LAST_PICTURE_MS, Promise.all(shots)).catch((cause) =>
        console.warn('No picture of the failure', cause),
      );
    },
    async close(): Promise<void> {
      for (const { close } of opened) await close();
      process.off('unhandledRejection', noteStray);
      await host.close();
      rmSync(scratch, { recursive: true, force: true });
    },
  };
}

async function takePicture(page: Page, name: string): Promise<void> {
  mkdirSync(PICTURES, { recursive: true });
  // shows the end of all animations
  await page.screenshot({ path: join(PICTURES, `${name}.png`), animations: 'disabled' });
}

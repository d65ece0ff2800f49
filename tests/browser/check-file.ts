import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Browser, Page } from 'playwright-core';
import { startHost } from '../../host/server/host';
import { openPage, pagePath } from '../../tools/open-page';
import { createSharedTime, type SharedTime } from '../../tools/watch/shared-time';
import { withTimeout } from '../../tools/with-timeout';
import { type BrowserCheck, CHECKED_DATE, type CheckTools, MAX_WAIT_MS, type SharedPageChecks } from './check';

const SCREENSHOTS_FOLDER = resolve(import.meta.dirname, '../../build/pictures/checks');
const SMALL_WINDOW = { width: 360, height: 640 }; // small, because pages are drawn in software
// Time limit of a whole check. If a script blocks the page, Playwright's own timeouts do not work.
const CHECK_TIMEOUT_MS = 3 * MAX_WAIT_MS;
const SCREENSHOT_TIMEOUT_MS = 60_000;

export type CheckOptions = {
  pages: 'built' | 'source';
  /** Also takes the screenshots that only people look at. */
  allScreenshots?: boolean | undefined;
};
type Outcome = { name: string; failure?: string; seconds: number };

/**
 * Runs the checks of one file, with a server and browser storage of their own, so that they do not find what other
 * checks have saved.
 */
export async function runCheckFile(file: string, browser: Browser, options: CheckOptions): Promise<Outcome[]> {
  const module: BrowserCheck | SharedPageChecks = await import(pathToFileURL(join(import.meta.dirname, file)).href);
  const environment = await startCheckEnvironment(browser, options);
  const checks = 'checks' in module ? listSharedPageChecks(module) : [module];
  const outcomes: Outcome[] = [];
  try {
    for (const { name, run } of checks) {
      const hasFailedBefore = outcomes.some(({ failure }) => failure);
      if (hasFailedBefore) {
        outcomes.push({ name, failure: 'not run, because an earlier check failed on this page', seconds: 0 });
        continue;
      }
      const startedAt = performance.now();
      const failure = await environment.runCheck(() => run(environment.tools));
      if (failure) await environment.saveFailureScreenshots(`failed-${file.replace('.check.ts', '')}`);
      outcomes.push({ name, ...(failure && { failure }), seconds: (performance.now() - startedAt) / 1000 });
    }
  } finally {
    await environment.close();
  }
  return outcomes;
}

function listSharedPageChecks(module: SharedPageChecks): BrowserCheck[] {
  let page: Promise<Page> | undefined;
  return Object.entries(module.checks).map(([name, check]) => ({
    name,
    async run(tools) {
      page ??= module.openPage(tools); // the first check opens it
      await check(await page, tools);
    },
  }));
}

async function startCheckEnvironment(browser: Browser, { pages, allScreenshots }: CheckOptions) {
  const temporaryFolder = mkdtempSync(join(tmpdir(), 'quillbay-check-'));
  let sharedTime: SharedTime | undefined;
  const host = await startHost({
    pages,
    now: () => sharedTime?.now() ?? Date.now(),
    stateFolder: join(temporaryFolder, 'state'),
    cacheDir: join(temporaryFolder, 'vite'),
  });
  /**
   * Rejected promises that no check has awaited. It is unknown which check caused one, so all checks that run at that
   * moment fail. The innocent ones pass when they are repeated alone.
   */
  const unhandledRejections: string[] = [];
  const recordRejection = (cause: unknown) => void unhandledRejections.push(`unhandled rejection: ${cause}`);
  process.on('unhandledRejection', recordRejection);
  const openedPages: { page: Page; faults(): string[]; close(): Promise<void> }[] = [];

  const tools: CheckTools = {
    pages,
    async open(name, options = {}) {
      const {
        simulation = { hour: 10 },
        size = SMALL_WINDOW,
        until = 'ready',
        beforeLoad,
        usesSharedTime,
        expectedErrors,
      } = options;
      const { preview, revealsMissingGraphicsCard } = options;
      if (usesSharedTime) sharedTime ??= createSharedTime();
      host.simulation.set({ date: CHECKED_DATE, ...simulation });
      const opening = openPage({
        browser,
        url: new URL(pagePath(name), host.url).href,
        size,
        until,
        preview,
        revealsMissingGraphicsCard,
        timeoutMs: MAX_WAIT_MS,
        async prepare(page) {
          page.setDefaultTimeout(MAX_WAIT_MS);
          for (const script of [beforeLoad ?? []].flat()) await page.addInitScript(script);
          if (usesSharedTime) await sharedTime?.addPage(page);
        },
      });
      const { page, notReadyReason, close, faults } = await tools.advanceUntilDone(opening);
      openedPages.push({ page, close, faults: () => faults.filter((fault) => !expectedErrors?.test(fault)) });
      if (notReadyReason) throw new Error(notReadyReason);
      return page;
    },
    advanceUntilDone: (work) => sharedTime?.advanceUntilDone(work) ?? work,
    async optionalScreenshot(page, name) {
      if (allScreenshots) await tools.screenshot(page, name);
    },
    screenshot: (page, name) => tools.advanceUntilDone(saveScreenshot(page, name)),
  };

  return {
    tools,
    /** Runs a check. Returns why it failed, with all errors of its pages, or an empty text if it has passed. */
    async runCheck(run: () => Promise<void>): Promise<string> {
      const failures: string[] = [];
      await withTimeout(CHECK_TIMEOUT_MS, run()).catch(({ message }: Error) => failures.push(message));
      return [...failures, ...openedPages.flatMap(({ faults }) => faults()), ...unhandledRejections].join('\n');
    },
    async saveFailureScreenshots(name: string): Promise<void> {
      const screenshots = openedPages.map(({ page }, index) => tools.screenshot(page, `${name}-${index + 1}`));
      await withTimeout(SCREENSHOT_TIMEOUT_MS, Promise.all(screenshots)).catch((cause) =>
        console.warn('Could not save a screenshot of the failure', cause),
      );
    },
    async close(): Promise<void> {
      for (const { close } of openedPages) await close();
      process.off('unhandledRejection', recordRejection);
      await host.close();
      rmSync(temporaryFolder, { recursive: true, force: true });
    },
  };
}

async function saveScreenshot(page: Page, name: string): Promise<void> {
  mkdirSync(SCREENSHOTS_FOLDER, { recursive: true });
  // skips to the end of all animations
  await page.screenshot({ path: join(SCREENSHOTS_FOLDER, `${name}.png`), animations: 'disabled' });
}

import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Browser } from 'playwright-core';
import { startHost } from '../../host/server/host';
import { launchChromium } from '../../tools/chromium';
import { openPage, pagePath } from '../../tools/open-page';
import { type BrowserCheck, CHECKED_DATE, type CheckTools } from './check';

const PICTURES = resolve(import.meta.dirname, '../../build/pictures/checks');
const SMALL_WINDOW = { width: 360, height: 640 }; // pages are drawn in software
const READY_MS = 180_000;
const CHECK_MS = 300_000;

export type CheckResult = { name: string; failure?: string; secondTry: boolean };
type RunnerOptions = { pages: 'built' | 'source'; only: readonly string[]; log: (line: string) => void };

/** Runs the checks whose file name holds one of the words in `only` (all without any), one page at a time. */
export async function runBrowserChecks({ pages, only, log }: RunnerOptions): Promise<CheckResult[]> {
  const files = readdirSync(import.meta.dirname)
    .filter((file) => file.endsWith('.check.ts') && (!only.length || only.some((word) => file.includes(word))))
    .sort();
  if (!files.length) throw new Error(`No browser check is named ${only.join(' or ')}`);
  const results: CheckResult[] = [];
  const browser = await launchChromium();
  try {
    for (const file of files) {
      const check: BrowserCheck = await import(pathToFileURL(join(import.meta.dirname, file)).href);
      const started = performance.now();
      let failure = await runCheck(check, browser, pages);
      const secondTry = Boolean(failure);
      if (failure) {
        // Software drawing can stall a page past its own time limits; a true fault shows again.
        log(`… ${check.name}: once more, after\n${failure.replace(/^/gm, '    ')}`);
        failure = await runCheck(check, browser, pages);
      }
      log(`${failure ? '✗' : '✓'} ${check.name} (${((performance.now() - started) / 1000).toFixed(1)} s)`);
      if (failure) log(failure.replace(/^/gm, '    '));
      results.push({ name: check.name, secondTry, ...(failure ? { failure } : {}) });
    }
  } finally {
    await browser.close();
  }
  return results;
}

/** Each check has a host of its own, so that none meets what another left on the device. */
async function runCheck(check: BrowserCheck, browser: Browser, pages: 'built' | 'source') {
  const scratch = mkdtempSync(join(tmpdir(), 'quillbay-check-'));
  const closers: (() => Promise<void>)[] = [];
  const openFaults: (() => string[])[] = [];
  let timer: NodeJS.Timeout | undefined;
  try {
    const host = await startHost({ pages, stateFolder: join(scratch, 'state'), cacheDir: join(scratch, 'vite') });
    closers.push(host.close);
    const tools: CheckTools = {
      pages,
      async open(name, { clock = { hour: 10 }, size = SMALL_WINDOW, until = 'ready', before, preview, expected } = {}) {
        host.clock.set({ date: CHECKED_DATE, ...clock });
        const url = new URL(pagePath(name), host.url).href;
        const opened = await openPage({
          browser,
          url,
          size,
          until,
          preview,
          timeoutMs: READY_MS,
          async prepare(page) {
            if (before) await page.addInitScript(before);
          },
        });
        closers.push(opened.close);
        openFaults.push(() => opened.faults.filter((fault) => !expected?.test(fault)));
        if (opened.ready) throw new Error(opened.ready);
        return opened.page;
      },
      async picture(page, name) {
        mkdirSync(PICTURES, { recursive: true });
        await page.screenshot({ path: join(PICTURES, `${name}.png`), timeout: READY_MS });
      },
    };
    const tooLong = new Promise<never>((_, failed) => {
      timer = setTimeout(() => failed(new Error(`not done after ${CHECK_MS / 1000} s`)), CHECK_MS);
    });
    await Promise.race([check.run(tools), tooLong]);
    return openFaults.flatMap((faults) => faults()).join('\n');
  } catch (error) {
    const { message } = error as Error;
    return [message, ...openFaults.flatMap((faults) => faults())].join('\n');
  } finally {
    clearTimeout(timer);
    for (const close of closers.reverse()) await close();
    rmSync(scratch, { recursive: true, force: true });
  }
}

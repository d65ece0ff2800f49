import { readdirSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import type { Browser } from 'playwright-core';
import { launchChromium } from '../../tools/chromium';
import { type CheckOptions, runCheckFile } from './check-file';

const ENDING = '.check.ts';
const CORES_FOR_EACH = 3; // one each for a page, its drawing in software and its host
const MAX_AT_ONCE = 3;

export type CheckResult = { name: string; failure?: string | undefined; secondTry: boolean };
type RunnerOptions = CheckOptions & { files: readonly string[]; log: (line: string) => void };

/** Returns the check files whose names contain one of the words, or all files if there are no words. */
export function findChecks(words: readonly string[]): string[] {
  const all = readdirSync(import.meta.dirname)
    .filter((file) => file.endsWith(ENDING))
    .sort();
  const unknown = words.find((word) => !all.some((file) => file.includes(word)));
  if (unknown) {
    const names = all.map((file) => file.slice(0, -ENDING.length));
    throw new Error(`No browser check is named ${unknown}; there are ${names.join(', ')}.`);
  }
  return all.filter((file) => !words.length || words.some((word) => file.includes(word)));
}

/**
 * Runs check files, as many at the same time as there are cores for. Failed files are repeated alone: drawing in
 * software can block a page for long, and a true fault occurs again.
 */
export async function runBrowserChecks({ files, log, ...options }: RunnerOptions): Promise<CheckResult[]> {
  const waiting = [...files];
  // otherwise Node would end the run
  process.on('unhandledRejection', (cause) => log(`! Nobody waited for this: ${cause}`));
  const results = new Map<string, CheckResult>();
  const again: string[] = [];

  async function passes(file: string, browser: Browser): Promise<boolean> {
    const outcomes = await runCheckFile(file, browser, options);
    for (const { name, failure, seconds } of outcomes) {
      log(`${failure ? '✗' : '✓'} ${name} (${seconds.toFixed(1)} s)`);
      if (failure) log(failure.replace(/^/gm, '    '));
      results.set(name, { name, failure, secondTry: results.get(name)?.failure !== undefined });
    }
    return outcomes.every(({ failure }) => !failure);
  }

  /**
   * Runs the files of a list one after the other, in a browser of its own, because a single process draws all pages of
   * a browser.
   */
  async function runOneByOne(from: string[], failed: string[]): Promise<void> {
    const browser = await launchChromium();
    try {
      for (let file = from.shift(); file; file = from.shift()) if (!(await passes(file, browser))) failed.push(file);
    } finally {
      await browser.close();
    }
  }

  const lanes = Math.min(MAX_AT_ONCE, Math.max(1, Math.round(availableParallelism() / CORES_FOR_EACH)));
  await Promise.all(Array.from({ length: lanes }, () => runOneByOne(waiting, again)));
  if (again.length) {
    log('What failed, once more:');
    await runOneByOne(again, []);
  }
  return [...results.values()];
}

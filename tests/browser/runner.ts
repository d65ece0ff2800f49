import { readdirSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import type { Browser } from 'playwright-core';
import { launchChromium } from '../../tools/chromium';
import { type CheckOptions, runCheckFile } from './check-file';

const ENDING = '.check.ts';
const CORES_FOR_EACH = 3; // a page, its drawing in software and its host
const MAX_AT_ONCE = 3;

export type CheckResult = { name: string; failure?: string | undefined; secondTry: boolean };
type RunnerOptions = CheckOptions & { files: readonly string[]; log: (line: string) => void };

/** The checks whose file name holds one of the words; all without any. */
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
 * Runs the files of checks, as many side by side as there are cores for. What fails is tried again alone: software
 * drawing can stall a page, and a true fault shows again.
 */
export async function runBrowserChecks({ files, log, ...options }: RunnerOptions): Promise<CheckResult[]> {
  const waiting = [...files];
  process.on('unhandledRejection', (cause) => log(`! Nobody waited for this: ${cause}`)); // or it would end the run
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

  /** With a browser of its own: all pages of one are drawn by a single process. */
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

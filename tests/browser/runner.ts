import { readdirSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import type { Browser } from 'playwright-core';
import { launchChromium } from '../../tools/chromium';
import { type CheckOptions, runCheckFile } from './check-file';

const CHECK_SUFFIX = '.check.ts';
const CORES_PER_BROWSER = 3; // one each for a page, its drawing in software and its host
const MAX_BROWSERS = 3;

export type CheckResult = { name: string; failure?: string | undefined; isRetry: boolean };
type RunnerOptions = CheckOptions & { files: readonly string[]; log: (line: string) => void };

/** Returns the check files whose names contain one of the words, or all files if there are no words. */
export function findChecks(words: readonly string[]): string[] {
  const allFiles = readdirSync(import.meta.dirname)
    .filter((file) => file.endsWith(CHECK_SUFFIX))
    .sort();
  const unknownWord = words.find((word) => !allFiles.some((file) => file.includes(word)));
  if (unknownWord) {
    const names = allFiles.map((file) => file.slice(0, -CHECK_SUFFIX.length));
    throw new Error(`No browser check is named ${unknownWord}; there are ${names.join(', ')}.`);
  }
  return allFiles.filter((file) => !words.length || words.some((word) => file.includes(word)));
}

/**
 * Runs check files, as many at the same time as there are cores for. Repeats failed files alone, because drawing in
 * software can block a page for long on a busy computer. A true fault occurs again.
 */
export async function runBrowserChecks({ files, log, ...options }: RunnerOptions): Promise<CheckResult[]> {
  const remainingFiles = [...files];
  // without this handler, Node would end the run
  process.on('unhandledRejection', (cause) => log(`! Unhandled rejection: ${cause}`));
  const results = new Map<string, CheckResult>();
  const failedFiles: string[] = [];

  async function runFile(file: string, browser: Browser): Promise<boolean> {
    const outcomes = await runCheckFile(file, browser, options);
    for (const { name, failure, seconds } of outcomes) {
      log(`${failure ? '✗' : '✓'} ${name} (${seconds.toFixed(1)} s)`);
      if (failure) log(failure.replace(/^/gm, '    '));
      results.set(name, { name, failure, isRetry: results.get(name)?.failure !== undefined });
    }
    return outcomes.every(({ failure }) => !failure);
  }

  /**
   * Starts a browser, and runs the files of a queue in it, one after the other. Files that run at the same time need
   * separate browsers, because a browser draws all its pages in a single process.
   */
  async function runFilesInBrowser(queue: string[], failed: string[]): Promise<void> {
    const browser = await launchChromium();
    try {
      while (queue.length) {
        const file = queue.shift()!;
        const hasPassed = await runFile(file, browser);
        if (!hasPassed) failed.push(file);
      }
    } finally {
      await browser.close();
    }
  }

  const browserCount = Math.min(MAX_BROWSERS, Math.max(1, Math.round(availableParallelism() / CORES_PER_BROWSER)));
  await Promise.all(Array.from({ length: browserCount }, () => runFilesInBrowser(remainingFiles, failedFiles)));
  if (failedFiles.length) {
    log('Repeating the failed checks:');
    await runFilesInBrowser(failedFiles, []);
  }
  return [...results.values()];
}

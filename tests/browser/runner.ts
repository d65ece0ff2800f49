import { readdirSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { launchChromium } from '../../tools/chromium';
import { type CheckOptions, runCheckFile } from './check-file';

const CORES_FOR_TWO = 8;

export type CheckResult = { name: string; failure?: string | undefined; secondTry: boolean };
type RunnerOptions = CheckOptions & { only: readonly string[]; log: (line: string) => void };

/**
 * Runs the checks whose file name holds one of the words in `only` (all without any), two files side by side where there
 * are cores for it. What fails is tried again alone: software drawing can stall a page, and a true fault shows again.
 */
export async function runBrowserChecks({ only, log, ...options }: RunnerOptions): Promise<CheckResult[]> {
  const files = readdirSync(import.meta.dirname)
    .filter((file) => file.endsWith('.check.ts') && (!only.length || only.some((word) => file.includes(word))))
    .sort();
  if (!files.length) throw new Error(`No browser check is named ${only.join(' or ')}`);
  const results = new Map<string, CheckResult>();
  const again: string[] = [];
  const browser = await launchChromium();

  async function passes(file: string): Promise<boolean> {
    const outcomes = await runCheckFile(file, browser, options);
    for (const { name, failure, seconds } of outcomes) {
      log(`${failure ? '✗' : '✓'} ${name} (${seconds.toFixed(1)} s)`);
      if (failure) log(failure.replace(/^/gm, '    '));
      results.set(name, { name, failure, secondTry: results.get(name)?.failure !== undefined });
    }
    return outcomes.every(({ failure }) => !failure);
  }

  async function runOneByOne(): Promise<void> {
    for (let file = files.shift(); file; file = files.shift()) if (!(await passes(file))) again.push(file);
  }

  try {
    await Promise.all(availableParallelism() < CORES_FOR_TWO ? [runOneByOne()] : [runOneByOne(), runOneByOne()]);
    if (again.length) log('What failed, once more:');
    for (const file of again) await passes(file);
  } finally {
    await browser.close();
  }
  return [...results.values()];
}

import { spawnSync } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { resolve } from 'node:path';

const UNIT_REPORT = resolve(import.meta.dirname, '../build/unit-tests.json');

/** `unsteady`: those of `passed` that needed a second try. */
type Outcome = { passed: number; failed: number; unsteady?: number };
const ONE_PASSED: Outcome = { passed: 1, failed: 0 };
const ONE_FAILED: Outcome = { passed: 0, failed: 1 };

// A step loads the modules that it needs by itself: one that is broken then fails its step and not this summary.
/** `quick` checks all run; the slow ones wait until these pass. */
type Step = { title: string; quick: boolean; run(): Outcome | Promise<Outcome> };

const steps: readonly Step[] = [
  { title: 'Types', quick: true, run: () => script('types') },
  { title: 'Lint and format', quick: true, run: () => script('lint') },
  { title: 'Unit tests', quick: true, run: unitTests },
  {
    title: 'Production build',
    quick: false,
    async run() {
      const { preparePages } = await import('./prepare');
      await preparePages();
      return ONE_PASSED;
    },
  },
  { title: 'Browser checks', quick: false, run: browserChecks },
];

const summary: string[] = [];
const total = { passed: 0, failed: 0 };
let blocked = false;
for (const [index, { title, quick, run }] of steps.entries()) {
  if (blocked) {
    summary.push(`- ${title}: not run`);
    continue;
  }
  console.log(`\n== ${title}`);
  const started = performance.now();
  const { passed, failed, unsteady } = await Promise.resolve()
    .then(run)
    .catch((error: unknown) => {
      console.error(error instanceof Error ? error.message : error);
      return ONE_FAILED;
    });
  total.passed += passed;
  total.failed += failed;
  const count = passed + failed > 1 ? ` ${passed} of ${passed + failed},` : '';
  const seconds = Math.round((performance.now() - started) / 1000);
  summary.push(`${failed ? '✗' : '✓'} ${title}:${count} ${seconds} s`);
  if (unsteady) summary.push(`! ${unsteady} of these passed only at the second try: mend them`);
  blocked = total.failed > 0 && !(quick && steps[index + 1]?.quick);
}
console.log(`\n${summary.join('\n')}\n${total.passed} passed, ${total.failed} failed`);
process.exitCode = total.failed ? 1 : 0;

function script(name: string, ...words: string[]): Outcome {
  const { status } = spawnSync('npm', ['run', '-s', name, '--', ...words], {
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  return status === 0 ? ONE_PASSED : ONE_FAILED;
}

async function unitTests(): Promise<Outcome> {
  const { prepareData } = await import('./prepare');
  await prepareData(); // some tests look at the data that the app is served
  rmSync(UNIT_REPORT, { force: true });
  const { failed } = script('unit', '--reporter=default', '--reporter=json', `--outputFile.json=${UNIT_REPORT}`);
  const report = JSON.parse(readFileSync(UNIT_REPORT, 'utf8'));
  // a file that does not even load fails without a test of its own
  return { passed: report.numPassedTests, failed: Math.max(report.numFailedTests, failed) };
}

async function browserChecks(): Promise<Outcome> {
  const [{ provideChromium }, { runBrowserChecks }] = await Promise.all([
    import('./chromium'),
    import('../tests/browser/runner'),
  ]);
  provideChromium();
  const results = await runBrowserChecks({ pages: 'built', only: [], log: console.log });
  const failed = results.filter((result) => result.failure).length;
  const unsteady = results.filter((result) => result.secondTry && !result.failure).length;
  return { passed: results.length - failed, failed, unsteady };
}

import { parseArgs } from 'node:util';
import { provideChromium } from '../../tools/chromium';
import { preparePages } from '../../tools/prepare';
import { runBrowserChecks } from './runner';

// npm run browser -- [words of check names] [--source] [--pictures]
// Checks built pages, or with --source what the sources say now. --pictures keeps one of each step.
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { source: { type: 'boolean' }, pictures: { type: 'boolean' } },
});
provideChromium();
if (!values.source) await preparePages();
const results = await runBrowserChecks({
  pages: values.source ? 'source' : 'built',
  pictures: values.pictures,
  only: positionals,
  log: console.log,
});
if (results.some((result) => result.failure)) process.exitCode = 1;

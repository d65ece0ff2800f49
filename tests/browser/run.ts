import { parseArgs } from 'node:util';
import { provideChromium } from '../../tools/chromium';
import { runBrowserChecks } from './runner';

// npm run browser -- [words of check names] [--source]: checks built pages, or with --source what the sources say now
const { values, positionals } = parseArgs({ allowPositionals: true, options: { source: { type: 'boolean' } } });
provideChromium();
const results = await runBrowserChecks({
  pages: values.source ? 'source' : 'built',
  only: positionals,
  log: console.log,
});
if (results.some((result) => result.failure)) process.exitCode = 1;

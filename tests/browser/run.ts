import { readArguments, resultOrExit } from '../../tools/arguments';
import { ensureChromium } from '../../tools/chromium';
import { preparePages } from '../../tools/prepare';
import { findChecks, runBrowserChecks } from './runner';

// Usage: npm run browser -- [words of file names] [--source] [--pictures]
// Runs the browser checks on the built pages, or with --source on pages from their sources. With --pictures it saves a
// screenshot of each step.
const { values, positionals } = readArguments({
  allowPositionals: true,
  options: { source: { type: 'boolean' }, pictures: { type: 'boolean' } },
});
const files = resultOrExit(() => findChecks(positionals));
resultOrExit(ensureChromium);
if (!values.source) await preparePages();
const results = await runBrowserChecks({
  pages: values.source ? 'source' : 'built',
  allScreenshots: values.pictures,
  files,
  log: console.log,
});
if (results.some((result) => result.failure)) process.exitCode = 1;

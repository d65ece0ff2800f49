/*
 * Opens a page in a browser session, performs the requested clicks and then the waits, and saves a
 * picture of the result. Failed clicks, missing selectors and a page that is not ready do not stop
 * the run: they are printed as lines that start with "!". The path of the picture is printed last.
 */
import { mkdirSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { openSession, readSessionArguments, SESSION_HELP } from './page-session';
import { preparePages } from './prepare';

const HELP = `npm run -s shot -- <page> [options]    saves a screenshot of a page, straight from its sources

${SESSION_HELP}; the screenshot is taken in any case
--out FILE       where to save the screenshot (default build/pictures/<page>.png)
--click CSS      element to click when the page is ready; repeat it for several, in order
--wait WHAT      a CSS selector or milliseconds to wait for after the clicks, before the screenshot; repeatable
--eval JS        prints the value of an expression after the screenshot; repeatable
--built          opens the built page, which uses packaged vehicle shapes`;

const { name, values } = readSessionArguments(HELP, {
  out: { type: 'string' },
  click: { type: 'string', multiple: true, default: [] },
  wait: { type: 'string', multiple: true, default: [] },
  eval: { type: 'string', multiple: true, default: [] },
  built: { type: 'boolean', default: false },
});
/**
 * Each run of other characters than letters, digits and underscores becomes one hyphen, and
 * hyphens at the ends are dropped: "/a/b?c=1" gives "a-b-c-1". A name of "/" leaves nothing, hence
 * "home".
 */
const out = resolve(values.out ?? `build/pictures/${name.replace(/\W+/g, '-').replace(/^-|-$/g, '') || 'home'}.png`);

if (values.built) await preparePages(console.error);
const { page, faults, notReadyReason, close } = await openSession({ name, values, usesBuiltPages: values.built });
try {
  if (notReadyReason) console.log(`! ${notReadyReason}, so the screenshot shows it unfinished`);
  for (const selector of values.click) {
    await page.click(selector, { timeout: 15_000 }).catch((error: Error) => faults.push(`click: ${error.message}`));
  }
  for (const selectorOrMs of values.wait) {
    // Digits alone are milliseconds, so "500" waits half a second. Anything else, even "1.5", is
    // taken as a selector.
    if (/^\d+$/.test(selectorOrMs)) await page.waitForTimeout(Number(selectorOrMs));
    else
      await page
        .waitForSelector(selectorOrMs, { timeout: 60_000 })
        .catch(() => faults.push(`wait: no ${selectorOrMs} after 60 s`));
  }
  mkdirSync(dirname(out), { recursive: true });
  await page.screenshot({ path: out, timeout: 120_000 });
  for (const expression of values.eval) {
    // An expression that throws prints the first line of its error as its value, and the next ones
    // still run.
    const value = await page.evaluate(expression).catch((error: Error) => error.message.split('\n', 1)[0]);
    console.log(JSON.stringify(value, undefined, 2));
  }
  for (const fault of faults) console.log(`! ${fault}`);
  console.log(out);
} finally {
  await close();
}

import type { Page } from 'playwright-core';
import { type CheckTools, expectThat } from './check';

export const name = 'Pages are light or dark from their first frame, and choosers slide up from below';

type Seen = typeof globalThis & { firstFrame?: string; sent?: string[] };

export async function run({ open, picture }: CheckTools): Promise<void> {
  const firstColours = [];
  for (const hour of [16.9, 17]) {
    const page = await open('home', { clock: { hour }, until: 'load', before: rememberFirstFrame });
    await page.waitForFunction(() => (globalThis as Seen).firstFrame !== undefined);
    firstColours.push(await page.evaluate(() => (globalThis as Seen).firstFrame));
  }
  expectThat(firstColours.join() === 'light,dark', `the evening begins at five, not ${firstColours.join()}`);

  const page = await open('home', { size: { width: 412, height: 915 } });
  await page.click('#app-bottom-nav [data-home-page="flights"]');
  await page.click('.airport-picker .app-select-trigger');
  const sheet = page.locator('dialog[open] .app-dropdown-panel');
  await sheet.waitFor();
  await sheet.evaluate((panel) => Promise.all(panel.getAnimations().map((motion) => motion.finished)));
  const bottom = await sheet.evaluate((panel) => innerHeight - panel.getBoundingClientRect().bottom);
  expectThat(Math.abs(bottom) < 1, `the sheet stands on the bottom edge, not ${bottom} px above it`);
  await picture(page, 'chooser');

  await page.keyboard.press('Escape');
  await closed(page);
  expectThat(await page.locator('#app-flights-page').isVisible(), 'going back closes the sheet alone');

  await page.evaluate(() => {
    const seen = globalThis as Seen;
    seen.sent = [];
    for (const type of ['input', 'change']) document.addEventListener(type, () => seen.sent?.push(type));
  });
  for (const expected of ['input,change', '']) {
    await page.click('.airport-picker span:first-child'); // a click on its label opens it, too
    await page.click('dialog[open] .app-dropdown-option >> text=高雄');
    await closed(page);
    const sent = await page.evaluate(() => (globalThis as Seen).sent?.splice(0).join());
    expectThat(sent === expected, `a choice sends "${expected}", not "${sent}"`);
  }

  const carriedPx = await page.evaluate(scrollToRowAtOnce);
  expectThat(carriedPx === 0, `scrolling to a row moves only the list, not its sheet by ${carriedPx} px`);
}

const closed = (page: Page) => page.waitForFunction(() => !document.querySelector('dialog[open]'));

/** Scrolls while the sheet is still below the window. */
function scrollToRowAtOnce(): number {
  document.querySelector<HTMLElement>('.airport-picker .app-select-trigger')!.click();
  const dialog = document.querySelector('dialog[open]')!;
  dialog.querySelector('.app-dropdown-option')!.scrollIntoView();
  return dialog.scrollTop;
}

/** Nothing is painted before the document has a body. */
function rememberFirstFrame(): void {
  new MutationObserver((_changes, observer) => {
    if (!document.body) return;
    observer.disconnect();
    (globalThis as { firstFrame?: string }).firstFrame = document.documentElement.style.colorScheme;
  }).observe(document, { childList: true, subtree: true });
}

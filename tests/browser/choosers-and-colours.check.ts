import type { Page } from 'playwright-core';
import { type CheckTools, expectThat } from './check';

export const name = 'Pages are light or dark from their first frame, and choosers slide up from below';

type WatchedWindow = typeof globalThis & { firstColourScheme?: string; sentEvents?: string[] };

export async function run({ open, optionalScreenshot }: CheckTools): Promise<void> {
  const firstColourSchemes = [];
  for (const hour of [16.9, 17]) {
    const page = await open('home', { simulation: { hour }, until: 'load', beforeLoad: recordFirstColourScheme });
    await page.waitForFunction(() => (globalThis as WatchedWindow).firstColourScheme !== undefined);
    firstColourSchemes.push(await page.evaluate(() => (globalThis as WatchedWindow).firstColourScheme));
  }
  expectThat(firstColourSchemes.join() === 'light,dark', `pages turn dark at 17:00, not ${firstColourSchemes.join()}`);

  const page = await open('home', { size: { width: 412, height: 915 } });
  await page.click('#app-bottom-nav [data-home-page="flights"]');
  await page.click('.airport-picker .app-select-trigger');
  const sheet = page.locator('dialog[open] .app-dropdown-panel');
  await sheet.waitFor();
  await sheet.evaluate((panel) => Promise.all(panel.getAnimations().map((motion) => motion.finished)));
  const bottom = await sheet.evaluate((panel) => innerHeight - panel.getBoundingClientRect().bottom);
  expectThat(Math.abs(bottom) < 1, `the sheet touches the bottom edge, not ${bottom} px above it`);
  await optionalScreenshot(page, 'chooser');

  await page.keyboard.press('Escape');
  await waitUntilClosed(page);
  expectThat(await page.locator('#app-flights-page').isVisible(), 'going back closes only the sheet');

  await page.evaluate(() => {
    const watched = globalThis as WatchedWindow;
    watched.sentEvents = [];
    for (const type of ['input', 'change']) document.addEventListener(type, () => watched.sentEvents?.push(type));
  });
  for (const expected of ['input,change', '']) {
    await page.click('.airport-picker span:first-child'); // a click on the chooser's label opens it, too
    await page.click('dialog[open] .app-dropdown-option >> text=高雄');
    await waitUntilClosed(page);
    const sentEvents = await page.evaluate(() => (globalThis as WatchedWindow).sentEvents?.splice(0).join());
    expectThat(sentEvents === expected, `a choice sends "${expected}", not "${sentEvents}"`);
  }

  const sheetScrollPx = await page.evaluate(scrollAirportPickerWhileItOpens);
  expectThat(sheetScrollPx === 0, `scrolling to a row moves only the list, not its sheet by ${sheetScrollPx} px`);
}

const waitUntilClosed = (page: Page) => page.waitForFunction(() => !document.querySelector('dialog[open]'));

/**
 * Opens the airport picker, and scrolls to its first row at once, while the dialog still slides in from below. Returns
 * by how many pixels the dialog itself has scrolled, which it should not.
 */
function scrollAirportPickerWhileItOpens(): number {
  document.querySelector<HTMLElement>('.airport-picker .app-select-trigger')!.click();
  const dialog = document.querySelector('dialog[open]')!;
  dialog.querySelector('.app-dropdown-option')!.scrollIntoView();
  return dialog.scrollTop;
}

/** Records the colour scheme as soon as the document has a body, because nothing is painted earlier. */
function recordFirstColourScheme(): void {
  new MutationObserver((_changes, observer) => {
    if (!document.body) return;
    observer.disconnect();
    (globalThis as { firstColourScheme?: string }).firstColourScheme = document.documentElement.style.colorScheme;
  }).observe(document, { childList: true, subtree: true });
}

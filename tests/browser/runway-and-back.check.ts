/*
 * Leaves the home page for a runway in 3D, comes back, and compares what it finds with what it set
 * before leaving. The arrivals on the board, the runway, the search text and the scroll offset are
 * each set on the way out and expected again at the end, so a changed value must change in both
 * halves. A listener in the page passes the requested runway to the check through sessionStorage.
 */
import type { Page } from 'playwright-core';
import { type CheckTools, expectThat, MISSING_BUSES, waitUntilStill } from './check';

export const name = 'A runway card opens that runway in 3D, and afterwards the home page is as it was left';

const openTab = (page: Page, name: string) => page.click(`#app-bottom-nav [data-home-page="${name}"]`);

export async function run({ open, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('/#flights', {
    simulation: { hour: 14 },
    size: { width: 412, height: 500 }, // so low that the runway's page scrolls
    beforeLoad: recordRequestedRunway,
    expectedErrors: MISSING_BUSES,
  });
  await page.click('.flight-board [data-kind="arrival"]');
  await page.click('[data-runway-select="RWY-05R"]');
  await optionalScreenshot(page, 'runway-page');

  await openTab(page, 'flights');
  await page.fill('#national-flight-search', '大阪');
  await openTab(page, 'home');
  await page.click('#app-personal-home [data-j-action="runways"]');
  await page.locator('#app-runway-map-action').scrollIntoViewIfNeeded();
  // Set just before leaving, because switching tabs and scrolling to the button can move the page.
  // The check expects this 40 back at its end.
  await page.evaluate(() => document.querySelector('#app-settings-page')!.scrollTo(0, 40));
  await page.click('#app-runway-map-action');

  await page.waitForURL('**/airports/RCTP.html', { waitUntil: 'commit' });
  // The navigation above counts as done at its commit, before the scene has started, so the
  // request has to be awaited.
  await page.waitForFunction(() => sessionStorage.getItem('check-focus'));
  const requestedRunway = await page.evaluate(() => sessionStorage.getItem('check-focus'));
  expectThat(
    requestedRunway === 'RCTP RWY-05R',
    `the airport page is asked for the runway, not for ${requestedRunway}`,
  );
  await waitUntilStill(page.locator('.map-label.runway').first());
  await optionalScreenshot(page, 'runway-in-3d');

  await page.locator('.airport-back.glass').click();
  // The address below is read once, without waiting, so the home page must have reported that it
  // is ready.
  await page.waitForSelector('html[data-home-ready]', { state: 'attached' });
  expectThat(new URL(page.url()).hash === '#more/runways', 'the runways are visible again');
  const runway = await page.getAttribute('[data-runway-lock][aria-pressed="true"]', 'data-runway-lock');
  expectThat(runway === 'RWY-05R', 'the runway is still chosen');
  expectThat((await page.inputValue('#national-flight-search')) === '大阪', 'the search text is there');
  const kind = await page.getAttribute('.flight-board [data-kind][aria-pressed="true"]', 'data-kind');
  expectThat(kind === 'arrival', 'the board still lists arrivals');
  // Polls, so the offset may be restored late. Offsets from 38 to 42 pass.
  await page.waitForFunction(() => Math.abs(document.querySelector('#app-settings-page')!.scrollTop - 40) <= 2);
}

/** Stores which runway the scene was asked to show. sessionStorage keeps it when the page changes. */
function recordRequestedRunway(): void {
  // A detail with airport RCTP and id RWY-05R is stored as "RCTP RWY-05R". A later event would
  // overwrite it.
  window.addEventListener('airport-app-focus-runway', (event) => {
    const { airport, id } = (event as CustomEvent<{ airport: string; id: string }>).detail;
    sessionStorage.setItem('check-focus', `${airport} ${id}`);
  });
}

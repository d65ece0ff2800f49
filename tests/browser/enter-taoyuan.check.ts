/*
 * Follows two visits to the same airport page, with a return to the home map between them. A
 * recorder installed in the page writes notices and zoom factors to sessionStorage, and the check
 * reads them back after the page has changed. The first visit must show download progress and the
 * second none. The history length is taken before the first visit and compared at the end.
 */
import type { Page } from 'playwright-core';
import { type CheckTools, expectThat, MISSING_BUSES } from './check';

export const name = 'A tap on Taoyuan downloads its map, and opens its page; on the way back, the home map zooms out';

const openMap = (page: Page) => page.click('#app-bottom-nav [data-home-page="map"]');
/**
 * The state is the inside of an attribute selector, so it can be a bare attribute name or a name
 * with its value.
 */
const waitForState = (page: Page, state: string) => page.waitForSelector(`html[${state}]`, { state: 'attached' });
const tapTaoyuan = (page: Page) => page.locator('[data-map-airport="RCTP"] .airport-dot').click();
/**
 * Returns as soon as the navigation is committed, without waiting for the scene to load.
 */
const waitForAirportPage = (page: Page) => page.waitForURL('**/airports/RCTP.html', { waitUntil: 'commit' });
const readRecordedTransitions = (page: Page): Promise<{ downloadTexts: string[]; zoomFactors: number[] }> =>
  page.evaluate(() => ({
    downloadTexts: JSON.parse(sessionStorage.getItem('check-download-texts') ?? '[]'),
    zoomFactors: JSON.parse(sessionStorage.getItem('check-zoom-factors') ?? '[]'),
  }));

export async function run({ open, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('home', {
    size: { width: 412, height: 915 },
    beforeLoad: recordTransitions,
    expectedErrors: MISSING_BUSES,
  });
  await openMap(page);
  await waitForState(page, 'data-home-transition="ready"');
  const historyLength = await page.evaluate(() => history.length);
  await tapTaoyuan(page);
  await waitForAirportPage(page);
  const { downloadTexts } = await readRecordedTransitions(page);
  expectThat(
    downloadTexts.some((text) => /桃園.* · 下載中 \d+%/.test(text)),
    `the download shows its progress, not ${downloadTexts.join(' | ')}`,
  );
  await waitForState(page, 'data-scene-ready="true"');
  await page.locator('.airport-back.glass').click();
  await waitForState(page, 'data-home-ready');
  await waitForState(page, 'data-home-transition="ready"');
  await optionalScreenshot(page, 'home-after-taoyuan');
  expectThat(await page.locator('#app-map-page').isVisible(), 'the map is visible again');
  const { zoomFactors } = await readRecordedTransitions(page);
  // The factor is the old width of the view box divided by the new one. Zooming from 800 to 200
  // units gives 4, and zooming back from 200 to 800 gives 0.25, which is below 0.3.
  expectThat(
    zoomFactors.length === 2 && zoomFactors[0]! > 1 && zoomFactors[1]! < 0.3,
    `the map first zooms in, and zooms out after the visit, not by these factors: ${zoomFactors.join(', ')}`,
  );

  // The storage still holds the texts of the first visit, so this count marks where those of the
  // second begin.
  const firstTextCount = downloadTexts.length;
  await tapTaoyuan(page);
  await waitForAirportPage(page);
  const secondDownloadTexts = (await readRecordedTransitions(page)).downloadTexts
    .slice(firstTextCount)
    .filter((text) => text.includes('下載中'));
  expectThat(secondDownloadTexts.length === 0, 'the second time there is nothing to download');
  // Two visits may add two entries. If the way back also added one for the home page, the sum
  // would be three and the check would fail.
  expectThat(
    (await page.evaluate(() => history.length)) <= historyLength + 2,
    'only the airport pages add entries to the history',
  );
}

/**
 * Records the progress texts of the download, and by which factor the map zooms when an airport is entered or left.
 * sessionStorage keeps them when another page opens.
 */
function recordTransitions(): void {
  const recorder = {
    startWidth: 0,
    // Reads the whole list, adds the value and writes it back. A missing key counts as an empty
    // list.
    append(key: string, value: unknown) {
      const list = JSON.parse(sessionStorage.getItem(key) ?? '[]');
      sessionStorage.setItem(key, JSON.stringify([...list, value]));
    },
    // The methods refer to the recorder by name because they are passed to the observers as bare
    // functions, where "this" is not the recorder.
    recordZoomFactor() {
      const phase = document.documentElement.dataset['homeTransition'];
      const width = Number(document.getElementById('island-picture')?.getAttribute('viewBox')?.split(' ')[2]);
      // Keeps the first width seen while entering. The reset to 0 after recording lets the next
      // transition start afresh, and a "ready" without a preceding "entering" records nothing.
      if (phase === 'entering') recorder.startWidth ||= width;
      else if (phase === 'ready' && recorder.startWidth) {
        recorder.append('check-zoom-factors', recorder.startWidth / width);
        recorder.startWidth = 0;
      }
    },
    recordDownloadText() {
      const text = document.getElementById('notice')?.textContent;
      if (text) recorder.append('check-download-texts', text);
    },
  };
  Object.assign(window, { __hostAutoInstall: false });
  // The body does not exist yet when this function runs before the page loads, so observing has to
  // wait.
  document.addEventListener('DOMContentLoaded', () => {
    const phase = { attributeFilter: ['data-home-transition'] };
    new MutationObserver(recorder.recordZoomFactor).observe(document.documentElement, phase);
    new MutationObserver(recorder.recordDownloadText).observe(document.body, { childList: true, subtree: true });
  });
}

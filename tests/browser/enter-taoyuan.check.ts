import type { Page } from 'playwright-core';
import { type CheckTools, expectThat } from './check';

export const name = 'A tap on Taoyuan downloads its map, opens its page, and back the map draws away from it';

/** On the date of the checks, the host has no buses. The airport page then shows the packaged stops. */
const NO_BUSES = /\/api\/bus/;
const openMap = (page: Page) => page.click('#app-bottom-nav [data-home-page="map"]');
const waitFor = (page: Page, state: string) => page.waitForSelector(`html[${state}]`, { state: 'attached' });
const tapTaoyuan = (page: Page) => page.locator('[data-map-airport="RCTP"] .airport-dot').click();
const arrive = (page: Page) => page.waitForURL('**/airports/RCTP.html', { waitUntil: 'commit' });
const read = (page: Page): Promise<{ told: string[]; zooms: number[] }> =>
  page.evaluate(() => ({
    told: JSON.parse(sessionStorage.getItem('check-told') ?? '[]'),
    zooms: JSON.parse(sessionStorage.getItem('check-zooms') ?? '[]'),
  }));

export async function run({ open, picture }: CheckTools): Promise<void> {
  const page = await open('home', { size: { width: 412, height: 915 }, before: watch, expected: NO_BUSES });
  await openMap(page);
  await waitFor(page, 'data-home-transition="ready"');
  const entries = await page.evaluate(() => history.length);
  await tapTaoyuan(page);
  await arrive(page);
  const { told } = await read(page);
  expectThat(
    told.some((text) => /桃園.* · 下載中 \d+%/.test(text)),
    `the download tells how far it is: ${told.join(' | ')}`,
  );
  await waitFor(page, 'data-scene-ready="true"');
  await page.locator('.airport-back.glass').click();
  await waitFor(page, 'data-home-ready');
  await waitFor(page, 'data-home-transition="ready"');
  await picture(page, 'home-after-taoyuan');
  expectThat(await page.locator('#app-map-page').isVisible(), 'the map shows again');
  const { zooms } = await read(page);
  expectThat(zooms.length === 2 && zooms[0]! > 1 && zooms[1]! < 0.3, `the map draws back: ${zooms.join(', ')}`);

  const before = told.length;
  await tapTaoyuan(page);
  await arrive(page);
  const again = (await read(page)).told.slice(before).filter((text) => text.includes('下載中'));
  expectThat(again.length === 0, 'the second time there is nothing to download');
  expectThat((await page.evaluate(() => history.length)) <= entries + 2, 'the history grows by the airports alone');
}

/**
 * Stores the texts of the download, and how far zoomed in the map begins its transitions. sessionStorage keeps both
 * when the page changes.
 */
function watch(): void {
  const check = {
    start: 0,
    keep(key: string, value: unknown) {
      const list = JSON.parse(sessionStorage.getItem(key) ?? '[]');
      sessionStorage.setItem(key, JSON.stringify([...list, value]));
    },
    look() {
      const phase = document.documentElement.dataset['homeTransition'];
      const width = Number(document.getElementById('island-picture')?.getAttribute('viewBox')?.split(' ')[2]);
      if (phase === 'entering') check.start ||= width;
      else if (phase === 'ready' && check.start) {
        check.keep('check-zooms', check.start / width);
        check.start = 0;
      }
    },
    listen() {
      const text = document.getElementById('notice')?.textContent;
      if (text) check.keep('check-told', text);
    },
  };
  Object.assign(window, { __hostAutoInstall: false });
  document.addEventListener('DOMContentLoaded', () => {
    const phase = { attributeFilter: ['data-home-transition'] };
    new MutationObserver(check.look).observe(document.documentElement, phase);
    new MutationObserver(check.listen).observe(document.body, { childList: true, subtree: true });
  });
}

/*
 * Runs through the airport scene in one page, from noon to the night preview. The order matters:
 * the lighting is read before the preview is switched on, and the terminal is tapped while the
 * opening view is unchanged. Cards for the terminal and the landmark appear in the same shell, so
 * its text tells them apart.
 */
import { type CheckTools, expectThat } from './check';

export const name =
  "Kaohsiung opens without a fault, a tap opens its terminal's card, the search finds the 85 Sky Tower, and night falls";

const SIZE = { width: 1280, height: 800 };

export async function run({ open, screenshot }: CheckTools): Promise<void> {
  const page = await open('RCKH', {
    size: SIZE,
    simulation: { hour: 12, weather: 'clear' },
    beforeLoad: () => {
      globalThis.__hostView = 'DOM';
    },
  });
  // This query does not wait, so it reports what is in the page at this moment.
  expectThat(
    !(await page.$('.khh-parking-preview, #khh-aircraft-presence')),
    'the tools of the preview page are not there',
  );
  const lightingState = () => page.evaluate(() => document.documentElement.dataset.lighting);
  expectThat((await lightingState()) === 'off', 'nothing is lit at noon');
  await screenshot(page, 'kaohsiung');

  await page.mouse.click(SIZE.width / 2, SIZE.height / 2);
  const detail = page.locator('.app-map-detail-shell');
  await detail.waitFor();
  const card = await detail.innerText();
  expectThat(
    card.includes('國內航廈') && card.includes('平頂低層航廈'),
    `the card describes the terminal, not ${card}`,
  );

  // Events are dispatched from here on because a real click would fail if the open card covered
  // the button.
  await page.dispatchEvent('#metro-button', 'click');
  // The trains must exist before the station is opened, since its list is read without waiting.
  await page.locator('[data-khh-train^="KHH-TT-"]').first().waitFor({ state: 'attached' });
  await page.dispatchEvent('[data-khh-station="R4"]', 'click');
  const nextTrains = (await page.locator('.metro-next-train').allTextContents()).join();
  expectThat(
    /往 小港/.test(nextTrains) && /往 岡山車站/.test(nextTrains),
    `R4 has a train each way, not ${nextTrains}`,
  );

  await page.dispatchEvent('#open-search', 'click');
  await page.fill('#search', '高雄85大樓');
  await page.locator('#search-results button', { hasText: '高雄地標' }).dispatchEvent('click');
  await detail.filter({ hasText: 'CITY LANDMARK' }).filter({ hasText: '雙塔支撐中央高塔' }).waitFor();

  await page.dispatchEvent('#day-night', 'click');
  await page.dispatchEvent('#night-preview', 'click');
  // The lighting need not change at once, so this waits instead of comparing immediately.
  await page.waitForFunction(() => document.documentElement.dataset.lighting === 'on');
  await screenshot(page, 'kaohsiung-night');
}

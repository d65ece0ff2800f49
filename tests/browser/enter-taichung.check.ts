/*
 * Enters the airport from the home map by its dot, then waits until the 3D scene is ready. The
 * first card comes from a click in the scene itself, the other two from the search dialog. A
 * single locator stands for the card throughout, so a step recognises its card by the text in it.
 */
import { type CheckTools, expectThat } from './check';

export const name =
  'A tap on Taichung opens it on its plateau, with cards for its tower, its terminals and the air base';

const SIZE = { width: 412, height: 915 };

export async function run({ open, screenshot }: CheckTools): Promise<void> {
  const page = await open('home', {
    size: SIZE,
    // The view must be set before the page's scripts run, because the click below hits whatever
    // lies at the centre, (206, 457.5).
    beforeLoad: () => {
      // Starts with the cab of the control tower in the middle of the window.
      globalThis.__hostView = JSON.stringify({ camera: [-300, 60, -1400], target: [-192, 24, -1487] });
    },
  });
  await page.click('#app-bottom-nav [data-home-page="map"]');
  await page.waitForSelector('html[data-home-transition="ready"]', { state: 'attached' });
  await page.click('[data-map-airport="RCMQ"] .airport-dot');
  await page.waitForSelector('html[data-scene-ready="true"]', { state: 'attached' });
  expectThat(!(await page.innerText('body')).includes('部分周邊地景未載入'), 'the surroundings have arrived');

  const card = page.locator('.app-map-detail-shell');
  await page.mouse.click(SIZE.width / 2, SIZE.height / 2);
  await card.filter({ hasText: '管制塔台' }).filter({ hasText: '34.2' }).waitFor();
  await screenshot(page, 'taichung');

  const cards = { 國際線航廈: '約略定位・非實測。', 清泉崗空軍基地: '清泉崗空軍基地場區。' };
  for (const [searchText, cardText] of Object.entries(cards)) {
    // not a real click, because the open card may cover the button
    await page.locator('#open-search').dispatchEvent('click');
    await page.fill('#search', searchText);
    await page.locator('#search-results button').first().click();
    // The card of the previous step may still be open, so waiting for visibility alone would prove
    // nothing.
    await card.filter({ hasText: cardText }).waitFor();
  }
}

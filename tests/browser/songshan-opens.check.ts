/*
 * Walks through the Songshan page in one session, from noon to night. What is drawn in 3D is
 * checked on the scene objects themselves: a script that runs before loading provides a lookup by
 * name, and the check reads visibility and rotation through it. Search, the metro and the cards
 * are checked through the page's elements. The noon reading of the approach lights gives the night
 * reading its meaning, so it must come before the switch to night.
 */
import { type CheckTools, expectThat, waitForExpectation } from './check';
import { collectScenes } from './vehicle-shapes';

export const name = 'The Songshan page opens amid Taipei, its Ferris wheel turns, a landmark is found, and night falls';

type Part = { visible: boolean; matrixWorld: { elements: number[] }; getObjectByName(name: string): Part | undefined };
type WatchedWindow = Window & { scenes: Part[]; findPart(name: string): Part };

/**
 * These names must match the names of the scene's objects exactly, because the lookup finds parts
 * by them.
 */
const FERRIS_WHEEL = 'Miramar rotating rim';
const APPROACH_LIGHTS = 'RCSS RWY 10 SSALR sequenced flashers';
const TWIN_TOWERS_SITE = 'Taipei Twins C1 · construction snapshot';
const FINISHED_TWIN_TOWERS = 'Planned completion massing';

export async function run({ open, screenshot }: CheckTools): Promise<void> {
  const page = await open('RCSS', {
    simulation: { hour: 12, weather: 'clear' },
    beforeLoad: [
      collectScenes,
      () => {
        const watched = window as unknown as WatchedWindow;
        // A scene without the part adds an empty list, which flatMap drops, so the first hit in
        // any scene is returned. With no hit the result is undefined, and reading a property of it
        // fails the check.
        watched.findPart = (name) => watched.scenes.flatMap((scene) => scene.getObjectByName(name) ?? [])[0];
      },
    ],
  });
  const isVisible = (part: string) =>
    page.evaluate((part) => (window as unknown as WatchedWindow).findPart(part).visible, part);
  await screenshot(page, 'songshan');
  expectThat(!(await isVisible(APPROACH_LIGHTS)), 'the approach lights are off at noon');

  /** Returns the sine of the wheel's rotation, which is an element of its matrix. */
  const readWheelSine = () =>
    page.evaluate((part) => (window as unknown as WatchedWindow).findPart(part).matrixWorld.elements[1], FERRIS_WHEEL);
  const initialWheelSine = await readWheelSine();
  // The sine must fall by more than 0.001, for example from 0.5 to below 0.499, so a wheel that
  // stands still does not pass.
  await waitForExpectation(async () =>
    (await readWheelSine()) < initialWheelSine - 1e-3 ? undefined : 'the Ferris wheel turns',
  );

  for (const scenario of ['current', 'planned']) {
    await page.locator(`[data-scenario="${scenario}"]`).dispatchEvent('click');
    const isSiteVisible = await isVisible(TWIN_TOWERS_SITE);
    const areTowersVisible = await isVisible(FINISHED_TWIN_TOWERS);
    // Both parts are compared for each scenario, so showing both or neither fails. They are read
    // once after the click, without a retry.
    expectThat(
      isSiteVisible === (scenario === 'current') && areTowersVisible === (scenario === 'planned'),
      `the twin towers show only what is ${scenario}`,
    );
  }

  await page.click('#open-search');
  await page.fill('#search', '中正紀念堂');
  await page.click('#search-results [data-result]');
  const card = await (await page.waitForSelector('.app-map-detail-shell:not([hidden])')).textContent();
  // The second text tells that the card is one for a landmark, which the name alone would not
  // show.
  expectThat(card?.includes('中正紀念堂') && card.includes('CITY LANDMARK'), `the landmark's card opens, not ${card}`);
  await page.dispatchEvent('#metro-button', 'click');
  await page.locator('[data-wenhu-train^="WENHU-ARRIVAL-"]').first().waitFor({ state: 'attached' });
  await page.dispatchEvent('[data-metro-station="BR13"]', 'click');
  // count() does not wait, so the exits must be listed as soon as the click has been handled.
  expectThat((await page.locator('#detail [data-wenhu-exit]').count()) === 3, "BR13's card lists its three exits");
  await page.dispatchEvent('#close-detail', 'click');

  await page.click('#day-night');
  await page.click('#night-preview');
  // Repeated until the lights are on, because night need not take effect at once. The forecourt is
  // then read a single time.
  await waitForExpectation(async () =>
    (await isVisible(APPROACH_LIGHTS)) ? undefined : 'the approach lights are on at night',
  );
  expectThat(await isVisible('Songshan terminal night illumination'), 'the forecourt is lit at night');
  await screenshot(page, 'songshan-night');
}

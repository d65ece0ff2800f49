/*
 * Checks the parts of an airport page around its 3D scene. The scenes are collected from the start
 * for the test of the models, and after that the page is treated as hidden. Panels are opened at
 * two window sizes and compared with the controls by their rectangles. The reload comes last
 * because it replaces the page with a stub, after which nothing else could be tested.
 */
import type { Page } from 'playwright-core';
import { type CheckTools, expectThat, setPageHidden } from './check';
import { checkModelsUseVehiclePackage, collectScenes } from './vehicle-shapes';

export const name =
  'Aircraft use the models of the vehicle package, panels cover no controls, the search finds a terminal, and a page from the browser cache reloads';

const SIZES = [
  { width: 412, height: 915 },
  { width: 1440, height: 900 },
];
/**
 * Selectors that must each match an element, because the comparison reads the rectangle of the
 * first match.
 */
const CONTROLS = ['.scene-tools', '#locate-me', '#compass', '#operations-bar', '.scene-hud'];
/**
 * Ids of the panels, which the buttons that open them name in aria-controls.
 */
const PANELS = ['layer-panel', 'flight-list', 'environment-panel'];

export async function run({ pages, open, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('RCTP', { beforeLoad: collectScenes });
  if (pages === 'built') await checkModelsUseVehiclePackage(page); // unbundled pages do not use the package
  await setPageHidden(page, true); // a hidden page draws nothing, which saves the slow drawing in software
  // The number must not start with 0: " 120 棟周邊白模" passes and " 0 棟周邊白模" fails.
  expectThat(/ [1-9]\d* 棟周邊白模/.test(await readStatistics(page)), 'the statistics count the surroundings');

  for (const size of SIZES) {
    await page.setViewportSize(size);
    for (const panel of PANELS) {
      // Clicks inside the page, which works even where another element lies over the button.
      await page.evaluate((id) => {
        document.querySelector<HTMLElement>(`.scene-tools [aria-controls="${id}"]`)!.click();
      }, panel);
      await page.waitForSelector(`#${panel}`);
      await page.waitForFunction(() => document.documentElement.hasAttribute('data-app-tool-panel-open'));
      const coveredControls = await page.evaluate(findCoveredControls, { panel, controls: CONTROLS });
      expectThat(!coveredControls.length, `${panel} covers no control at ${size.width} px, not ${coveredControls}`);
    }
    await optionalScreenshot(page, `panel-${size.width}`);
  }

  await page.keyboard.press('/');
  await page.waitForSelector('#search-dialog[open]');
  expectThat((await page.locator('[data-result]').count()) === 16, 'the search opens with 16 features');
  await page.keyboard.type('T1');
  // Enter takes the first result, so the title below also tests the ranking.
  await page.keyboard.press('Enter');
  await page.waitForSelector('.app-map-detail-shell:not([hidden])');
  const title = await page.textContent('.app-map-detail-title');
  expectThat(title?.startsWith('第一航廈 '), `the terminal is found first and selected, not ${title}`);
  await optionalScreenshot(page, 'found-terminal');

  let reloads = 0;
  // The route must be in place before the events are sent. It counts the requests and answers with
  // a tiny page, which spares loading the airport again.
  await page.route('**/airports/*', (route) => {
    reloads += 1;
    return route.fulfill({ contentType: 'text/html', body: '<p id="reloaded-page">' });
  });
  // Imitates leaving the page and returning to it from the back/forward cache; "persisted" is what
  // distinguishes this from an ordinary load.
  await page.evaluate(() => {
    for (const type of ['pagehide', 'pageshow']) {
      dispatchEvent(new PageTransitionEvent(type, { persisted: true }));
    }
  });
  await page.waitForSelector('#reloaded-page', { state: 'attached' });
  expectThat(reloads === 1, `a restored page reloads once, not ${reloads} times`);
}

const readStatistics = async (page: Page) => (await page.textContent('#model-stats')) ?? '';

/** Runs in the page. Returns the controls that the panel covers. */
function findCoveredControls({ panel, controls }: { panel: string; controls: string[] }): string[] {
  const box = document.getElementById(panel)!.getBoundingClientRect();
  // Two rectangles overlap if each begins before the other ends, in both directions. A control
  // that starts at 300 beside a panel that ends at 300 only touches it and is not covered. A width
  // of 0 means that the control is not displayed.
  return controls.filter((selector) => {
    const { left, top, right, bottom, width } = document.querySelector(selector)!.getBoundingClientRect();
    return width > 0 && left < box.right && right > box.left && top < box.bottom && bottom > box.top;
  });
}

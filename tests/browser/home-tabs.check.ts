/*
 * Walks through the tabs of one page and afterwards measures what the page does at rest. The frame
 * counter is installed before loading, so requests made by the page's scripts pass through it. A
 * second page then gets a 404 for its configuration, to show what remains usable without it. The
 * history length is compared after the tabs, a settings page and the reminders have been opened.
 */
import { type CheckTools, expectThat } from './check';

export const name =
  'The home page has five tabs and one history entry, does not load three.js, and requests no needless frames';

/**
 * Maps the value of a tab's button to the id of the page it shows.
 */
const PAGES = {
  home: 'app-personal-home',
  trips: 'app-trips-page',
  map: 'app-map-page',
  flights: 'app-flights-page',
  more: 'app-settings-page',
};

export async function run({ open, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('home', { size: { width: 412, height: 915 }, beforeLoad: countFrames });
  const historyLength = () => page.evaluate(() => history.length);
  const initialHistoryLength = await historyLength();
  for (const [tab, id] of Object.entries(PAGES)) {
    await page.click(`#app-bottom-nav [data-home-page="${tab}"]`);
    expectThat(await page.locator(`#${id}`).isVisible(), `the tab ${tab} shows its page`);
    const others = Object.values(PAGES).filter((other) => other !== id);
    // Checking the other four pages too catches a tab that shows its page without hiding the
    // previous one.
    for (const other of others) expectThat(await page.locator(`#${other}`).isHidden(), `${tab} hides ${other}`);
    await optionalScreenshot(page, `home-${tab}`);
  }
  await page.click('[data-settings-open="airport-maps"]');
  await page.click('#app-header-back');
  await page.click('#app-header-reminders');
  expectThat((await historyLength()) === initialHistoryLength, 'the history has not grown');

  await page.click('#app-bottom-nav [data-home-page="flights"]');
  const readFrameCount = () => page.evaluate(() => (globalThis as CountedWindow).requestedFrames);
  const frameCounts = [];
  // One quiet period of four is enough, because an occasional update may request frames. Counts of
  // 5, 0, 3, 0 pass, but 1, 1, 1, 1 fail, since something then keeps drawing.
  for (let period = 0; period < 4; period += 1) {
    const countBefore = await readFrameCount();
    await page.waitForTimeout(2000);
    frameCounts.push((await readFrameCount()) - countBefore);
  }
  expectThat(
    frameCounts.includes(0),
    `the flights tab requests no frames while nothing moves (${frameCounts.join(', ')} in 2 s each)`,
  );

  const scripts = await page.evaluate(() => performance.getEntriesByType('resource').map((entry) => entry.name));
  // The word must stand between separators: "/three.module.js" and "/three-abc.js" match,
  // "/threefold.js" does not.
  const threeScripts = scripts.filter((address) => /[/.]three[./-]/.test(address));
  expectThat(threeScripts.length === 0, `three.js is not loaded, but there is ${threeScripts.join(', ')}`);

  const pageWithoutConfig = await open('home', {
    until: 'load',
    beforeLoad: failConfigRequest,
    expectedErrors: /could not be started|app-config/,
  });
  await pageWithoutConfig.waitForSelector('html[data-home-transition="ready"]');
  expectThat(
    await pageWithoutConfig.locator('.home-brand').isVisible(),
    'without its configuration the page can be read',
  );
  // The runtime object must be absent altogether, not just empty.
  expectThat(await pageWithoutConfig.evaluate(() => !('airportAppRuntime' in globalThis)), 'and no feature runs');
}

type CountedWindow = typeof globalThis & { requestedFrames: number };

function countFrames(): void {
  const counted = globalThis as CountedWindow;
  const requestFrame = counted.requestAnimationFrame.bind(counted);
  counted.requestedFrames = 0;
  // Counts requests rather than drawn frames, and passes them on so that the page animates as
  // usual.
  counted.requestAnimationFrame = (callback) => {
    counted.requestedFrames += 1;
    return requestFrame(callback);
  };
}

function failConfigRequest(): void {
  const fetchOriginal = globalThis.fetch.bind(globalThis);
  // Answers with a 404 instead of rejecting, so the page meets a missing file and not a broken
  // connection.
  globalThis.fetch = (address, options) =>
    String(address).endsWith('/app-config.json')
      ? Promise.resolve(new Response('', { status: 404 }))
      : fetchOriginal(address, options);
}

/*
 * Starts the tracking on an airport page and ends it on the home page, so the session has to
 * survive a change of page. The simulated device keeps its settings and the session in
 * localStorage under one key, which the last step reads to confirm that the tracking has really
 * ended.
 */
import { type CheckTools, expectThat, waitForExpectation } from './check';

export const name = 'A visitor sees his position on the map, and ends the tracking in the settings of the home page';

/**
 * Simulates a phone whose user walks from Terminal 2 to the metro station, and has already allowed the app to use the
 * location.
 */
const simulateWalk = () => {
  // Writes the settings only if there are none. This also runs when the home page loads, and
  // overwriting them there would erase the running session.
  if (!localStorage.getItem('host:device'))
    localStorage.setItem('host:device', JSON.stringify({ locationSource: 'rctp-walk', locationPermission: 'precise' }));
};

export async function run({ open, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('RCTP', { beforeLoad: simulateWalk });
  const textOf = (id: string) => page.locator(`#${id}`).textContent();
  await page.locator('#locate-me').dispatchEvent('click');
  await page.locator('quillbay-host button.main').dispatchEvent('click');
  await page.locator('.user-location-dot').waitFor();
  await page.waitForFunction(() => document.getElementById('view-name')?.textContent === '目前位置');
  // Status and heading are read one after the other and may be from different moments, so both are
  // read again in each attempt.
  await waitForExpectation(async () => {
    const [status, heading] = [await textOf('location-status'), await textOf('location-heading')];
    const isFollowed = status === '持續定位中' && heading?.startsWith('行進方向：');
    return isFollowed ? undefined : `the position is tracked, not ${status}, ${heading}`;
  });
  await optionalScreenshot(page, 'my-place');

  await page.locator('#open-settings').dispatchEvent('click');
  await page.locator('#location-panel').scrollIntoViewIfNeeded();
  await optionalScreenshot(page, 'my-place-settings');

  // Resolves the path against the current origin, which keeps the same localStorage.
  await page.goto(new URL('/#more/scene', page.url()).href, { waitUntil: 'commit' });
  const control = page.locator('#app-location-enabled');
  await control.waitFor({ state: 'attached' });
  expectThat(await control.isChecked(), 'the tracking goes on while pages change');
  await control.scrollIntoViewIfNeeded();
  await optionalScreenshot(page, 'my-place-switch');
  await control.dispatchEvent('click');
  // The switch alone could change without effect; the stored session shows that the device was
  // told.
  await page.waitForFunction(() => !JSON.parse(localStorage.getItem('host:device')!).locationSession.enabled);
}

/*
 * Saves a camera view as a newly registered member, then looks for it after a reload and in a
 * second page where the same member logs in. The order matters: registration comes before the
 * login, and the sync must finish before the reload and the second page. Signing out on the second
 * page must empty its stored list.
 */
import type { Page } from 'playwright-core';
import { type CheckTools, dispatchClick, expectThat } from './check';
import { signIn } from './signed-in';

export const name = 'A member shares the scene, and finds a saved view again after a reload and on another device';

const VIEWS_KEY = 'airport-camera-presets-v1:RCTP';
const VIEW = '航廈夜景';

export async function run({ open }: CheckTools): Promise<void> {
  const page = await open('RCTP');
  await signIn(page, 'register');
  await dispatchClick(page, '#camera-presets-button');
  await page.fill('#camera-preset-name', VIEW);
  await dispatchClick(page, '#save-camera');
  await page.waitForSelector(`.camera-load >> text=${VIEW}`);
  await waitUntilSynced(page);

  await dispatchClick(page, '#app-share');
  await page.waitForSelector('.app-share-preview[data-state="ready"]');

  await page.reload({ waitUntil: 'commit' });
  await page.waitForFunction(openCameraPanelAndCheckForView, VIEW, { polling: 500 });

  const otherDevice = await open('home', { until: 'load' });
  await signIn(otherDevice, 'login');
  // The second device is on the home page, so the check looks for the view's name in the stored
  // text instead of in a scene's panel.
  await otherDevice.waitForFunction(([key, text]) => localStorage.getItem(key!)?.includes(text!), [VIEWS_KEY, VIEW]);
  await dispatchClick(otherDevice, '#member-drawer-logout');
  // Storage is read once below, so the change to the guest scope is awaited first.
  await otherDevice.waitForFunction(() => sessionStorage.getItem('airport-guidance-member-scope-v1') === 'guest');
  const remainingViews = await otherDevice.evaluate((key) => localStorage.getItem(key), VIEWS_KEY);
  expectThat(remainingViews === '[]', `signing out takes the member's views away, not ${remainingViews}`);
}

const waitUntilSynced = (page: Page) =>
  page.waitForFunction(
    () => globalThis.airportAppRuntime?.cameraPresetSync?.status === '視角、畫面與音效設定已同步至會員。',
  );

/**
 * Runs in the page. Opens the panel with the saved views, and returns whether it lists this one. Must be repeated,
 * because the button does nothing until the reloaded page has started.
 */
function openCameraPanelAndCheckForView(viewName: string): boolean {
  const panel = document.getElementById('camera-panel');
  // Clicks only while the panel is hidden, so that repeated calls leave an open panel alone. If
  // the panel does not exist yet, nothing is clicked and the empty list gives false.
  if (panel?.hidden) document.getElementById('camera-presets-button')?.click();
  return [...document.querySelectorAll('.camera-load')].some((button) => button.textContent === viewName);
}

/*
 * Plays a music track until its clock advances, then waits for the page to report that the live
 * stream is heard.
 */
import type { Page } from 'playwright-core';
import { type CheckTools, expectThat } from './check';

export const name = "Kaohsiung's music plays, and the live stream takes over the page's sound";

/**
 * An element that does not exist yet counts as empty text, so the wait goes on.
 */
const waitForText = (page: Page, id: string, text: RegExp) =>
  page.waitForFunction(
    ({ id, text }) => text.test(document.getElementById(id)?.textContent ?? ''),
    { id, text },
    { polling: 250 },
  );

export async function run({ open, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('RCKH', { simulation: { hour: 10, sound: 'live' } });
  await page.keyboard.press('Enter'); // browsers play no sound before a real gesture of the user
  await page.locator('#airport-music-button').dispatchEvent('click');
  await page.locator('#airport-music-play').dispatchEvent('click');
  // Needs at least two seconds played: "00:02 / 01:30" matches, "00:01 / 01:30" does not. The
  // track's length must be below two minutes.
  await waitForText(page, 'airport-music-time', /^00:(?!0[01])\d\d \/ 0[01]:\d\d$/);
  expectThat(await page.locator('#airport-music-title').textContent(), 'the track has a title');
  await optionalScreenshot(page, 'music');

  await waitForText(page, 'pov-live-status', /^正在收聽目前 POV · 可鎖屏繼續$/);
}

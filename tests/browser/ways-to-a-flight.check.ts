import type { Page } from 'playwright-core';
import { type CheckTools, expectThat } from './check';

export const name = 'Bar, list, search, label and aircraft open the same card, and its button makes the camera follow';

const SIZE = { width: 1280, height: 800 };

export async function run({ open, picture }: CheckTools): Promise<void> {
  const page = await open('RCTP', { size: SIZE, clock: { hour: 14.5 } });
  await page.click('#operations-toggle');
  const card = page.locator('[data-operation-flight]').first();
  await card.waitFor({ timeout: 120_000 });
  const id = await card.getAttribute('data-operation-flight');
  const code = (await card.locator('strong').textContent()) ?? '';

  const ways: Record<string, () => Promise<unknown>> = {
    'its card in the bar': () => page.click(`[data-operation-flight="${id}"]`),
    'its row in the list': async () => {
      await page.click('#flights-button');
      await page.click(`[data-flight="${id}"]`);
    },
    'a search result': async () => {
      await page.click('#open-search');
      await page.fill('#search', code);
      await page.click('#search-results [data-result]');
    },
    // The camera looks at it by now.
    'its label': () => page.locator('.map-label.flight', { hasText: code }).click(),
    'the aircraft itself': () => page.mouse.click(SIZE.width / 2, SIZE.height / 2),
  };
  for (const [way, take] of Object.entries(ways)) {
    await take();
    const opened = await openedCard(page);
    expectThat(opened === code, `${way} opens the card of ${code}, not ${opened}`);
    if (way === 'its row in the list') await picture(page, 'flight-card');
    await page.waitForTimeout(1500); // the camera arrives
    await page.click('.app-map-detail-dismiss');
  }

  await page.locator('.map-label.flight', { hasText: code }).click();
  const follow = page.locator('#follow-flight');
  await page.waitForFunction(() => document.getElementById('follow-flight')?.textContent === '停止跟隨');
  await follow.click();
  await page.waitForFunction(() => document.getElementById('follow-flight')?.textContent === '跟隨航機');
  expectThat(await page.locator('#follow-status').isHidden(), 'the camera no longer follows');
  await follow.click();
  const followed = (text: string) => document.getElementById('follow-target')?.textContent === text;
  await page.waitForFunction(followed, `跟隨中 · ${code}`);
}

/** The flight whose card is open; empty when none opens. */
async function openedCard(page: Page): Promise<string | null> {
  const shell = page.locator('.app-map-detail-shell');
  await shell.waitFor({ timeout: 15_000 }).catch(() => {});
  return (await shell.isVisible()) ? shell.locator('#selected-code').textContent() : '';
}

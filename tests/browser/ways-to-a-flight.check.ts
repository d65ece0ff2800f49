import type { Page } from 'playwright-core';
import { HOUR, midnightOf } from '../../host/world/taipei';
import { flightsOfTrafficDay } from '../../host/world/world';
import { CHECKED_DATE, type CheckTools, expectThat, waitForFrames, waitUntilStill } from './check';

export const name =
  'The operations bar, an aircraft, its label, the flight list and the search open the same card, whose button lets the camera follow';

const SIZE = { width: 740, height: 560 };
/** Shortly before a landing. The clock runs slowly, so that a slow machine can follow the aircraft. */
const CLOCK_BEFORE_LANDING = { hour: findFirstLandingHourAfterNoon() - 100 / HOUR, speed: 0.25 };
/**
 * The check clicks below the label of the followed aircraft at these heights, one after the other, until it hits the
 * aircraft. A miss only hits the sky. Heights are shares of the window's height.
 */
const POSSIBLE_AIRCRAFT_HEIGHTS = [0.48, 0.46, 0.5, 0.44, 0.52, 0.42];
/**
 * The flight list begins with the aircraft on the ground, and adds rows whenever it is scrolled to its end. The check
 * scrolls at most this many times to reach an aircraft in the air.
 */
const MAX_LIST_EXTENSIONS = 5;

export async function run({ open, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('RCTP', { size: SIZE, simulation: CLOCK_BEFORE_LANDING });
  await page.click('#operations-toggle');
  await page.click('#operation-arrival-tab');
  const arrival = page.locator('#arrival-events [data-operation-flight]').last();
  await arrival.waitFor();
  const id = await arrival.getAttribute('data-operation-flight');
  const code = (await arrival.locator('strong').textContent()) ?? '';
  const label = page.locator('.map-label.flight', { hasText: code });
  const closeCard = () => page.click('.app-map-detail-dismiss');

  async function expectCard(description: string): Promise<void> {
    const openCode = await readFlightCodeOnCard(page);
    expectThat(openCode === code, `${description} opens the card of ${code}, not ${openCode}`);
  }

  await page.click(`[data-operation-flight="${id}"]`);
  await expectCard('a card in the bar');
  await page.click('#operations-toggle'); // the bar would cover the aircraft
  await waitUntilStill(label);
  await optionalScreenshot(page, 'flight-card');
  await closeCard();

  for (const height of POSSIBLE_AIRCRAFT_HEIGHTS) {
    const { x, width } = (await label.boundingBox())!;
    await page.mouse.click(x + width / 2, height * SIZE.height);
    await waitForFrames(page);
    if (await page.locator('.app-map-detail-shell').isVisible()) break;
  }
  await expectCard('the aircraft itself');
  await closeCard();

  await page.click('#flights-button');
  const row = page.locator(`[data-flight="${id}"]`);
  for (let extension = 0; extension < MAX_LIST_EXTENSIONS && !(await row.count()); extension += 1) {
    await page.locator('#flights-content .flight-row').last().scrollIntoViewIfNeeded();
    await waitForFrames(page);
  }
  await row.click();
  await expectCard('a row in the list');
  await closeCard();

  await page.click('#open-search');
  await page.fill('#search', code);
  await page.click('#search-results [data-result]');
  await expectCard('a search result');
  await closeCard();

  // Zooms out first, because close to the aircraft, the page's clock would cover the label.
  for (let step = 0; step < 3; step += 1) await page.click('#zoom-out');
  await waitUntilStill(label);
  await label.click({ force: true }); // `force` clicks although the label never stands still
  await expectCard('a label');

  const followButton = page.locator('#follow-flight');
  const waitForButtonText = (text: string) =>
    page.waitForFunction((words) => document.getElementById('follow-flight')?.textContent === words, text);
  await waitForButtonText('停止跟隨');
  await followButton.click();
  await waitForButtonText('跟隨航機');
  expectThat(await page.locator('#follow-status').isHidden(), 'the camera no longer follows');
  await followButton.click();
  await waitForButtonText('停止跟隨');
  expectThat((await page.textContent('#follow-target')) === `跟隨中 · ${code}`, `the camera follows ${code}`);
}

function findFirstLandingHourAfterNoon(): number {
  const hours = flightsOfTrafficDay(CHECKED_DATE)
    .filter(({ arrival, goAround }) => arrival?.airport === 'RCTP' && !goAround)
    .map(({ landing }) => (landing - midnightOf(CHECKED_DATE)) / HOUR);
  return Math.min(...hours.filter((hour) => hour > 12));
}

/** Waits for an open card, and returns its flight code. */
async function readFlightCodeOnCard(page: Page): Promise<string | null> {
  const shell = page.locator('.app-map-detail-shell');
  await shell.waitFor();
  return shell.locator('#selected-code').textContent();
}

import type { Page } from 'playwright-core';

/**
 * Opens the last flight on an airport's board, and saves it as a trip with its heart button. Returns its flight code.
 */
export async function saveLastFlight(page: Page, airport: string): Promise<string> {
  await page.selectOption('#board-airport', airport);
  await page.waitForFunction((code) => document.querySelector(`#home-flights [data-schedule^="${code}"]`), airport);
  await page.click('#home-flights .home-flight >> nth=-1');
  await page.waitForSelector('#app-flight-detail-content >> text=班機資訊');
  const flightCode = (await page.textContent('.app-flight-summary-heading h2'))!;
  await page.click('.app-detail-heart');
  await page.waitForSelector('.app-detail-heart.is-tracked');
  return flightCode;
}

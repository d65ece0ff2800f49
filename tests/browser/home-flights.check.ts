/*
 * Opens the flights tab by its address at a simulated 14:00 and goes through three states of one
 * list: the short board, the search results and the full schedule. The search has to be cleared
 * before the full schedule is opened.
 */
import { type CheckTools, expectThat, waitForExpectation } from './check';

export const name = 'The flights tab: the next flights, a search through every airport, and the whole day';

export async function run({ open, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('/#flights', { simulation: { hour: 14 }, size: { width: 412, height: 915 } });
  const count = (selector: string) => page.locator(selector).count();

  await page.waitForSelector('#home-flights .home-flight');
  expectThat((await count('#home-flights .home-flight')) === 10, 'the board lists the next ten departures');
  await optionalScreenshot(page, 'flights-board');

  await page.fill('#national-flight-search', '大阪');
  // The status text begins with this word once results are there, so the rows read next belong to
  // the search.
  await page.waitForFunction(() => /^找到/.test(document.querySelector('#national-search-status')?.textContent ?? ''));
  const airports = await page.locator('.app-national-time > :first-child').allTextContents();
  // The first three characters identify the airport. Thirty results with two different codes give
  // a set of size 2, which passes.
  const codes = new Set(airports.map((text) => text.slice(0, 3)));
  expectThat(codes.size > 1, `a city is found at several airports (${[...codes].join(', ')})`);
  await optionalScreenshot(page, 'flights-search');

  await page.click('#clear-national-search');
  await page.click('#app-open-full-schedule');
  await page.waitForFunction(() => document.querySelectorAll('#home-flights .home-flight').length > 10);
  const total = Number(await page.textContent('#departure-total'));
  // The list grows as it is scrolled, so each attempt scrolls to the present end and counts again.
  await waitForExpectation(async () => {
    await page.evaluate(() => {
      const scroller = document.querySelector('#app-flights-page')!;
      scroller.scrollTop = scroller.scrollHeight;
    });
    const listed = await count('#home-flights .home-flight');
    return listed === total ? undefined : `scrolling reaches all ${total} departures of the day, not ${listed}`;
  });
}

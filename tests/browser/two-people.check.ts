import type { Page } from 'playwright-core';
import { type CheckTools, expectThat } from './check';
import { saveLastFlight } from './save-trip';
import { signIn } from './signed-in';

export const name = 'A member and a guest in separate browsers on the same host keep their own trips';

const PHONE = { simulation: { hour: 5 }, size: { width: 412, height: 915 } };

export async function run({ open }: CheckTools): Promise<void> {
  const member = await open('/#flights', PHONE);
  const guest = await open('/#flights', PHONE);
  await signIn(member, 'register');
  const memberFlight = await saveLastFlight(member, 'RCSS');
  const guestFlight = await saveLastFlight(guest, 'RCKH');
  await expectOnlyTrip(member, memberFlight);
  await expectOnlyTrip(guest, guestFlight);
}

async function expectOnlyTrip(page: Page, code: string): Promise<void> {
  await page.reload();
  await page.click('#app-bottom-nav [data-home-page="trips"]');
  await page.waitForSelector(`#app-tracking-content .app-journey-card >> text=${code}`);
  const cards = await page.locator('#app-tracking-content .app-journey-card').count();
  expectThat(cards === 1, `there is one trip, not ${cards}`);
}

import type { Page } from 'playwright-core';
import { GUEST } from '../../host/native/journeys/record';
import { clockSecondsAt, dateAt, HOUR } from '../../host/world/taipei';
import { type CheckTools, expectThat } from './check';
import { saveLastFlight } from './save-trip';

export const name =
  'A flight from the board can be saved as a trip, is still there after a reload, sends its reminder and can be removed';

const REMINDER_LEAD_S = HOUR; // the check chooses this option in the list of reminder times
const SHORTLY_BEFORE_S = 15;

export async function run({ open, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('/#flights', { simulation: { hour: 5 }, size: { width: 412, height: 915 } });
  const openTab = (tab: string) => page.click(`#app-bottom-nav [data-home-page="${tab}"]`);
  const waitForNotice = (text: string) => page.waitForSelector(`.app-member-open-notice:not([hidden]) >> text=${text}`);

  // It is 5:00, hours before the last of the ten flights on Songshan's board. So there is time to travel to it.
  const code = await saveLastFlight(page, 'RCSS');
  await waitForNotice('已加入追蹤，可設定搭乘或接送用途。');
  await optionalScreenshot(page, 'trip-detail');

  await page.click('[data-j-action="transport"]:has-text("安排交通方式"):has-text("尚未安排")');
  const otherTerminal =
    (await page.inputValue('#app-transport-terminal')) === 'T1' ? '第二航廈・國內線' : '第一航廈・國際線';
  await page.click('#app-transport-terminal ~ .app-select-trigger');
  await page.click(`dialog[open] .app-dropdown-option >> text=${otherTerminal}`);
  await page.waitForSelector('dialog[open]', { state: 'detached' });
  await page.click('#app-header-back');
  const waitForTransport = () =>
    page.waitForSelector(`#app-flight-detail-content [data-j-action="transport"] >> text=${otherTerminal}`);
  await waitForTransport();

  const waitForTripCard = (place: string) => page.waitForSelector(`${place} .app-journey-card >> text=${code}`);
  await openTab('home');
  await waitForTripCard('#app-dashboard');
  await page.reload();
  await waitForTripCard('#app-dashboard');
  await openTab('trips');
  await waitForTripCard('#app-tracking-content');
  await optionalScreenshot(page, 'trip-list');

  await page.click('#app-tracking-content .app-journey-card');
  await waitForTransport();
  await page.click('[data-j-action="enable"]');
  await page.click('quillbay-host dialog button.main');
  await waitForNotice('已啟用裝置通知。');
  await page.click('[data-j-action="edit-lead"]');
  await page.click('input[name="journey-lead"][value="60"]');
  await page.waitForSelector('[data-j-action="edit-lead"] >> text=1 小時前');
  await skipToShortlyBeforeReminder(page);
  await page.click('quillbay-host .notice >> text=行程提醒');
  await page.waitForSelector(`#app-flight-detail-content >> text=${code}`);
  await page.click('#app-header-back');
  const reminderCount = await page.locator('[data-j-action="event"] >> text=行程提醒').count();
  expectThat(reminderCount === 1, `the reminder is listed once, not ${reminderCount} times`);
  // The tap on the notice has marked the reminder as read, so this label no longer has a number of new reminders.
  await page.waitForSelector('#app-header-reminders[aria-label="提醒"]', { state: 'attached' });
  await optionalScreenshot(page, 'trip-reminder');

  await openTab('trips');
  await page.click('#app-tracking-content .app-journey-card');
  await page.click('.app-detail-heart.is-tracked');
  await waitForNotice('已取消追蹤及尚未送出的行程提醒。');
  await openTab('trips');
  await page.waitForSelector('#app-tracking-content >> text=尚未加入行程。');
}

/** Sets the clock to a few seconds before the reminder of the only trip, and reloads the page. */
async function skipToShortlyBeforeReminder(page: Page): Promise<void> {
  const scheduledAt = await page.evaluate(async (guest) => {
    const { owners } = await (await fetch('/__host/journeys')).json();
    return owners[guest].tracks[0].flight.scheduled as string;
  }, GUEST);
  const reminderAt = Date.parse(scheduledAt) / 1000 - REMINDER_LEAD_S;
  const newTime = reminderAt - SHORTLY_BEFORE_S;
  await page.evaluate(
    (body) => fetch('/__host/clock', { method: 'PUT', headers: { 'Content-Type': 'application/json' }, body }),
    JSON.stringify({ hour: clockSecondsAt(newTime) / HOUR, date: dateAt(newTime) }),
  );
  await page.reload();
}

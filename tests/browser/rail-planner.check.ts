import { departuresAt, destinationOf } from '../../data/rail/timetable/timetable';
import { HOUR, secondsAfterMidnight } from '../../host/world/taipei';
import { CHECKED_DATE, type CheckTools, changeDeviceSettings, expectThat } from './check';

export const name =
  "From Taoyuan's second terminal the planner shows the next trains, and the routes to Taipei on the map; its guidance recognises the station and continues after a reload";

// Maximum difference between live times and the timetable. Live times are times of arrival, and include the train's
// delay.
const MAX_DELAY_S = 180;
const OPENED_AT = '10:05'; // the page's time when the check opens it
const CLOCK_SPEED = 4; // shortens the simulated walk to the station
const parseClockS = (clock = '') => Date.parse(`${CHECKED_DATE}T${clock}+08:00`) / 1000;

/**
 * Returns the departures to Taipei that the board may show as the next one of a service. Besides the next one by the
 * timetable, these are trains that should have left in the last minutes, and may be late.
 */
function listPossibleNextDepartures(service: string, now: number): number[] {
  const times = departuresAt('TYMC:A13', parseClockS(OPENED_AT), now + 3600)
    .filter(({ trip }) => trip.pattern?.service === service && destinationOf(trip) === 'TYMC:A1')
    .map(({ departure }) => departure);
  const nextTime = times.find((time) => time > now) ?? Infinity;
  return times.filter((time) => time > now - MAX_DELAY_S && time <= nextTime);
}

export async function run({ open, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('home', {
    simulation: { hour: secondsAfterMidnight(OPENED_AT) / HOUR, speed: CLOCK_SPEED },
    size: { width: 412, height: 915 },
  });
  const choose = async (select: string, option: string) => {
    await page.click(`${select} ~ .app-select-trigger`);
    await page.click(`dialog[open] .app-dropdown-option >> text=${option}`);
    await page.waitForSelector('dialog[open]', { state: 'detached' });
  };
  const hasLoadedStreetMap = () =>
    page.evaluate(() => performance.getEntriesByType('resource').some(({ name }) => /basemap|leaflet/.test(name)));

  expectThat(!(await hasLoadedStreetMap()), 'the street map is not loaded before it is seen');
  await page.click('#app-dashboard [data-j-action="transport"]');
  await page.click('#app-transport-page >> role=tab[name="選擇機場"]');
  await page.click('.app-transport-airport-tabs [data-map-airport="RCTP"]');
  await choose('#app-transport-terminal', '第二航廈');
  await choose('#app-transport-mode', '離開機場');

  const toTaipei = page.locator('.app-rail-direction', { has: page.locator('h4', { hasText: '台北車站' }) });
  await toTaipei.locator('.app-rail-train-time strong').first().waitFor();
  expectThat((await page.locator('.app-rail-direction').count()) === 2, 'the board has a section for each direction');
  const rows = await toTaipei.locator('.app-rail-train-row').allTextContents();
  expectThat(rows.length === 2, `two kinds of train leave for Taipei, not ${rows}`);
  for (const [service, label] of Object.entries({ express: '直達車', commuter: '普通車' })) {
    const clock = /\d\d:\d\d/.exec(rows.find((row) => row.startsWith(label)) ?? '')?.[0];
    const planned = listPossibleNextDepartures(service, await page.evaluate(() => Date.now() / 1000));
    expectThat(
      planned.some((time) => Math.abs(parseClockS(clock) - time) <= MAX_DELAY_S),
      `the next ${label} is the timetable's, not that of ${clock}`,
    );
  }
  // scrollIntoViewIfNeeded() would wait, and meanwhile a new board may replace this one.
  await toTaipei.evaluate((board) => board.scrollIntoView());
  await optionalScreenshot(page, 'planner-board');

  await choose('[data-rail-station]', '台北車站 · A1');
  await page.click('.app-transport-fixed-actions >> text=規劃行程');
  await page.waitForSelector('.app-transport-fixed-actions >> text=開始乘車引導');
  await page.waitForSelector('.app-route-compact-card[aria-pressed="true"] >> text=/約 1[01]:\\d\\d 抵達/');
  await page.waitForSelector('.app-route-timeline .app-route-alighting >> text=台北車站');
  await page.waitForFunction(() => {
    const line = document.querySelector('.app-transport-basemap path[fill="none"]');
    const sheetTop = document.querySelector('.app-transport-map-sheet')!.getBoundingClientRect().top;
    const box = line?.getBoundingClientRect();
    return box && box.width > 150 && box.bottom < sheetTop && line!.getAttribute('d')!.split('L').length > 12;
  });
  await page.waitForSelector('.leaflet-tile-loaded');
  await optionalScreenshot(page, 'planner-routes');

  // The simulated traveller follows the route, and walks to the station.
  await changeDeviceSettings(page, { locationSource: 'guidance', locationPermission: 'precise' });
  await page.click('.app-transport-fixed-actions >> text=開始乘車引導');
  await page.click('role=button[name="自動辨識"]');
  await page.waitForSelector('.app-guidance-access-card >> text=機場第二航廈');
  await page.waitForSelector('.app-guidance >> text=候車中');
  // Otherwise the simulated traveller might board the train during the reload.
  await changeDeviceSettings(page, { locationSource: 'off' });
  await optionalScreenshot(page, 'guidance-waiting');

  await page.reload();
  await page.click('[data-guidance-resume]:visible >> text=進行中的交通');
  await page.waitForSelector('.app-transport-fixed-actions >> text=我已上車');
  await page.waitForSelector('.app-guidance-station >> text=機場第二航廈');
  expectThat(await page.isHidden('text=啟用自動辨識'), 'tracking goes on after the reload without a question');
  await optionalScreenshot(page, 'guidance-resumed');
}

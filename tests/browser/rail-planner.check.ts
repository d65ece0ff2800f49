import { departuresAt, destinationOf } from '../../data/rail/timetable/timetable';
import { CHECKED_DATE, type CheckTools, expectThat } from './check';

export const name =
  "From Taoyuan's second terminal the planner shows the next trains, and the ways to Taipei on the map";

const LIVE_SLACK_S = 180; // a live time is that of the arrival, with the train's delay
const secondsAt = (clock = '') => Date.parse(`${CHECKED_DATE}T${clock}+08:00`) / 1000;

const nextToTaipei = (service: string): number =>
  departuresAt('TYMC:A13', secondsAt('10:05'), secondsAt('11:00')).find(
    ({ trip }) => trip.pattern?.service === service && destinationOf(trip) === 'TYMC:A1',
  )!.departure;

export async function run({ open, picture }: CheckTools): Promise<void> {
  const page = await open('home', { clock: { hour: 10 + 5 / 60 }, size: { width: 412, height: 915 } });
  const choose = async (select: string, option: string) => {
    await page.click(`${select} ~ .app-select-trigger`);
    await page.click(`dialog[open] .app-dropdown-option >> text=${option}`);
    await page.waitForSelector('dialog[open]', { state: 'detached' });
  };
  const hasMapLibrary = () =>
    page.evaluate(() => performance.getEntriesByType('resource').some(({ name }) => /basemap|leaflet/.test(name)));

  expectThat(!(await hasMapLibrary()), 'the street map is not loaded before it is seen');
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
    const planned = nextToTaipei(service);
    expectThat(
      Math.abs(secondsAt(clock) - planned) <= LIVE_SLACK_S,
      `the next ${label} is the timetable's, not that of ${clock}`,
    );
  }
  await toTaipei.scrollIntoViewIfNeeded();
  await picture(page, 'planner-board');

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
  await picture(page, 'planner-routes');
}

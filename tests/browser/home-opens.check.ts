/*
 * A quick test that the start script of the home page ran to its end. It looks at the title and
 * the native bridge after the load event, then waits for the page to report that it is ready, and
 * only then looks for the runtime's members.
 */
import { type CheckTools, expectThat } from './check';

export const name = 'The home page opens';

/** Functions and data that the home page's start script must have added to `airportAppRuntime`. */
const RUNTIME_MEMBERS = [
  'chineseAirlineName',
  'airlineTailBadge',
  'currentHomeScheduleRows',
  'flightDirectory',
  'flightAirportCodes',
  'isSceneAirport',
  'prepareAirport',
  'cancelAirportEntry',
  'recordRecentAirport',
  'airportDestination',
];

export async function run({ open, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('home', { until: 'load' });
  await optionalScreenshot(page, 'home');
  expectThat((await page.title()) === 'Quillbay', 'the page has its title');
  expectThat(await page.evaluate(() => 'Capacitor' in window), 'the native bridge is there');

  await page.waitForSelector('html[data-home-ready]', { state: 'attached' });
  // The function runs in the browser and cannot see this module's constants, so the names are
  // passed as an argument. A missing runtime counts as an empty object, and all names are then
  // reported.
  const missing = await page.evaluate(
    (names) => names.filter((member) => !(member in (globalThis.airportAppRuntime ?? {}))),
    RUNTIME_MEMBERS,
  );
  expectThat(missing.length === 0, `the runtime offers ${missing.join(', ')}`);
}

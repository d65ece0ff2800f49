import { type CheckTools, expectThat } from './check';

export const name = 'An airport page boots, serves its data, rests while hidden and leads back';

const RUNTIME_MEMBERS = [
  'fetch',
  'native',
  'foreground',
  'airport',
  'audioUrl',
  'geolocation',
  'location',
  'loadingPlaceholder',
  'flightStatusMarkup',
  'journeySceneButton',
];

export async function run({ open }: CheckTools): Promise<void> {
  const page = await open('RCTP');
  const missing = await page.evaluate(
    (names) => names.filter((member) => !(member in (globalThis.airportAppRuntime ?? {}))),
    RUNTIME_MEMBERS,
  );
  expectThat(missing.length === 0, `the runtime offers ${missing.join(', ')}`);
  expectThat(await page.getAttribute('html', 'data-app-package'), 'the page names its map package');

  const ask = () =>
    page.evaluate(async () => (await globalThis.airportAppRuntime!.fetch('/api/schedule?airport=RCTP')).status);
  expectThat((await ask()) === 200, 'the schedule answers');
  await page.evaluate(() => localStorage.setItem('airport-app-online', 'false'));
  expectThat((await ask()) === 503, 'the schedule is unavailable once the user is offline');
  expectThat(
    (await page.innerText('#operations-bar')).includes('離線地圖 · 即時資料未更新'),
    'the operations bar says that live data rests',
  );
  await page.evaluate(() => localStorage.removeItem('airport-app-online'));

  const hide = (hidden: boolean) =>
    page.evaluate((value) => {
      Object.defineProperty(document, 'hidden', { configurable: true, value });
      document.dispatchEvent(new Event('visibilitychange'));
    }, hidden);
  await hide(true);
  const clock = await page.innerText('#clock');
  await page.waitForTimeout(2500);
  expectThat((await page.innerText('#clock')) === clock, 'the clock rests while nobody looks');
  await hide(false);
  await page.waitForFunction((old) => document.getElementById('clock')!.textContent !== old, clock);

  await page.evaluate(() => {
    document.getElementById('layer-panel')!.hidden = false;
    document.querySelector<HTMLDialogElement>('#sources-dialog')!.showModal();
  });
  const back = () => page.evaluate(() => document.querySelector<HTMLElement>('.airport-back')!.click());
  await back();
  expectThat(await page.locator('#layer-panel').isVisible(), 'the first press closes only the dialog');
  await back();
  expectThat(await page.locator('#layer-panel').isHidden(), 'the second press closes the panel');
  await back();
  await page.waitForURL('**/#map');
}

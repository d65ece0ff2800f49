import type { Page } from 'playwright-core';
import { type CheckTools, expectThat } from './check';
import { keepScenes } from './vehicle-shapes';

const SENTENCES = [
  '讀取機場地圖資料…',
  '建立航廈、空橋與跑滑道…',
  '準備周邊地景…',
  '準備畫面，完成後即可操作…',
  '場景已準備完成',
];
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

type Place = { id: string; family: string; x: number; z: number };
type Part = {
  position: { x: number; z: number };
  userData: { flightId?: string; family?: string };
  traverseVisible(look: (part: Part) => void): void;
};
type WatchedWindow = Window & {
  told: string[];
  opened: number;
  scenes: Part[];
  findAircraft(): Place[];
  first: Place[];
};

export const openPage = ({ open }: CheckTools) =>
  open('RCTP', {
    before: [
      keepScenes,
      () => {
        const watched = window as unknown as WatchedWindow;
        watched.told = [];
        watched.opened = 0;
        addEventListener('airport-scene-load', (event) => watched.told.push((event as CustomEvent).detail.message));
        addEventListener('airport-scene-ready', () => {
          watched.opened += 1;
        });
        watched.findAircraft = () => {
          const places: Place[] = [];
          for (const scene of watched.scenes) {
            scene.traverseVisible(({ userData: { flightId: id, family }, position: { x, z } }) => {
              if (id && family) places.push({ id, family, x, z });
            });
          }
          return places;
        };
      },
    ],
  });

export const checks = {
  'The Taoyuan page tells how far it is, then opens its scene once': opensOnce,
  'Reported aircraft move over Taoyuan from frame to frame, each as a model with its flight above it': aircraftMove,
  'An airport page boots, serves its data, rests while hidden and leads back': restsAndLeadsBack,
};

async function opensOnce(page: Page, { draw }: CheckTools): Promise<void> {
  await draw(page, 'taoyuan');
  const { told, opened } = await page.evaluate(() => {
    const { told, opened } = window as unknown as WatchedWindow;
    return { told, opened };
  });
  const stages = [...new Set(told)].filter((sentence) => SENTENCES.includes(sentence));
  expectThat(stages.join() === SENTENCES.join(), `the loading screen tells each stage in turn, not ${stages}`);
  expectThat(opened === 1, 'the scene reports once that it is ready');
  expectThat(await page.locator('#loading').isHidden(), 'the loading screen is gone');

  const drawn = await page.evaluate(() => globalThis.airportSceneDiagnostics!());
  expectThat(drawn.calls > 20 && drawn.triangles > 10_000, `the airport is drawn, not ${JSON.stringify(drawn)}`);
}

async function aircraftMove(page: Page, { picture }: CheckTools): Promise<void> {
  await page.waitForFunction(() => {
    const watched = window as unknown as WatchedWindow;
    watched.first = watched.findAircraft();
    return watched.first.length > 3;
  });
  await page.waitForFunction(() => {
    const { first, findAircraft } = window as unknown as WatchedWindow;
    return findAircraft().some(({ id, x, z }) =>
      first.some((from) => from.id === id && Math.hypot(x - from.x, z - from.z) > 20),
    );
  });
  const aircraft = await page.evaluate(() => (window as unknown as WatchedWindow).findAircraft());
  await picture(page, 'aircraft');
  expectThat(new Set(aircraft.map(({ family }) => family)).size > 1, 'they are drawn as their own types');
  const labels = await page.locator('.map-label.flight').allInnerTexts();
  expectThat(labels.length >= aircraft.length, `each has a label, not only ${labels}`);
}

async function restsAndLeadsBack(page: Page): Promise<void> {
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

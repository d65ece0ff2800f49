import type { Page } from 'playwright-core';
import { type CheckTools, expectThat, setPageHidden } from './check';
import { collectScenes } from './vehicle-shapes';

const LOADING_MESSAGES = [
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

type AircraftPosition = { id: string; family: string; x: number; z: number };
type Part = {
  position: { x: number; z: number };
  userData: { flightId?: string; family?: string };
  traverseVisible(look: (part: Part) => void): void;
};
type WatchedWindow = Window & {
  messages: string[];
  readyCount: number;
  scenes: Part[];
  findAircraftPositions(): AircraftPosition[];
  previousPositions: AircraftPosition[];
};

export const openPage = ({ open }: CheckTools) =>
  open('RCTP', {
    beforeLoad: [
      collectScenes,
      () => {
        const watched = window as unknown as WatchedWindow;
        watched.messages = [];
        watched.readyCount = 0;
        addEventListener('airport-scene-load', (event) => watched.messages.push((event as CustomEvent).detail.message));
        addEventListener('airport-scene-ready', () => {
          watched.readyCount += 1;
        });
        watched.findAircraftPositions = () => {
          const positions: AircraftPosition[] = [];
          for (const scene of watched.scenes) {
            scene.traverseVisible(({ userData: { flightId: id, family }, position: { x, z } }) => {
              if (id && family) positions.push({ id, family, x, z });
            });
          }
          return positions;
        };
      },
    ],
  });

export const checks = {
  'The Taoyuan page shows its loading progress, and opens its scene once': checkOpeningScene,
  'Reported aircraft move over Taoyuan from frame to frame, each as a model with its flight above it':
    checkMovingAircraft,
  'An airport page starts, loads its data, pauses while hidden and returns to the home page': checkPauseAndReturn,
};

async function checkOpeningScene(page: Page, { screenshot }: CheckTools): Promise<void> {
  await screenshot(page, 'taoyuan');
  const { messages, readyCount } = await page.evaluate(() => {
    const { messages, readyCount } = window as unknown as WatchedWindow;
    return { messages, readyCount };
  });
  const stages = [...new Set(messages)].filter((sentence) => LOADING_MESSAGES.includes(sentence));
  expectThat(stages.join() === LOADING_MESSAGES.join(), `the loading screen shows each stage in turn, not ${stages}`);
  expectThat(readyCount === 1, 'the scene reports once that it is ready');
  expectThat(await page.locator('#loading').isHidden(), 'the loading screen is gone');

  const diagnostics = await page.evaluate(() => globalThis.airportSceneDiagnostics!());
  expectThat(
    diagnostics.calls > 20 && diagnostics.triangles > 10_000,
    `the airport is drawn, not ${JSON.stringify(diagnostics)}`,
  );
}

async function checkMovingAircraft(page: Page, { optionalScreenshot }: CheckTools): Promise<void> {
  await page.waitForFunction(() => {
    const watched = window as unknown as WatchedWindow;
    watched.previousPositions = watched.findAircraftPositions();
    return watched.previousPositions.length > 3;
  });
  await page.waitForFunction(() => {
    const { previousPositions, findAircraftPositions } = window as unknown as WatchedWindow;
    return findAircraftPositions().some(({ id, x, z }) =>
      previousPositions.some((from) => from.id === id && Math.hypot(x - from.x, z - from.z) > 20),
    );
  });
  const aircraft = await page.evaluate(() => (window as unknown as WatchedWindow).findAircraftPositions());
  await optionalScreenshot(page, 'aircraft');
  expectThat(new Set(aircraft.map(({ family }) => family)).size > 1, 'aircraft are drawn as different types');
  const labels = await page.locator('.map-label.flight').allInnerTexts();
  expectThat(labels.length >= aircraft.length, `each has a label, not only ${labels}`);
}

async function checkPauseAndReturn(page: Page): Promise<void> {
  const missing = await page.evaluate(
    (names) => names.filter((member) => !(member in (globalThis.airportAppRuntime ?? {}))),
    RUNTIME_MEMBERS,
  );
  expectThat(missing.length === 0, `the runtime offers ${missing.join(', ')}`);
  expectThat(await page.getAttribute('html', 'data-app-package'), 'the page names its map package');

  const requestSchedule = () =>
    page.evaluate(async () => (await globalThis.airportAppRuntime!.fetch('/api/schedule?airport=RCTP')).status);
  expectThat((await requestSchedule()) === 200, 'the schedule is available');
  await page.evaluate(() => localStorage.setItem('airport-app-online', 'false'));
  expectThat((await requestSchedule()) === 503, 'the schedule is unavailable once the user is offline');
  expectThat(
    (await page.innerText('#operations-bar')).includes('離線地圖 · 即時資料未更新'),
    'the operations bar says that live data is not updated',
  );
  await page.evaluate(() => localStorage.removeItem('airport-app-online'));

  await setPageHidden(page, true);
  const clock = await page.innerText('#clock');
  await page.waitForTimeout(2500);
  expectThat((await page.innerText('#clock')) === clock, 'the clock pauses while the page is hidden');
  await setPageHidden(page, false);
  await page.waitForFunction((old) => document.getElementById('clock')!.textContent !== old, clock);

  await page.evaluate(() => {
    document.getElementById('layer-panel')!.hidden = false;
    document.querySelector<HTMLDialogElement>('#sources-dialog')!.showModal();
  });
  const pressBack = () => page.evaluate(() => document.querySelector<HTMLElement>('.airport-back')!.click());
  await pressBack();
  expectThat(await page.locator('#layer-panel').isVisible(), 'the first press closes only the dialog');
  await pressBack();
  expectThat(await page.locator('#layer-panel').isHidden(), 'the second press closes the panel');
  await pressBack();
  await page.waitForURL('**/#map');
}

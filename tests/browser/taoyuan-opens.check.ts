import { type CheckTools, expectThat } from './check';

export const name = 'The Taoyuan page tells how far it is, then opens its scene once';

const SENTENCES = [
  '讀取機場地圖資料…',
  '建立航廈、空橋與跑滑道…',
  '準備周邊地景…',
  '準備畫面，完成後即可操作…',
  '場景已準備完成',
];

type WatchedWindow = Window & { told: string[]; opened: number };

export async function run({ open, picture }: CheckTools): Promise<void> {
  const page = await open('RCTP', {
    before: () => {
      const watched = window as unknown as WatchedWindow;
      watched.told = [];
      watched.opened = 0;
      addEventListener('airport-scene-load', (event) => watched.told.push((event as CustomEvent).detail.message));
      addEventListener('airport-scene-ready', () => {
        watched.opened += 1;
      });
    },
  });
  await picture(page, 'taoyuan');
  const { told, opened } = await page.evaluate(() => {
    const watched = window as unknown as WatchedWindow;
    return { told: watched.told, opened: watched.opened };
  });
  const stages = [...new Set(told)].filter((sentence) => SENTENCES.includes(sentence));
  expectThat(stages.join() === SENTENCES.join(), `the loading screen tells each stage in turn, not ${stages}`);
  expectThat(opened === 1, 'the scene reports once that it is ready');
  expectThat(await page.locator('#loading').isHidden(), 'the loading screen is gone');

  const drawn = await page.evaluate(() => globalThis.airportSceneDiagnostics!());
  expectThat(drawn.calls > 20 && drawn.triangles > 10_000, `the airport is drawn, not ${JSON.stringify(drawn)}`);
}

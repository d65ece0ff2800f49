import { type CheckTools, expectThat } from './check';

export const name = 'The Songshan page opens amid Taipei, its Ferris wheel turns, and night falls';

type Part = { visible: boolean; matrixWorld: { elements: number[] }; getObjectByName?(name: string): Part | undefined };
type WatchedWindow = Window & { scenes: Part[]; findPart(name: string): Part };

const RIM = 'Miramar rotating rim';
const FLASHERS = 'RCSS RWY 10 SSALR sequenced flashers';
const SLOW_FRAMES = { timeout: 120_000, polling: 250 };

export async function run({ open, picture }: CheckTools): Promise<void> {
  const page = await open('RCSS', {
    clock: { hour: 12, weather: 'clear' },
    before: () => {
      const scenes: Part[] = [];
      const announced = new EventTarget(); // the 3D library announces its scenes here
      announced.addEventListener('observe', (event) => scenes.push((event as CustomEvent).detail));
      Object.assign(window, { scenes, __THREE_DEVTOOLS__: announced });
      (window as unknown as WatchedWindow).findPart = (part) =>
        scenes.flatMap((scene) => scene.getObjectByName?.(part) ?? [])[0];
    },
  });
  const isShown = (part: string) =>
    page.evaluate((part) => (window as unknown as WatchedWindow).findPart(part).visible, part);
  await picture(page, 'songshan');
  expectThat(!(await isShown(FLASHERS)), 'the approach lights are off at noon');

  const first = await page.evaluate(
    (part) => (window as unknown as WatchedWindow).findPart(part).matrixWorld.elements[1],
    RIM,
  );
  await page.waitForFunction(
    ([part, before]) => (window as unknown as WatchedWindow).findPart(part).matrixWorld.elements[1] < before - 1e-3,
    [RIM, first] as const,
    SLOW_FRAMES,
  );

  await page.click('#day-night');
  await page.click('#night-preview');
  await page.waitForFunction(
    (part) => (window as unknown as WatchedWindow).findPart(part).visible,
    FLASHERS,
    SLOW_FRAMES,
  );
  expectThat(await isShown('Songshan terminal night illumination'), 'the forecourt is lit at night');
  await picture(page, 'songshan-night');
}

import { type CheckTools, expectThat, untilRight } from './check';

export const name = 'A running scene counts its frames, spares a loaded device and rests while hidden';

type CountedWindow = Window & { framesAsked?: number };

/** A response that was pending when the page was hidden may still be written into a list. */
const LAST_FRAMES = 10;

export async function run({ open }: CheckTools): Promise<void> {
  const page = await open('RCTP');
  const settingsSay = (text: string) =>
    page.waitForFunction((wanted) => document.getElementById('display-runtime')?.textContent === wanted, text);
  await settingsSay('自動 · 解析度倍率 1.5');
  await page.waitForFunction(() => /^\d+ FPS$/.test(document.getElementById('fps')?.textContent ?? ''));

  await page.evaluate(() => {
    localStorage.setItem('host:device', JSON.stringify({ chosenLoad: 3 }));
    window.dispatchEvent(new StorageEvent('storage', { key: 'host:device' }));
  });
  await settingsSay('自動 · 解析度倍率 0.75');
  const ratio = await page.evaluate(() => {
    const canvas = document.querySelector<HTMLCanvasElement>('#viewport')!;
    return canvas.width / canvas.clientWidth;
  });
  expectThat(Math.abs(ratio - 0.75) < 0.01, 'the picture has fewer pixels at once');

  await page.evaluate(() => {
    const counted = Object.assign(window as CountedWindow, { framesAsked: 0 });
    const request = window.requestAnimationFrame;
    window.requestAnimationFrame = (callback) => {
      counted.framesAsked += 1;
      return request(callback);
    };
    Object.defineProperty(document, 'hidden', { configurable: true, value: true });
    document.dispatchEvent(new Event('visibilitychange'));
  });
  const count = () => page.evaluate(() => (window as CountedWindow).framesAsked);
  await untilRight(async () => {
    const before = await count();
    await page.waitForTimeout(1500);
    return (await count()) === before ? undefined : 'a hidden page asks for no frame';
  });
  const asked = (await count()) ?? Infinity;
  expectThat(asked <= LAST_FRAMES, `a hidden page stops at once, and does not ask for ${asked} frames`);
}

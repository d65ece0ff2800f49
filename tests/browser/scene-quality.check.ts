/*
 * Follows one airport scene through three states: normal, under load, and hidden. The settings
 * text tells when a resolution is in effect, and the canvas then confirms it. For the hidden
 * state, the check replaces the page's frame requests with a counter, and first waits for the
 * count to stand still before it judges the total.
 */
import { type CheckTools, changeDeviceSettings, expectThat, waitForExpectation } from './check';

export const name =
  'A scene shows its frame rate, lowers its resolution on a busy device, and draws nothing while hidden';

const MAX_LOAD = 3;

type CountedWindow = Window & { requestedFrames?: number };

/** A hidden page may still request a few frames, to show responses that were pending when it was hidden. */
const MAX_FRAMES_AFTER_HIDING = 10;

export async function run({ open }: CheckTools): Promise<void> {
  const page = await open('RCTP');
  const waitForSettingsText = (text: string) =>
    page.waitForFunction((wanted) => document.getElementById('display-runtime')?.textContent === wanted, text);
  // Awaited before the load changes, so that 0.75 later is a real drop from 1.5.
  await waitForSettingsText('自動 · 解析度倍率 1.5');
  await page.waitForFunction(() => /^\d+ FPS$/.test(document.getElementById('fps')?.textContent ?? ''));

  await changeDeviceSettings(page, { chosenLoad: MAX_LOAD });
  await waitForSettingsText('自動 · 解析度倍率 0.75');
  const ratio = await page.evaluate(() => {
    const canvas = document.querySelector<HTMLCanvasElement>('#viewport')!;
    // Drawn pixels per CSS pixel: a canvas 1200 wide on the page with 900 drawn pixels gives 0.75.
    return canvas.width / canvas.clientWidth;
  });
  expectThat(Math.abs(ratio - 0.75) < 0.01, 'the canvas has fewer pixels immediately');

  await page.evaluate(() => {
    const counted = Object.assign(window as CountedWindow, { requestedFrames: 0 });
    const request = window.requestAnimationFrame;
    // Installed before the page is told that it is hidden, so that requests made in response to
    // the event are counted too.
    window.requestAnimationFrame = (callback) => {
      counted.requestedFrames += 1;
      return request(callback);
    };
    // The browser does not really hide the page. This property shadows the document's own, and the
    // page learns of it through the event sent next.
    Object.defineProperty(document, 'hidden', { configurable: true, value: true });
    document.dispatchEvent(new Event('visibilitychange'));
  });
  const readFrameCount = () => page.evaluate(() => (window as CountedWindow).requestedFrames);
  await waitForExpectation(async () => {
    const before = await readFrameCount();
    await page.waitForTimeout(1500);
    // Two equal counts 1.5 s apart mean that requests have stopped.
    return (await readFrameCount()) === before ? undefined : 'a hidden page requests no frames';
  });
  // Standing still is not enough, since a page could stop late. A missing counter becomes Infinity
  // and fails.
  const frameCount = (await readFrameCount()) ?? Infinity;
  expectThat(
    frameCount <= MAX_FRAMES_AFTER_HIDING,
    `a page requests few frames after it was hidden, not ${frameCount}`,
  );
}

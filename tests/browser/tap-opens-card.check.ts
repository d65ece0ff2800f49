import type { Page } from 'playwright-core';
import { type CheckTools, expectThat, type OpenOptions, waitForFrames, waitUntilStill } from './check';

export const name =
  'A tap on a terminal opens its card and lets the camera follow it; a tap on empty ground closes the card';

const SIZE = { width: 1280, height: 800 };
const WINDOW_CENTRE = [SIZE.width / 2, SIZE.height / 2] as const;
// A point beyond the runway. Closer to the terminal, the label of a taxiing aircraft might take the tap.
const EMPTY_GROUND = [1150, 12] as const;

export const run = async (tools: CheckTools) => tapTerminal(await openWithTerminalInView(tools), tools);

export const openWithTerminalInView = ({ open }: CheckTools, moreOptions?: OpenOptions): Promise<Page> =>
  open('RCTP', {
    size: SIZE,
    beforeLoad: () => {
      globalThis.__hostView = 'T2';
    },
    ...moreOptions,
  });

export async function tapTerminal(page: Page, { optionalScreenshot }: CheckTools): Promise<void> {
  const detail = page.locator('.app-map-detail-shell');

  // Turns the underground view off. In it, the metro station below the terminal, or its label, would take the tap.
  await page.locator('#metro-xray').dispatchEvent('click');
  const roof = await page.evaluate(([x, y]) => {
    while (y < innerHeight && document.elementFromPoint(x, y)?.tagName !== 'CANVAS') y += 5;
    return [x, y + 15] as const;
  }, WINDOW_CENTRE);

  await page.mouse.move(...roof);
  await page.mouse.down();
  await page.mouse.move(roof[0] + 6, roof[1]);
  await page.mouse.up();
  await waitForFrames(page);
  expectThat(await detail.isHidden(), 'a press that moved selects nothing');

  await page.mouse.click(...roof);
  await detail.waitFor();
  const card = await detail.innerText();
  expectThat(card.includes('第二航廈') && card.includes('重建高度'), `the card describes the terminal, not ${card}`);
  await page.waitForFunction(() => document.getElementById('follow-target')?.textContent === '跟隨中 · 第二航廈');
  await optionalScreenshot(page, 'terminal-card');

  // While the camera still moves, the tap might hit a runway instead of empty ground.
  await waitUntilStill(page.locator('.map-label.selected'));
  await page.mouse.click(...EMPTY_GROUND);
  await detail.waitFor({ state: 'hidden' });
}

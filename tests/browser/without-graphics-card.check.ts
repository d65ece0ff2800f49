import type { Page } from 'playwright-core';
import { type CheckTools, expectThat } from './check';
import { openWithTerminalInView, tapTerminal } from './tap-opens-card.check';

/**
 * Simulated time to draw a frame, about as on a real computer without a graphics card. Checks skip the drawing, so
 * without this a frame would be done at once.
 */
const FRAME_MS = 300;
const MAX_OFFSET_PX = 2;
const MIN_MOVE_PX = 50;
const NARROW = { width: 700, height: 800 };

export async function openPage(tools: CheckTools): Promise<Page> {
  const page = await openWithTerminalInView(tools, { revealsMissingGraphicsCard: true });
  await page.evaluate(delayFrameCompletion, FRAME_MS);
  await page.evaluate(countShownFrames);
  return page;
}

export const checks = {
  'Without a graphics card, a tap on a terminal opens its card, and a tap on empty ground closes it': tapTerminal,
  'Without a graphics card, labels stay at their objects after the camera or the size of the window has changed':
    checkLabelPositions,
};

async function checkLabelPositions(page: Page): Promise<void> {
  async function clickAndWait(buttonId: string): Promise<void> {
    await page.evaluate(clickWhilePageIsDrawing, buttonId);
    await page.evaluate(waitForShownFrames, 3);
  }

  await clickAndWait('home-view');
  await page.evaluate(waitForShownFrames, 3); // the camera moves on for a moment
  const initialPositions = await page.evaluate(readLabelPositions);
  const measureMovePx = async () => findLargestMove(initialPositions, await page.evaluate(readLabelPositions));

  await clickAndWait('orbit-left');
  expectThat((await measureMovePx()) > MIN_MOVE_PX, 'labels move when the camera turns');
  await clickAndWait('orbit-right');
  const offsetAfterTurnsPx = await measureMovePx();
  expectThat(
    offsetAfterTurnsPx < MAX_OFFSET_PX,
    `after turning back, all labels are where they were, not ${offsetAfterTurnsPx} px away`,
  );

  const size = page.viewportSize()!;
  for (const windowSize of [NARROW, size]) {
    await page.setViewportSize(windowSize);
    await page.evaluate(waitForShownFrames, 3);
  }
  const offsetAfterResizesPx = await measureMovePx();
  expectThat(
    offsetAfterResizesPx < MAX_OFFSET_PX,
    `in a window of the old size, all labels are where they were, not ${offsetAfterResizesPx} px away`,
  );
}

type Position = readonly [x: number, y: number];
type LabelPositions = Record<string, Position>;

/**
 * Returns the largest distance by which a label has moved, in pixels. Leaves out labels that were hidden by another
 * label before or after the move.
 */
function findLargestMove(before: LabelPositions, after: LabelPositions): number {
  const commonNames = Object.keys(before).filter((name) => after[name]);
  expectThat(
    commonNames.length > 1,
    `some labels are visible both before and after the change: ${Object.keys(before)}; ${Object.keys(after)}`,
  );
  const distances = commonNames.map((name) => {
    const [oldX, oldY] = before[name]!;
    const [newX, newY] = after[name]!;
    return Math.hypot(newX - oldX, newY - oldY);
  });
  return Math.max(...distances);
}

// ── These functions run in the page ──

/** Lets the graphics card report each frame as done only after `frameMs`. */
function delayFrameCompletion(frameMs: number): void {
  const context = WebGL2RenderingContext.prototype;
  const { fenceSync, getSyncParameter } = context;
  const frameDoneAt = new WeakMap<WebGLSync, number>();
  context.fenceSync = function (...fenceArguments) {
    const sync = fenceSync.apply(this, fenceArguments);
    if (sync) frameDoneAt.set(sync, performance.now() + frameMs);
    return sync;
  };
  context.getSyncParameter = function (sync, name) {
    const isDrawing = performance.now() < (frameDoneAt.get(sync) ?? 0);
    return isDrawing ? this.UNSIGNALED : getSyncParameter.call(this, sync, name);
  };
}

type CountingWindow = Window & { shownFrameCount: number };

/** Counts the frames that the page shows. It draws each offscreen, and then copies it to the canvas. */
function countShownFrames(): void {
  const countingWindow = Object.assign(window, { shownFrameCount: 0 }) as CountingWindow;
  const context = WebGL2RenderingContext.prototype;
  const { blitFramebuffer: copyToCanvas } = context;
  context.blitFramebuffer = function (...box) {
    countingWindow.shownFrameCount += 1;
    copyToCanvas.apply(this, box);
  };
}

async function waitForShownFrames(count: number): Promise<void> {
  const countingWindow = window as unknown as CountingWindow;
  const lastFrame = countingWindow.shownFrameCount + count;
  while (countingWindow.shownFrameCount < lastFrame) await new Promise(requestAnimationFrame);
}

/**
 * Clicks a button while the page is drawing. The page begins to draw in the first animation frame after it has shown a
 * picture, and `delayFrameCompletion` spreads the drawing over many animation frames. So it is still
 * drawing two frames later.
 */
async function clickWhilePageIsDrawing(id: string): Promise<void> {
  const countingWindow = window as unknown as CountingWindow;
  const lastFrame = countingWindow.shownFrameCount;
  while (countingWindow.shownFrameCount === lastFrame) await new Promise(requestAnimationFrame);
  for (let frame = 0; frame < 2; frame += 1) await new Promise(requestAnimationFrame);
  document.getElementById(id)!.click();
}

function readLabelPositions(): LabelPositions {
  const positions: LabelPositions = {};
  for (const { textContent, style } of document.querySelectorAll<HTMLElement>('.map-label:is(.runway, .building)')) {
    if (style.display === 'flex')
      positions[textContent!] = [Number.parseFloat(style.left), Number.parseFloat(style.top)];
  }
  return positions;
}

import type { Page } from 'playwright-core';
import { type CheckTools, expectThat } from './check';
import { openAtTerminal, tapTerminal } from './tap-opens-card.check';

/**
 * Time to draw a frame, about as on a real computer without a graphics card. In checks nothing is drawn, so a frame
 * would be done at once.
 */
const PICTURE_MS = 300;
const SAME_PLACE_PX = 2;
const MIN_TURN_PX = 50;
const NARROW = { width: 700, height: 800 };

export async function openPage(tools: CheckTools): Promise<Page> {
  const page = await openAtTerminal(tools, { isInSoftware: true });
  await page.evaluate(drawSlowly, PICTURE_MS);
  return page;
}

export const checks = {
  'Without a graphics card, a tap on a terminal tells about it, and a tap beside everything closes the card':
    tapTerminal,
  'Without a graphics card, names stand where the picture has them after a camera button and a change of the window':
    namesFollow,
};

async function namesFollow(page: Page): Promise<void> {
  await page.evaluate(pressWhileDrawing, 'home-view');
  await page.evaluate('picturesPass(3)'); // the camera still moves for a moment
  const before = await page.evaluate(readNames);
  const movedPx = async () => farthest(before, await page.evaluate(readNames));

  await page.evaluate(pressWhileDrawing, 'orbit-left');
  expectThat((await movedPx()) > MIN_TURN_PX, 'names turn with the view');
  await page.evaluate(pressWhileDrawing, 'orbit-right');
  const turnedPx = await movedPx();
  expectThat(turnedPx < SAME_PLACE_PX, `who turns back finds all names where they were, not ${turnedPx} px away`);

  const size = page.viewportSize()!;
  for (const next of [NARROW, size]) {
    await page.setViewportSize(next);
    await page.evaluate('picturesPass(3)');
  }
  const resizedPx = await movedPx();
  expectThat(resizedPx < SAME_PLACE_PX, `a window of the old size has them there, too, not ${resizedPx} px away`);
}

type Place = readonly [x: number, y: number];
type Names = Record<string, Place>;

/**
 * Returns the largest distance by which a label has moved, in pixels. Labels that moving ones hide at one of the two
 * moments are left out.
 */
function farthest(before: Names, after: Names): number {
  const both = Object.keys(before).filter((name) => after[name]);
  expectThat(both.length > 1, `some names are seen before and after: ${Object.keys(before)}; ${Object.keys(after)}`);
  return Math.max(
    ...both.map((name) => Math.hypot(before[name]![0] - after[name]![0], before[name]![1] - after[name]![1])),
  );
}

// ── These functions run in the page ──

type SlowWindow = Window & { picturesPass(count: number): Promise<void> };

function drawSlowly(pictureMs: number): void {
  const context = WebGL2RenderingContext.prototype;
  const { fenceSync, getSyncParameter, blitFramebuffer } = context;
  const doneAt = new WeakMap<WebGLSync, number>();
  context.fenceSync = function (...asked) {
    const sync = fenceSync.apply(this, asked);
    if (sync) doneAt.set(sync, performance.now() + pictureMs);
    return sync;
  };
  context.getSyncParameter = function (sync, name) {
    return performance.now() < (doneAt.get(sync) ?? 0) ? this.UNSIGNALED : getSyncParameter.call(this, sync, name);
  };
  let shown = 0;
  context.blitFramebuffer = function (...box) {
    shown += 1;
    blitFramebuffer.apply(this, box);
  };
  Object.assign(window, {
    async picturesPass(count) {
      const last = shown + count;
      while (shown < last) await new Promise(requestAnimationFrame);
    },
  } satisfies Partial<SlowWindow>);
}

async function pressWhileDrawing(id: string): Promise<void> {
  const { picturesPass } = window as unknown as SlowWindow;
  await picturesPass(1);
  for (let frame = 0; frame < 2; frame += 1) await new Promise(requestAnimationFrame); // then the next frame has begun
  document.getElementById(id)!.click();
  await picturesPass(3);
}

function readNames(): Names {
  const names: Names = {};
  for (const { textContent, style } of document.querySelectorAll<HTMLElement>('.map-label:is(.runway, .building)')) {
    if (style.display === 'flex') names[textContent!] = [Number.parseFloat(style.left), Number.parseFloat(style.top)];
  }
  return names;
}

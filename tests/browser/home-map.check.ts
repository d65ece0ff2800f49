/*
 * Checks the island map in three pages: a phone by day, a page whose night image fails to load,
 * and a wide window at night. Label widths are measured in screen pixels, so they can be compared
 * before and after the map moves. Paintings are counted through a wrapper around the canvas
 * function that creates linear gradients, which has to be installed before the page draws.
 */
import type { Page } from 'playwright-core';
import { type CheckTools, expectThat, waitForExpectation } from './check';

export const name = 'The island map shows aircraft and labels of constant size, and is painted once for each light';

/**
 * Turns a number of gradients into a number of paintings; it must change if the painting code uses
 * more linear gradients.
 */
const GRADIENTS_PER_PAINTING = 1;

export async function run({ open, optionalScreenshot }: CheckTools): Promise<void> {
  const phone = await open('/#map', { size: { width: 412, height: 915 }, beforeLoad: countGradients });
  await waitForMap(phone);
  await optionalScreenshot(phone, 'map-phone');
  await expectFourLabelsOfWidth(phone, { minWidthPx: 110, maxWidthPx: 134 });
  // The baseline is taken after the map is ready and labelled, so the first painting is already
  // included.
  const gradientCount = await readGradientCount(phone);
  await phone.setViewportSize({ width: 412, height: 880 });
  // Changes the map's scale as well as its position, so labels keep their width only if they are
  // resized to match.
  await phone.evaluate(() => document.getElementById('island-picture')?.setAttribute('viewBox', '100 100 300 500'));
  // Waiting for the labels gives the page time to react to the move before the gradients are
  // counted again.
  await expectFourLabelsOfWidth(phone, { minWidthPx: 110, maxWidthPx: 134 });
  expectThat((await readGradientCount(phone)) === gradientCount, 'a map that moves is not painted again');
  await phone.evaluate(() => document.documentElement.style.setProperty('--ocean-bg', '#112233'));
  // Waits for any increase first; the exact comparison after it then catches a second painting
  // that has already happened.
  await phone.waitForFunction((before) => globalThis.gradientCount > before, gradientCount);
  expectThat(
    (await readGradientCount(phone)) === gradientCount + GRADIENTS_PER_PAINTING,
    'a change of the light paints it once',
  );
  expectThat(
    await phone.evaluate(() => {
      // These are the canvas's own pixels, not its CSS size. A canvas of 824 by 1760 has 1,450,240
      // and passes, while 1236 by 2640 has 3,263,040 and fails.
      const { width, height } = document.getElementById('app-home-relief') as HTMLCanvasElement;
      return width * height <= 2_000_000;
    }),
    'its canvas stays small',
  );

  const pageWithoutImage = await open('/#map', {
    beforeLoad: failNightImageRequests,
    expectedErrors: /regional-night|vector layers/,
  });
  await pageWithoutImage.waitForSelector('html[data-app-home-relief="fallback"]', { state: 'attached' });
  expectThat(
    await pageWithoutImage.locator('.coastline').isVisible(),
    'if an image is missing, the vector map is shown',
  );

  const night = await open('/#map', { size: { width: 1440, height: 900 }, simulation: { hour: 22 } });
  expectThat(await night.evaluate(() => document.documentElement.dataset['mapPhase'] === 'night'), 'it is night');
  await waitForMap(night);
  await expectFourLabelsOfWidth(night, { minWidthPx: 140, maxWidthPx: 164 });
  await optionalScreenshot(night, 'map-night');
}

async function waitForMap(page: Page): Promise<void> {
  await page.waitForSelector('html[data-home-transition="ready"][data-app-home-relief="ready"]', { state: 'attached' });
  await page.waitForSelector('.island-plane', { state: 'attached' });
}

type WidthLimits = { minWidthPx: number; maxWidthPx: number };

/**
 * Measures and counts in the same attempt, since labels can change while the map settles. Limits
 * of 110 and 134 accept 109 to 135 px, which allows for rounding.
 */
async function expectFourLabelsOfWidth(page: Page, { minWidthPx, maxWidthPx }: WidthLimits): Promise<void> {
  await waitForExpectation(async () => {
    // The matrix entry "a" is the horizontal scale from SVG units to screen pixels. A box 60 units
    // wide at scale 2 is 120 px wide.
    const widths = await page.evaluate(() =>
      [...document.querySelectorAll(':not(.is-card-current) > .airport-label-bg')].map(
        (box) => (box as SVGGraphicsElement).getScreenCTM()!.a * Number(box.getAttribute('width')),
      ),
    );
    // this tag replaces the label of the airport whose card is in front
    const visibleTags = await page.locator('#airport-map-tag:visible').count();
    if (widths.length + visibleTags !== 4) return `four airports have labels, not ${widths.length} + ${visibleTags}`;
    const wrongWidths = widths.filter((width) => width < minWidthPx - 1 || width > maxWidthPx + 1);
    return wrongWidths.length
      ? `labels are ${minWidthPx} to ${maxWidthPx} px wide, not ${wrongWidths.join(', ')} px`
      : undefined;
  });
}

declare global {
  // TypeScript adds a global to the type of globalThis only if it is declared with var.
  var gradientCount: number;
}
const readGradientCount = (page: Page) => page.evaluate(() => globalThis.gradientCount);

/** Counts the gradients that the page creates, which shows how often the map is painted. */
function countGradients(): void {
  globalThis.gradientCount = 0;
  const { prototype } = CanvasRenderingContext2D;
  const createGradient = prototype.createLinearGradient;
  // A regular function, because the canvas context arrives as "this" and the original method needs
  // it.
  prototype.createLinearGradient = function (...ends) {
    globalThis.gradientCount += 1;
    return createGradient.apply(this, ends);
  };
}

function failNightImageRequests(): void {
  // The original is kept before the replacement, which would otherwise call itself for all other
  // addresses.
  const fetchOriginal = globalThis.fetch.bind(globalThis);
  globalThis.fetch = (address, options) =>
    String(address).includes('regional-night')
      ? Promise.resolve(new Response('', { status: 404 }))
      : fetchOriginal(address, options);
}

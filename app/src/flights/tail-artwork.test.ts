// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { morphHTML } from '../runtime/page/morph-html';
import { tailBadgeMarkup } from './airline-brands';
import { airlineBrands } from './brand-table';
import { createFinImageCache, findTailShape, observeTailArtwork } from './tail-artwork';

const SIZE = 100;

/** Draws a test picture from rows with a left end, a right end and a colour. */
function draw(rows: Record<number, [left: number, right: number, rgb?: number[], alpha?: number]>): Uint8ClampedArray {
  const pixels = new Uint8ClampedArray(SIZE * SIZE * 4);
  for (const [y, [left, right, rgb = [200, 16, 16], alpha = 255]] of Object.entries(rows))
    for (let x = left; x <= right; x++) pixels.set([...rgb, alpha], (Number(y) * SIZE + x) * 4);
  return pixels;
}

test('finds the tail where the picture is opaque and wide, and its most frequent colour', () => {
  const blue = [0, 32, 255];
  expect(
    findTailShape(
      draw({
        5: [10, 90, blue, 180], // Almost transparent
        10: [40, 48], // Only 8 pixels wide, like an aerial
        20: [50, 90, [10, 33, 250]],
        21: [45, 85, blue],
        22: [20, 60],
        23: [15, 55, blue],
      }),
      SIZE,
    ),
  ).toEqual({ left: 15, top: 20, right: 90, bottom: 23, colour: 'rgb(0 34 255)', mirrored: false });
  expect(findTailShape(draw({ 1: [0, 8], 2: [3, 11] }), SIZE)).toBeUndefined();
});

test('mirrors a tail that leans to the left', () => {
  const lean = (shift: number) => findTailShape(draw({ 1: [10, 30], 2: [10 + shift, 30 + shift] }), SIZE)?.mirrored;
  expect([lean(20), lean(21), lean(-10)]).toEqual([false, true, false]);
});

const paint = vi.fn(async (address: string) => `fin:${address}`);
const settle = () => new Promise((done) => setTimeout(done));
const sources = () => [...document.querySelectorAll('img.tail-artwork')].map((image) => image.getAttribute('src'));

let stop = () => {};

beforeEach(() => {
  paint.mockClear();
  document.body.innerHTML = '';
});
afterEach(() => stop());

test("creates each airline's fin once, and none again when the list is updated", async () => {
  stop = observeTailArtwork({ prepare: createFinImageCache(paint) });
  const airlines = airlineBrands.filter(({ tail }) => tail).slice(0, 20);
  const list = document.body.appendChild(document.createElement('div'));
  const render = (minute: number) =>
    morphHTML(
      list,
      Array.from({ length: 200 }, (_, row) => {
        const code = `${airlines[row % 20].iata}${row}`;
        return `<button data-flight="${code}">${tailBadgeMarkup({ code })}${minute}</button>`;
      }).join(''),
    );
  render(1);
  await settle();
  expect(paint).toHaveBeenCalledTimes(20);
  render(2);
  await settle();
  expect(paint).toHaveBeenCalledTimes(20);
  expect(sources().filter((source) => source?.startsWith('fin:'))).toHaveLength(200);
});

test('keeps an image that is already prepared, cannot be read or was changed in the meantime', async () => {
  stop = observeTailArtwork({
    prepare: async (address) => (address === 'broken' ? Promise.reject(new Error('no picture')) : paint(address)),
  });
  const image = (source: string, prepared = false) =>
    `<img class="tail-artwork" data-tail-prepared="${prepared}" src="${source}">`;
  document.body.innerHTML = image('done', true) + image('broken') + image('old');
  await Promise.resolve(); // The observer has already started with "old".
  document.querySelectorAll('img')[2].setAttribute('src', 'new');
  await settle();
  expect(sources()).toEqual(['done', 'broken', 'fin:new']);
});

test('removes the oldest of 150 fins from the cache', () => {
  const prepare = createFinImageCache(paint);
  for (let i = 0; i <= 150; i++) prepare(`${i}`);
  prepare('1');
  expect(paint).toHaveBeenCalledTimes(151);
  prepare('0');
  expect(paint).toHaveBeenCalledTimes(152);
});

import { expect, test } from 'vitest';
import { containsBox, overviewBox, zoomBox } from './boxes';

const EXTENT = { x: -1848, y: -2025, width: 4900, height: 4500 };
const PHONE = { carouselHeight: 160, focusLift: 36, northY: 41.38 };

test.each([
  [
    'a phone with cards',
    { width: 390, height: 700 },
    PHONE,
    { x: 0, y: -51.94, width: 720, height: (720 * 700) / 390 },
  ],
  [
    'a desktop with its side column',
    { width: 1440, height: 900 },
    {},
    { x: -126.27, y: -36.8, width: 1344, height: 840 },
  ],
])('fits the overview to %s', (_case, size, options, expected) => {
  const box = overviewBox(size, EXTENT, options)!;
  for (const [side, value] of Object.entries(expected)) expect(box[side as keyof typeof box]).toBeCloseTo(value, 1);
});

test('moves the island up, but keeps the northernmost airport visible', () => {
  const low = { width: 700, height: 420 };
  const box = overviewBox(low, EXTENT, { ...PHONE, northY: 60 })!;
  expect(((60 - box.y) * low.height) / box.height).toBeGreaterThanOrEqual(11.99);
});

test('keeps every box inside the map, and returns null without a size', () => {
  for (const size of [
    { width: 5000, height: 200 },
    { width: 200, height: 5000 },
    { width: 1300, height: 100 },
  ])
    expect(containsBox(EXTENT, overviewBox(size, EXTENT, PHONE)!)).toBe(true);
  expect(overviewBox({ width: 0, height: 700 }, EXTENT)).toBeNull();
  const corner = zoomBox({ x: 2000, y: 2000, width: 900, height: 400 }, 0.5, { x: 3052, y: 2475 }, EXTENT);
  expect(corner).toEqual({ x: 2602, y: 2275, width: 450, height: 200 });
});

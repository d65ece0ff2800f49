/*
 * Checks how the display mode, detail level and canvas size determine the render settings, and how
 * hardware is mapped to a level.
 */
import { expect, test } from 'vitest';
import { deviceLevelOf, renderProfileFor } from './render-profile';

/**
 * Two million CSS pixels, so the limit of level 0 allows a ratio of exactly 1, just below that
 * level's own 1.1.
 */
const SCREEN = { pixelRatio: 3, width: 2000, height: 1000 };

test('the pixel ratio respects the maximum number of pixels, but labels stay legible', () => {
  expect(renderProfileFor('auto', { ...SCREEN, level: 0 })).toMatchObject({ pixelRatio: 1, maxPixels: 2_000_000 });
  // Level 3 would give 0.6, but the minimum of 0.75 wins, and `maxPixels` rises from 850,000 to
  // 1,125,000 to match.
  expect(renderProfileFor('auto', { ...SCREEN, level: 3, coarse: true })).toMatchObject({
    pixelRatio: 0.75,
    maxPixels: 2000 * 1000 * 0.75 ** 2,
  });
  // The minimum never raises the ratio above the device's own.
  expect(renderProfileFor('auto', { ...SCREEN, pixelRatio: 0.5, level: 3 }).pixelRatio).toBe(0.5);
  // without a canvas size, the number of pixels is not limited
  expect(renderProfileFor('auto', { pixelRatio: 3, level: 0 }).pixelRatio).toBe(1.1);
  const best = renderProfileFor('quality', { pixelRatio: 3, width: 4000, height: 3000 });
  expect(best).toMatchObject({ pixelRatio: 3, detailCulling: false });
});

test.each([
  [7, 3],
  [-1, 0],
  [1.9, 1],
  [Number.NaN, 0],
])('level %d counts as %d', (given, level) => {
  expect(renderProfileFor('auto', { level: given })).toEqual(renderProfileFor('auto', { level }));
});

// Threads and memory must both suffice: 16 threads with unknown memory still give level 2.
test.each([
  { hardwareConcurrency: 12, deviceMemory: 8, coarse: false, level: 0 },
  { hardwareConcurrency: 12, deviceMemory: 8, coarse: true, level: 1 },
  { hardwareConcurrency: 8, deviceMemory: 4, coarse: false, level: 1 },
  { hardwareConcurrency: 8, deviceMemory: 4, coarse: true, level: 2 },
  { hardwareConcurrency: 16, coarse: false, level: 2 },
])('a device with $hardwareConcurrency threads, $deviceMemory GB, coarse $coarse is of level $level', (device) => {
  expect(deviceLevelOf(device)).toBe(device.level);
});

/*
 * Checks which points `simplifyRoadPath` keeps with its default limits, 0.05 in plan and 0.01 in
 * height.
 */
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { simplifyRoadPath } from './courses';

test('keeps the ends of a road, its bends, and points where it would leave the ground', () => {
  const points = [0, 20, 40, 60, 80, 100].map((x): PlanPoint => [x, 0]);
  const cornersOf = (heights: number[], bend = 0) =>
    simplifyRoadPath({ points: points.map(([x], i): PlanPoint => [x, i === 2 ? bend : 0]), heights }, 8).points.map(
      ([x]) => x,
    );
  expect(cornersOf([0, 1, 2, 3, 4, 5])).toEqual([0, 100]);
  expect(cornersOf([0, 1, 2, 3, 4, 5], 0.5)).toEqual([0, 20, 40, 60, 100]);
  // Once 60 is kept, leaving out 40 would be wrong by 0.02 and leaving out 80 by 0.015, both above
  // 0.01. The stretch from 0 to 40 is then level, so 20 goes.
  expect(cornersOf([0, 0, 0, 0.03, 0, 0])).toEqual([0, 40, 60, 80, 100]);
});

test('keeps the points next to a bend on a slope, where the edges would sink into the ground', () => {
  const points = [0, 20, 40, 60, 80].map((x): PlanPoint => (x > 40 ? [40, x - 40] : [x, 0]));
  const kept = (slope: number) =>
    simplifyRoadPath({ points, heights: points.map((_, i) => 20 * i * slope) }, 8).points.length;
  expect([kept(0), kept(0.1)]).toEqual([3, 5]);
});

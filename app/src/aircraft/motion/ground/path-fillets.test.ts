import { expect, test } from 'vitest';
import type { PlanPoint, Polyline } from '../../../core/plan';
import { backProjectOntoLine, filletPolyline, taxiTurnRadius } from './path-fillets';

test('a right angle becomes a true arc, smaller where a leg is short', () => {
  for (const { leg, radius } of [
    { leg: 100, radius: 24 },
    { leg: 20, radius: 9 },
  ]) {
    const line = filletPolyline([
      [0, 0],
      [leg, 0],
      [leg, 100],
    ])!;
    const center = [leg - radius, radius];
    const arc = line.filter(([x, z]) => x > center[0] - 1e-6 && z < center[1] + 1e-6);
    expect(arc).toHaveLength(46);
    for (const [x, z] of arc) expect(Math.hypot(x - center[0], z - center[1])).toBeCloseTo(radius, 6);
    const steps = line.slice(1).map(([x, z], index) => Math.hypot(x - line[index][0], z - line[index][1]));
    expect(Math.max(...steps)).toBeLessThanOrEqual(2 + 1e-9);
    expect([line[0], line.at(-1)]).toEqual([
      [0, 0],
      [leg, 100],
    ]);
  }
});

test.each<{ name: string; points: (PlanPoint | null)[]; line: Polyline | null }>([
  { name: 'nothing', points: [], line: [] },
  {
    name: 'one place twice',
    points: [
      [3, 4],
      [3.005, 4],
    ],
    line: [[3, 4]],
  },
  {
    name: 'a straight with repeats',
    points: [
      [0, 0],
      [1, 0],
      [1, 0],
      [3, 0],
      [4, 0],
    ],
    line: [
      [0, 0],
      [2, 0],
      [4, 0],
    ],
  },
  {
    name: 'a way back',
    points: [
      [0, 0],
      [50, 0],
      [10, 0],
    ],
    line: null,
  },
  {
    name: 'a turn of 172°',
    points: [
      [0, 0],
      [50, 0],
      [0, 7],
    ],
    line: null,
  },
  {
    name: 'a place that is none',
    points: [
      [0, 0],
      [50, Number.NaN],
    ],
    line: null,
  },
  { name: 'a missing place', points: [[0, 0], null], line: null },
])('$name', ({ points, line }) => {
  expect(filletPolyline(points)).toEqual(line);
});

test('aircraft turn by their length, within what taxiways allow', () => {
  expect([20, 60, 80, undefined].map(taxiTurnRadius)).toEqual([18, 33, 42, expect.closeTo(24.2)]);
});

test.each<{ name: string; a: PlanPoint; b: PlanPoint; meets: PlanPoint | null }>([
  { name: 'a turn-off at 45°', a: [50, 30], b: [80, 60], meets: [20, 0] },
  { name: 'a leg that begins on the line', a: [50, 0.04], b: [80, 0.04], meets: [50, 0.04] },
  { name: 'a leg beside the line', a: [50, 30], b: [80, 30], meets: null },
  { name: 'a leg that leads onto the line', a: [50, 30], b: [30, 10], meets: null },
  { name: 'a turn-off too far away', a: [400, 30], b: [430, 32], meets: null },
  { name: 'no leg', a: [50, 30], b: [50, 30], meets: null },
])('$name', ({ a, b, meets }) => {
  expect(backProjectOntoLine([0, 0], [1, 0], a, b)).toEqual(
    meets && [expect.closeTo(meets[0]), expect.closeTo(meets[1])],
  );
});

import { expect, test } from 'vitest';
import type { PlanPoint } from '../../core/plan';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import { createApronTest } from './apron-test';

const square = (from: number, to: number): PlanPoint[] => [
  [from, from],
  [to, from],
  [to, to],
  [from, to],
];
const isOnApron = createApronTest({
  aprons: [{ points: square(0, 100) }, { points: square(200, 300) }],
  taxiways: [
    {
      id: 'a',
      width: 23,
      points: [
        [10, 0],
        [10, 50],
      ],
    },
  ],
  features: [
    {
      id: 'runway',
      kind: 'runway',
      width: 60,
      points: [
        [250, 150],
        [250, 350],
      ],
    } as unknown as SceneFeature,
  ],
});

test.each([
  ['on an apron', 60, 60, true],
  ['beside every apron', 150, 150, false],
  ['close to a taxiway', 22.4, 30, false],
  ['clear of it', 22.6, 30, true],
  ['beyond its end', 10, 51, true],
  ['on a runway', 240, 250, false],
  ['on the second apron, clear of the runway', 285, 250, true],
])('%s', (_, x, z, expected) => {
  expect(isOnApron([x, 5, z])).toBe(expected);
});

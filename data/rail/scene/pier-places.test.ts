/*
 * Runs the pier finder on a straight 100 m track with one road close to the regular pier position
 * at 42 m.
 */
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../app/src/core/plan';
import { createPierFinder } from './pier-places';

// Clearance is 6 / 2 + 2 = 5 m, so the crossing road rejects 42, 45 and 39; parallel roads need
// only 3.3 m, which 51 meets with about 4.1 m.
test.each<[string, from: PlanPoint, to: PlanPoint, piers: number[]]>([
  ['beside a road that it crosses', [42, -50], [42, 50], [0, 48, 84]],
  ['beside a carriageway that runs along', [0, 4], [100, 4], [0, 42, 84]],
  ['beyond the end of a lane below the track', [30, 1], [47, 1], [0, 51, 84]],
])('places a pier %s', (_, from, to, piers) => {
  const plan = createPierFinder([{ points: [from, to], width: 6 }], 3.3);
  expect(
    plan(
      [
        [0, 0],
        [100, 0],
      ],
      42,
    ),
  ).toEqual(piers);
});

/*
 * Checks that heading decides between two parts of a route that pass 1 m apart.
 */
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../core/plan';
import { findLikeliestPosition } from './route-position';

test('a coach that is reported at a turn is matched to the turn, not to the other place where its route passes', () => {
  const route: PlanPoint[] = [
    [-200, 0],
    [200, 0],
    [200, 300],
    [0, 300],
    [0, 1],
    [200, 1],
  ];
  const { distance } = findLikeliestPosition(route, [1, 0.3], [0.5, -0.9], []);
  // The corner at [0, 1] lies at 400 + 300 + 200 + 299 = 1199 m, the other place at about 201 m.
  expect(Math.abs(distance - 1199)).toBeLessThan(5);
});

import { expect, test } from 'vitest';
import type { PlanPoint } from '../../core/plan';
import { findLikeliestPassage } from './passages';

test('a coach that is reported at a turn is matched to the turn, not to the other passage of its route', () => {
  const route: PlanPoint[] = [
    [-200, 0],
    [200, 0],
    [200, 300],
    [0, 300],
    [0, 1],
    [200, 1],
  ];
  const { along } = findLikeliestPassage(route, [1, 0.3], [0.5, -0.9], []);
  expect(Math.abs(along - 1199)).toBeLessThan(5);
});

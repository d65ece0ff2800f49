/*
 * Builds small road networks from coordinate strings and checks where the ramp beside a raised
 * bridge comes down to the ground.
 */
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../app/src/core/plan';
import { raiseViaducts } from './road-levels';

const road = (id: string, line: string, bridge = false) => ({
  id,
  bridge,
  points: line.split(' ').map((point) => point.split(',').map(Number) as unknown as PlanPoint),
});

// A junction counts only if both lines list the same point, such as 190,0. At 90 m it ends the
// ramp; at 30 m it is nearer than the minimum of about 68 m.
test.each([
  ['falls at 6 % over 122 m where nothing meets it', '100,0 400,0', [], 122],
  ['ends before a junction with a road on the ground', '100,0 190,0 400,0', ['190,-50 190,0 190,50'], 90],
  ['goes on over a junction that is too near', '100,0 130,0 400,0', ['130,-50 130,0 130,50'], 122],
])('a ramp %s', (_, line, others, footM) => {
  const roads = [
    road('bridge', '0,0 100,0', true),
    road('below', '50,-50 50,50'),
    road('ramp', line),
    ...others.map((other) => road('other', other)),
  ];
  const ramp = raiseViaducts(roads).find(({ id }) => id === 'ramp')!;
  const raised = ramp.points.filter((_, i) => ramp.elevations![i] > 0).map(([x]) => x - 100);
  expect(ramp.elevations![0]).toBe(6.5);
  expect(ramp.elevations![1]).toBe(6.5); // still within the width of the road that it meets
  // The last 7 m are level and points are 6 m apart, so for 122 the last raised one is at 114.
  expect(Math.max(...raised)).toBeLessThan(footM - 6);
  expect(Math.max(...raised)).toBeGreaterThan(footM - 14);
});

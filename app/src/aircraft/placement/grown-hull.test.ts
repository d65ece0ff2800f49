import { expect, test } from 'vitest';
import { aircraftFootprint } from './footprints';
import { grownHull, grownOutline } from './grown-hull';

const area = (ring: readonly (readonly number[])[]) =>
  ring.reduce((sum, [x, y], index) => {
    const [nextX, nextY] = ring[(index + 1) % ring.length];
    return sum + (x * nextY - nextX * y) / 2;
  }, 0);
const CIRCLE_AREA = 3; // of twelve corners at a distance of 1

test.each<{ name: string; points: [number, number][]; expected: number }>([
  { name: 'one place', points: [[3, 4]], expected: CIRCLE_AREA * 4 },
  {
    name: 'a line with a repeat',
    points: [
      [0, 0],
      [5, 0],
      [10, 0],
      [10, 0],
    ],
    expected: CIRCLE_AREA * 4 + 10 * 4,
  },
  {
    name: 'a square with a dent, clockwise',
    points: [
      [0, 0],
      [0, 10],
      [5, 6],
      [10, 10],
      [10, 0],
    ],
    expected: 100 + CIRCLE_AREA * 4 + 4 * 10 * 2,
  },
  {
    name: 'a slanted triangle',
    points: [
      [1, 1],
      [9, 2],
      [4, 7],
    ],
    expected: Number.NaN,
  },
])('$name grows by its margin', ({ points, expected }) => {
  const outline = grownHull(points, 2);
  if (Number.isFinite(expected)) expect(area(outline)).toBeCloseTo(expected);
  // The circle around each corner lies inside the outline and touches it.
  for (let step = 0; step < 12; step++) {
    const angle = (step * Math.PI) / 6;
    const reach = ([x, y]: readonly number[]) => x * Math.cos(angle) + y * Math.sin(angle);
    expect(Math.max(...outline.map(reach))).toBeCloseTo(Math.max(...points.map(reach)) + 2);
  }
  for (const [index, [x, y]] of outline.entries()) {
    const [nextX, nextY] = outline[(index + 1) % outline.length];
    const [lastX, lastY] = outline[(index + 2) % outline.length];
    expect((nextX - x) * (lastY - nextY) - (nextY - y) * (lastX - nextX)).toBeGreaterThan(0);
  }
});

test('gives an outline the same result as its corners alone, at every heading of an aircraft', () => {
  for (let step = 0; step < 24; step++) {
    const angle = (step * Math.PI) / 12;
    const { parts } = aircraftFootprint('A388', [500, -80], [Math.cos(angle), Math.sin(angle)]);
    for (const { polygon } of parts) {
      for (const ring of [polygon, [...polygon].reverse()]) {
        const outline = grownOutline(ring, 3);
        const corners = grownHull(ring, 3);
        expect(outline[0]).toEqual(corners[0].map((value) => expect.closeTo(value, 6)));
        expect(area(outline)).toBeCloseTo(area(corners), 6);
      }
    }
  }
});

/*
 * Checks the footprint helpers with a unit square in both ring directions, because plans may run
 * either way. The block test recomputes each triangle's direction from its corners and compares it
 * with the stored normals, so a wrong index order fails even if the normals are right.
 */
import { expect, test } from 'vitest';
import { type PlanPoint, signedArea } from '../../../core/plan';
import { buildPrismGeometry, findBuildingFrontEdge, footprintArea, simplifyFootprint } from './footprints';

const SQUARE: PlanPoint[] = [
  [0, 0],
  [1, 0],
  [1, 1],
  [0, 1],
];
const REVERSED = SQUARE.toReversed();

test('area and front do not depend on the direction of the ring', () => {
  expect([SQUARE, REVERSED, []].map(signedArea)).toEqual([1, -1, 0]);
  expect(footprintArea(REVERSED)).toBe(1);
  expect(findBuildingFrontEdge({ id: 'A', points: SQUARE })).toMatchObject({
    length: 1,
    point: [0.5, 0],
    normal: [0, -1],
  });
  expect(findBuildingFrontEdge({ id: 'A', points: REVERSED })!.normal[1]).toBe(1);
  expect(findBuildingFrontEdge({ id: 'A', points: [] })).toBeNull();
});

test('removes points on straight walls and keeps notches', () => {
  // The second point lies 0.2 m off the line between its neighbours. The tolerance for about 6010
  // m² is capped at 2 m, so the point goes.
  const hall: PlanPoint[] = [
    [0, 0],
    [50, -0.2],
    [100, 0],
    [100, 60],
    [0, 60],
  ];
  expect(simplifyFootprint(hall)).toEqual([
    [0, 0],
    [100, 0],
    [100, 60],
    [0, 60],
  ]);
  // This point is just 1 m off the line, also within tolerance, but it bends inwards, and concave
  // corners stay.
  const notched = hall.with(1, [50, 1]);
  expect(simplifyFootprint(notched)).toEqual(notched);
  // `toBe` checks identity: rings of up to four points come back as the same array.
  expect(simplifyFootprint(SQUARE)).toBe(SQUARE);
});

test.each([
  ['clockwise', SQUARE],
  ['counter-clockwise', REVERSED],
])('all faces of a block look outward when its ring runs %s', (_way, ring) => {
  const geometry = buildPrismGeometry(ring, 2, 5);
  const position = geometry.getAttribute('position');
  const normal = geometry.getAttribute('normal');
  const index = geometry.getIndex()!;
  // Four roof vertices plus four for each wall; two roof triangles plus two for each wall.
  expect([position.count, index.count / 3]).toEqual([4 + 16, 2 + 8]);
  const at = (vertex: number) => [position.getX(vertex), position.getY(vertex), position.getZ(vertex)] as const;
  for (let corner = 0; corner < index.count; corner += 3) {
    const [a, b, c] = [0, 1, 2].map((offset) => at(index.getX(corner + offset)));
    const [u, v] = [b, c].map((point) => point!.map((value, axis) => value - a![axis]!)) as [number[], number[]];
    // Cross product of two triangle edges. It points to the side from which the corners run
    // counter-clockwise, which is the front.
    const face = [u[1]! * v[2]! - u[2]! * v[1]!, u[2]! * v[0]! - u[0]! * v[2]!, u[0]! * v[1]! - u[1]! * v[0]!];
    const first = index.getX(corner);
    const along = face[0]! * normal.getX(first) + face[1]! * normal.getY(first) + face[2]! * normal.getZ(first);
    expect(along).toBeGreaterThan(0);
    // Walls have level normals. They must also point away from the square's centre at (0.5, 0.5).
    if (normal.getY(first) === 0) {
      expect(normal.getX(first) * (a![0] - 0.5) + normal.getZ(first) * (a![2] - 0.5)).toBeGreaterThan(0);
    }
  }
});

test('ignores a repeated closing point', () => {
  const geometry = buildPrismGeometry([...SQUARE, [0, 0]], 0, 1);
  // The repeated point still gets a roof vertex, but its edge of zero length gets no wall.
  expect(geometry.getAttribute('position').count).toBe(5 + 16);
});

/*
 * Checks the ribbons, polygons and outer ground by their finished vertices and triangles. The
 * helpers turn the index into area vectors, whose y is positive for a triangle that faces up, so
 * the same numbers prove both the facing and the covered area.
 */
import { type BufferGeometry, Group, MeshBasicMaterial, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { addOuterGround, buildPolygonGeometry, buildRibbonGeometry } from './surface-geometry';

function triangles(geometry: BufferGeometry) {
  const position = geometry.getAttribute('position');
  const corners = [...geometry.getIndex()!.array].map((i) => new Vector3().fromBufferAttribute(position, i));
  return Array.from({ length: corners.length / 3 }, (_, t) => {
    const [a, b, c] = corners.slice(t * 3, t * 3 + 3);
    return b.clone().sub(a).cross(c.clone().sub(a)).multiplyScalar(0.5); // area vector
  });
}
/**
 * Sums signed areas seen from above, so a triangle that faces down would reduce the total.
 */
const area = (geometry: BufferGeometry) => triangles(geometry).reduce((sum, { y }) => sum + y, 0);
const facesUp = (geometry: BufferGeometry) => triangles(geometry).every(({ y }) => y > 0);
const vertex = (geometry: BufferGeometry, i: number) =>
  new Vector3().fromBufferAttribute(geometry.getAttribute('position'), i).toArray();

// The last number is the distance from the middle point to the ribbon's edge, in half widths. At a
// right angle it is 1 / cos 45°, or √2. The sharp turn would need about 10, but is limited to 2.5.
test.each<[string, PlanPoint[], number]>([
  [
    'straight',
    [
      [0, 0],
      [10, 0],
      [20, 0],
    ],
    1,
  ],
  [
    'right angle',
    [
      [0, 0],
      [10, 0],
      [10, 10],
    ],
    Math.SQRT2,
  ],
  [
    'sharp turn, cut off',
    [
      [0, 0],
      [10, 0],
      [0, 2],
    ],
    2.5,
  ],
  [
    'reversal',
    [
      [0, 0],
      [10, 0],
      [0, 0],
    ],
    1,
  ],
])('the joint of a ribbon: %s', (_, line, halfWidths) => {
  const ribbon = buildRibbonGeometry(line, 4, 0.5);
  // Vertices come in pairs, one for each cross-section, so vertex 2 belongs to the joint at
  // `line[1]`.
  const [x, y, z] = vertex(ribbon, 2);
  expect(Math.hypot(x - line[1][0], z - line[1][1])).toBeCloseTo(2 * halfWidths, 5);
  expect(y).toBe(0.5);
});

test('a ribbon faces up in any direction, and can have a width and a height for each point', () => {
  for (const end of [
    [9, 3],
    [-9, 3],
    [-2, -8],
  ] as const) {
    expect(facesUp(buildRibbonGeometry([[0, 0], end], 2, 0))).toBe(true);
  }
  // The second point is only 0.5 mm from the first, so it is dropped. Its width and height of 99
  // must go with it, or the last point would get the wrong values.
  const ramp = buildRibbonGeometry(
    [
      [0, 0],
      [0, 0.0005],
      [10, 0],
    ],
    [2, 99, 6],
    [1, 99, 4],
  );
  expect([0, 1, 2, 3].map((i) => vertex(ramp, i).map((value) => Math.round(value * 1000) / 1000))).toEqual([
    [0, 1, 1],
    [0, 1, -1],
    [10, 4, 3],
    [10, 4, -3],
  ]);
});

test('drops points within 1 mm of the previous one, even if that was dropped, too', () => {
  // The points span 44 mm in all, but each is 0.9 mm from its predecessor. Only the first remains,
  // which gives one pair of vertices and no triangles.
  const creeping = Array.from({ length: 50 }, (_, i): PlanPoint => [i * 0.0009, 0]);
  const strip = buildRibbonGeometry(creeping, 2, 0);
  expect(strip.getAttribute('position').count).toBe(2);
  expect(strip.getIndex()!.count).toBe(0);
});

test('polygons face up whichever way their rings run, and their holes stay open', () => {
  const outline: PlanPoint[] = [
    [0, 0],
    [10, 0],
    [10, 10],
    [0, 10],
  ];
  const hole: PlanPoint[] = [
    [2, 2],
    [6, 2],
    [6, 6],
    [2, 6],
  ];
  for (const rings of [
    [outline, hole],
    [[...outline].reverse(), hole],
    [outline, [...hole].reverse()],
  ]) {
    const floor = buildPolygonGeometry([rings], 0.12);
    expect(facesUp(floor)).toBe(true);
    // The outline covers 10 × 10 and the hole 4 × 4, which leaves 84. A filled hole would give
    // 100.
    expect(area(floor)).toBeCloseTo(84, 4);
    const [x, y, z] = vertex(floor, 5);
    expect(y).toBeCloseTo(0.12);
    expect([floor.getAttribute('uv').getX(5), floor.getAttribute('uv').getY(5)]).toEqual([x, -z]);
  }
});

test('the outer ground reaches from the edge of the model to the horizon', () => {
  const group = new Group();
  const ground = addOuterGround(group, new MeshBasicMaterial(), [-1600, 1600, -100, 100], -0.05);
  const points = ground.geometry.getAttribute('position');
  // The edge has 2 × (10 + 1) = 22 places, with 11 vertices for each.
  expect(points.count).toBe(11 * 22); // ten steps along each long side, one along each short one
  const [x, , z] = vertex(ground.geometry, points.count - 1);
  expect(Math.hypot(x, z)).toBeCloseTo(100_000, 1);
  expect(facesUp(ground.geometry)).toBe(true);
  expect(group.children).toEqual([ground]);
  expect(ground.userData.contextOnly).toBe(true);
});

/*
 * Checks the planned paint strokes of a runway, the mesh built from them, and the paving beyond
 * the runway's ends. The tests read positions straight from the strokes, which works because
 * `runway` lies along the x axis from 0 to 3000. `strokes` selects one kind of paint at one
 * threshold, and `along` reduces those strokes to their rounded x at both ends.
 */
import { Group, type Mesh, MeshBasicMaterial } from 'three';
import { expect, test } from 'vitest';
import type { SceneFeature } from '../../contracts/scene-data';
import { buildRunwayEndPaving } from './runway-end-paving';
import { buildRunwayMarkings, planRunwayPaintStrokes, type RunwayPaintKind } from './runway-markings';

// The runway points along +x, so that x is the distance from the first threshold, and +z is to the right.
const runway = (fields: Partial<SceneFeature> = {}): SceneFeature => ({
  id: 'RWY',
  kind: 'runway',
  name: '05L/23R',
  center: [0, 0],
  points: [
    [0, 0],
    [3000, 0],
  ],
  width: 60,
  ...fields,
});
/**
 * Edge and centre lines have no `thresholdReference`, so this helper never returns them.
 */
const strokes = (kind: RunwayPaintKind, fields?: Partial<SceneFeature>, ref = '05L') =>
  planRunwayPaintStrokes(runway(fields)).filter((stroke) => stroke.kind === kind && stroke.thresholdReference === ref);
const along = (kind: RunwayPaintKind, fields?: Partial<SceneFeature>) =>
  strokes(kind, fields).map((stroke) => [Math.round(stroke.points[0][0]), Math.round(stroke.points[1][0])]);

// The stripe's width is the marked width divided by twice the number of stripes. At 45 m that is
// (45 - 6) / 24 = 1.625, and at 60 m it is 54 / 32.
test.each([
  [60, 16, 54 / 32],
  [45, 12, 1.625],
  [30, 8, 1.5],
  [23, 6, 17 / 12],
  [18, 4, 1.5],
])('a runway %d m wide has %d threshold stripes of its own width', (width, count, stripe) => {
  const stripes = strokes('threshold', { width });
  expect(stripes).toHaveLength(count);
  expect(stripes[0].width).toBeCloseTo(stripe);
  // Stroke points lie on the stripe's centre line, so half a stripe is added to get its outer
  // edge.
  const outermost = Math.max(...stripes.map(({ points }) => Math.abs(points[0][1]))) + stripe / 2;
  expect(outermost).toBeLessThan(width / 2);
});

test('a landing pilot reads the digits from left to right, behind the letter', () => {
  const digits = strokes('designation');
  const [zero, letter] = [digits.slice(0, 4), digits.slice(-2)];
  expect(Math.max(...zero.flatMap(({ points }) => points.map(([, z]) => z)))).toBeLessThan(0); // to the left
  expect(Math.max(...letter.flatMap(({ points }) => points.map(([x]) => x)))).toBe(49 + 18);
  // from the other end, left is the opposite side
  const far = strokes('designation', {}, '23R').slice(0, 5);
  expect(Math.min(...far.flatMap(({ points }) => points.map(([, z]) => z)))).toBeGreaterThan(0);
  expect(strokes('designation', { name: '9/27' }, '9').flatMap(({ points }) => points.map(([, z]) => z))).toContain(
    3.5,
  );
});

// With 80 m, one arrow starts at -60 and is cut off at -35, which leaves 25 m. With 65 m, only 10
// m would be left, below the minimum of 15, so there is no arrow. With 50 m, the first tail would
// already be past -35.
test.each([
  [300, [-280, -220, -160, -100], [-252, -192, -132, -72]],
  [80, [-60], [-35]],
  [65, [], []],
  [50, [], []],
])('a threshold displaced by %d m has its bar, its arrowhead and the arrows that fit', (displaced, tails, tips) => {
  const fields: Partial<SceneFeature> = { displaced: [displaced, 0] };
  expect(along('threshold-bar', fields)).toEqual([[displaced, displaced]]);
  expect(strokes('displaced-arrowhead', fields)).toHaveLength(2);
  const arrows = along('displaced-arrow', fields);
  // Each arrow consists of three strokes in a fixed order: the shaft, which starts at the tail,
  // then the two sides of the head. The first side ends at the tip, so index 1 of each group gives
  // the tip.
  expect(arrows.filter((_, i) => i % 3 === 0).map(([tail]) => tail - displaced)).toEqual(tails);
  expect(arrows.filter((_, i) => i % 3 === 1).map(([, tip]) => tip - displaced)).toEqual(tips);
});

test('the touchdown zone leaves out the aiming point and ends halfway to the other threshold', () => {
  const rows = (length: number) => [
    ...new Set(along('touchdown-zone', { points: [[0, 0], [length, 0]] }).map(([from]) => from)), // biome-ignore format: short
  ];
  // The row at 450 m is missing because it is too close to the aiming point at 400 m. On 1500 m,
  // the row at 750 m would end at 772.5, past the middle.
  expect(rows(3000)).toEqual([150, 300, 600, 750, 900]);
  expect(rows(1500)).toEqual([150, 300, 600]);
});

test('an invalid runway gets no markings', () => {
  const far: SceneFeature['points'] = [[0, 0], [299, 0]]; // biome-ignore format: short
  const outside = [{ ref: '05L', point: [-50, 0] as [number, number] }, { ref: '23R', point: [3000, 0] as [number, number] }]; // biome-ignore format: short
  for (const fields of [{ points: far }, { width: undefined }, { thresholds: outside }, { points: undefined }]) {
    // The cases are a runway 1 m too short, no width, a threshold 50 m before the runway's start,
    // and no points.
    expect(buildRunwayMarkings(new Group(), runway(fields), new MeshBasicMaterial())).toBeNull();
  }
  const mesh = buildRunwayMarkings(new Group(), runway(), new MeshBasicMaterial())!;
  // The order is that in which the kinds are first painted. Neither threshold is displaced, so the
  // bar and the arrows are absent.
  expect(mesh.userData.markingKinds).toEqual([
    'edge',
    'centerline',
    'threshold',
    'designation',
    'aiming-point',
    'touchdown-zone',
  ]);
});

test('only the runways in the table have paving and chevrons beyond both ends', () => {
  const group = new Group();
  buildRunwayEndPaving(group, runway(), 0.24);
  expect(group.children).toHaveLength(0);
  buildRunwayEndPaving(group, runway({ id: 'RWY-10', name: '10/28' }), 0.24);
  const extents = (group.children as Mesh[]).map((mesh) => {
    mesh.geometry.computeBoundingBox();
    return [mesh.name, Math.round(mesh.geometry.boundingBox!.min.x), Math.round(mesh.geometry.boundingBox!.max.x)];
  });
  // Chevron meshes are left out by their name. The runway's second end is at x = 3000, so outlines
  // that reach 112 and 236 m outward end at 3112 and 3236.
  expect(extents.filter(([name]) => String(name).endsWith('paving'))).toEqual([
    ['RWY 10 non-operational end paving', -55, 0],
    ['RWY 28 non-operational end paving', 3000, 3112],
    ['RWY 28 non-operational end paving', 3112, 3236],
  ]);
});

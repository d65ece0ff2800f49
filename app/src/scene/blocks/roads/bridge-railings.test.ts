/*
 * Checks bridge railings on flat, straight roads along x, so that expected counts and coordinates
 * can be worked out by hand. Each test lets `addBridgeRailings` fill a batch and reads the
 * geometry from it; the first also flushes the batch into a group. The last one adds a lane test,
 * which interrupts barriers.
 */
import { Group, type InstancedMesh, type Mesh, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { finishNow } from '../geometry/sliced-build';
import { addBridgeRailings, type BridgeRailingBatch, createLaneTest, flushBridgeRailings } from './bridge-railings';
import { indexRoadsInSlices } from './road-index';

const LINE: PlanPoint[] = [
  [0, 0],
  [20, 0],
];

// Counts cover both sides. Posts start half a spacing in: 1.1 m apart, they stand from 0.55 to
// 19.25 m, 18 on each side. `height` is the top rail minus the wall top, such as 1.05 - 0.18.
test.each([
  { kind: 'motorway_link', barrier: 0.82, rails: 0, posts: 0, height: 0 },
  { kind: 'footway', barrier: 0.18, rails: 4, posts: 2 * 18, height: 0.87 },
  { kind: 'secondary', barrier: 0.7, rails: 2, posts: 2 * 10, height: 0.32 },
])('builds the barriers, rails and posts of a $kind bridge', ({ kind, barrier, rails, posts, height }) => {
  const batch: BridgeRailingBatch = {};
  addBridgeRailings(batch, LINE, [5, 5], { width: 8, kind }, true);
  expect(batch.parapets).toHaveLength(4);
  expect(batch.rails).toHaveLength(rails);
  expect(batch.posts).toHaveLength(posts);
  if (posts) expect(batch.posts![0]![3]).toBeCloseTo(height);
  // The edge is 4 m from the middle, and posts stand 0.11 m inside it.
  for (const post of batch.posts!) expect(Math.abs(post[2])).toBeCloseTo(3.89);

  const group = new Group();
  flushBridgeRailings(group, batch, '2,-1');
  const names = group.children.map(({ name }) => name);
  expect(names).toEqual([
    'Bridge deck concrete barriers 2,-1',
    ...(rails ? ['Bridge steel handrails 2,-1', 'Bridge railing posts 2,-1'] : []),
  ]);
  expect(group.children.every(({ userData }) => userData['closeContextRoad'])).toBe(true);
  if (posts) expect((group.children[2] as InstancedMesh).count).toBe(posts);
  const concrete = (group.children[0] as Mesh).geometry;
  concrete.computeBoundingBox();
  expect(concrete.boundingBox!.max.y).toBeCloseTo(5 + barrier);
  expect(concrete.boundingBox!.min.y).toBeCloseTo(5 - 0.62);

  // The first flush emptied the batch, so this one must add nothing.
  flushBridgeRailings(group, batch, 'again');
  expect(group.children).toHaveLength(names.length);
});

test('the sides of a bridge face away from the road', () => {
  const batch: BridgeRailingBatch = {};
  addBridgeRailings(batch, LINE, [0, 0], { width: 8, kind: 'primary' }, true);
  // Each side adds its deck edge before its barrier, hence 0 and 2.
  const [left, , right] = batch.parapets!;
  for (const side of [left!, right!]) {
    const [position, normal] = [side.getAttribute('position'), side.getAttribute('normal')];
    const outward = new Vector3(0, 0, Math.sign(position.getZ(0)));
    expect(new Vector3().fromBufferAttribute(normal, 0).dot(outward)).toBeCloseTo(1);
  }
});

test('leaves barriers out in the lanes of another road at the same height', () => {
  const line = (z: number, height: number, xs = [-30, 60]) => {
    const points = xs.map((x): PlanPoint => [x, z]);
    return { road: { points }, points, heights: [height, height], width: 8 };
  };
  // Only `twin` interrupts a barrier. Its lanes reach 3.5 m from its middle, which is 2 m from the
  // edge at z = 4, so they begin near x = 12.13. Of the 3 m pieces, the one centred on 13.5 is the
  // first left out, and the barrier ends at 12. `below` is 8 m lower, and the lanes of `next` stop
  // at z = 3.5.
  const [bridge, twin, below, next] = [line(0, 8, [0, 30]), line(6, 8, [15, 60]), line(-6, 0), line(0, 8, [30, 60])];
  const index = finishNow(indexRoadsInSlices([bridge, twin, below, next]));
  const batch: BridgeRailingBatch = {};
  addBridgeRailings(batch, bridge.points, bridge.heights, { width: 8 }, false, createLaneTest(index));
  const reach = batch.parapets!.map((wall) => {
    wall.computeBoundingBox();
    const { min, max } = wall.boundingBox!;
    return [Math.sign(min.z), Math.round(min.x), Math.round(max.x)];
  });
  expect(reach).toEqual([
    [-1, 0, 30],
    [1, 0, 12], // ends of roads are round
  ]);
});

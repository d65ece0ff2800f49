import { BufferGeometry, Group, type InstancedMesh, type Mesh, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { buildRibbonGeometry } from '../geometry/surface-geometry';
import {
  addBridgeRailings,
  applyRoadPatch,
  type BridgeRailingBatch,
  type DrivingSurface,
  flushBridgeRailings,
  registerDrivingSurface,
} from './surfaces';

const LINE: PlanPoint[] = [
  [0, 0],
  [20, 0],
];

test('a driving surface shares the storage of its mesh and knows the middle of the road', () => {
  const group = new Group();
  const ribbon = buildRibbonGeometry(LINE, 8, [1, 3]);
  registerDrivingSurface(group, new BufferGeometry());
  registerDrivingSurface(group, ribbon, { width: 8, oneway: 'yes', id: 'a' });
  registerDrivingSurface(group, ribbon, { width: 3.4 });
  registerDrivingSurface(group, ribbon, { width: 8, profilePoints: [...LINE, [40, 0]], profileElevations: [5, 6, 7] });
  const [whole, narrow, given, ...others] = group.userData['drivingSurfaces'] as DrivingSurface[];
  expect(others).toEqual([]);
  expect(whole!.positions).toBe(ribbon.getAttribute('position').array);
  expect(whole!.index).toBe(ribbon.index!.array);
  expect(whole!.profile).toEqual({ points: LINE, elevations: [1, 3], width: 8, oneway: 'yes', id: 'a' });
  expect(narrow!.profile).toBeNull();
  expect(given!.profile).toMatchObject({ points: [...LINE, [40, 0]], elevations: [5, 6, 7] });
});

test.each([
  { kind: 'motorway_link', barrier: 0.82, rails: 0, posts: 0, height: 0 },
  { kind: 'footway', barrier: 0.18, rails: 4, posts: 2 * 18, height: 0.87 },
  { kind: 'secondary', barrier: 0.7, rails: 2, posts: 2 * 10, height: 0.32 },
])('a bridge of class $kind has the railings that its users need', ({ kind, barrier, rails, posts, height }) => {
  const batch: BridgeRailingBatch = {};
  addBridgeRailings(batch, LINE, [5, 5], { width: 8, kind }, true);
  expect(batch.parapets).toHaveLength(4);
  expect(batch.rails).toHaveLength(rails);
  expect(batch.posts).toHaveLength(posts);
  if (posts) expect(batch.posts![0]![3]).toBeCloseTo(height);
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

  flushBridgeRailings(group, batch, 'again');
  expect(group.children).toHaveLength(names.length);
});

test('the sides of a deck face away from the road', () => {
  const batch: BridgeRailingBatch = {};
  addBridgeRailings(batch, LINE, [0, 0], { width: 8, kind: 'primary' }, true);
  const [left, , right] = batch.parapets!;
  for (const side of [left!, right!]) {
    const [position, normal] = [side.getAttribute('position'), side.getAttribute('normal')];
    const outward = new Vector3(0, 0, Math.sign(position.getZ(0)));
    expect(new Vector3().fromBufferAttribute(normal, 0).dot(outward)).toBeCloseTo(1);
  }
});

test('a patch makes bridges of roads and adds what the map lacks', () => {
  const roads = [
    { id: '1:0', source_way: 1, points: LINE, name: 'a' },
    { id: '2:0', source_way: 2, points: LINE },
  ];
  const missing = { id: '3:0', source_way: 3, points: LINE, bridge: true };
  const patched = applyRoadPatch(roads, { promote: [1], add: [missing] });
  expect(patched).toEqual([{ ...roads[0], bridge: true }, roads[1], missing]);
  expect(roads[0]).not.toHaveProperty('bridge');
});

/*
 * Builds small cities and inspects the resulting meshes: which buildings are kept, how they are
 * grouped into tiles, where they stand and what their vertices carry. Some tests also drive the
 * level of detail with a camera, since a tile's geometry and material change only through the
 * callbacks that it registers there. The last test follows the pauses of the asynchronous build.
 */
import { Group, type Mesh, PerspectiveCamera } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { createSceneLights } from '../../contracts/scene-lights';
import type { ContextBuilding } from './classes';
import { buildContextBuildings, buildContextBuildingsAsync, type ContextBuildingGroup } from './context-buildings';
import { createDistantBlockLod } from './distant-blocks';

const square = (x: number, z: number, half = 5): PlanPoint[] => [
  [x - half, z - half],
  [x + half, z - half],
  [x + half, z + half],
  [x - half, z + half],
];
const house = (id: string, x: number, z: number, more: Partial<ContextBuilding> = {}): ContextBuilding => ({
  id,
  points: square(x, z),
  center: [x, z],
  height: 10,
  tags: { building: 'house' },
  ...more,
});
const tilesOf = (group: ContextBuildingGroup): Mesh[] => {
  const meshes: Mesh[] = [];
  // Skips invisible meshes, because the group also holds a hidden one that exists only to have the
  // detailed material compiled.
  group.traverseVisible((object) => {
    if ((object as Mesh).isMesh) meshes.push(object as Mesh);
  });
  return meshes;
};
/**
 * Returns the distinct values of one component over all vertices, in the order in which they first
 * occur.
 */
const values = (mesh: Mesh, name: string, component = 0) => {
  const attribute = mesh.geometry.getAttribute(name);
  return [...new Set(Array.from({ length: attribute.count }, (_, i) => attribute.getComponent(i, component)))];
};

// `corner` has a corner inside the first outline. `around` has none inside the second, but
// surrounds it. `free` stays although the third outline runs along its edge, since two points
// enclose no area.
test('leaves out buildings that touch an excluded outline or surround it', () => {
  const city = [house('corner', 0, 0), house('around', 100, 0, { points: square(100, 0, 40) }), house('free', 50, 0)];
  const exclude = [square(8, 8), square(110, 0, 2), square(50, 0).slice(0, 2)];
  const group = buildContextBuildings(new Group(), city, { exclude });
  expect(group.userData['buildingCount']).toBe(1);
  expect(buildContextBuildings(new Group(), []).userData['buildingCount']).toBe(0);
});

test('merges buildings by tile and selection, and places them on sloping ground', () => {
  const group = buildContextBuildings(
    new Group(),
    [house('a', 10, 10), house('b', 40, 10), house('c', 900, 10), house('d', 60, 10, { selection_id: 'PLACE' })],
    { selectionId: ({ selection_id }) => selection_id ?? null, terrainHeight: (x) => x / 10 },
  );
  const tiles = tilesOf(group);
  expect(tiles.map(({ name, userData }) => [name, userData['buildingCount']])).toEqual([
    ['White buildings 0,0|', 2],
    ['White buildings 1,0|', 1],
    ['White buildings 0,0|PLACE', 1],
  ]);
  expect(group.selectionGroups.get('PLACE')!.children).toEqual([tiles[2]]);
  tiles[1]!.geometry.computeBoundingBox();
  expect(tiles[1]!.geometry.boundingBox).toMatchObject({ min: { y: 89.5 }, max: { y: 100.5 } });
});

// All three houses share a tile, so the values differ by vertex, not by mesh. The far house is
// 6740 m from the city's centre, beyond the end of the haze at 6500 m, and gets the minimum
// opacity: 0.12 × 255, rounded to 31.
test('writes the window use and the visibility through haze of a building', () => {
  const [mesh] = tilesOf(
    buildContextBuildings(
      new Group(),
      [house('home', 0, 260), house('hotel', 30, 260, { lighting_use: 3 }), house('inside', 60, 260)],
      { softEdges: true, unlitAreas: [square(60, 260)] },
    ),
  );
  expect(values(mesh!, 'cityUse')).toEqual([0, 3, 4]);
  expect(values(mesh!, 'color', 3)).toEqual([1]);
  const [distant] = tilesOf(buildContextBuildings(new Group(), [house('far', 0, 7000)], { softEdges: true }));
  expect(values(distant!, 'color', 3)).toEqual([31 / 255]);
});

// The facade area ends at x = 800, so the tile of `b` keeps the plain material. From 5000 m above,
// the first tile shows only its ordinary house, 10 m high, while the temple of 33 m moves to a
// child mesh that keeps the facade material.
test('simplifies distant tiles except their landmarks, and nothing while facades are off', () => {
  const root = new Group();
  const group = buildContextBuildings(
    root,
    [house('a', 10, 10), house('temple', 40, 10, { landmarkReview: {}, height: 33 }), house('b', 900, 10)],
    { sparseLighting: true, facadePilot: { bounds: [0, 800, 0, 800] } },
  );
  const [near, other] = tilesOf(group) as [Mesh, Mesh];
  const detail = near.geometry;
  const faced = near.material;
  expect(other.material).not.toBe(faced);

  const camera = new PerspectiveCamera(60, 1, 1, 10_000);
  camera.position.set(0, 5000, 0);
  camera.lookAt(0, 0, 0);
  camera.updateMatrixWorld();
  const lod = createDistantBlockLod({ root, camera, profile: () => ({}) as never });
  lod.update(0);
  near.geometry.computeBoundingBox();
  expect(near.geometry.boundingBox!.max.y).toBe(10);
  const landmarks = near.getObjectByName('Protected context buildings') as Mesh;
  landmarks.geometry.computeBoundingBox();
  expect(landmarks.geometry.boundingBox!.max.y).toBe(33);
  expect([landmarks.visible, landmarks.material === faced]).toEqual([true, true]);

  expect(group.userData).toMatchObject({ facadePilotBuildings: 2, facadePilotBounds: [0, 800, 0, 800] });

  group.facadePilot!.setEnabled(false);
  lod.update(200);
  // The detailed geometry contains the temple as well, so the separate landmark mesh has to
  // disappear, or the temple would be drawn twice.
  expect([near.geometry === detail, near.material === other.material, landmarks.visible]).toEqual([true, true, false]);
  createSceneLights().lights.add(group.lighting);
});

// `first` and `last` share a tile and `elsewhere` has another. The sample must follow the order of
// the list, not that of the tiles.
test('uses the last building in the list as the example of its roof', () => {
  const roof_material = 'metal';
  const city = [house('first', 10, 10), house('elsewhere', 900, 10), house('last', 40, 10)].map((one) => ({
    ...one,
    roof_material,
  }));
  const { userData } = buildContextBuildings(new Group(), city, { facadePilot: { bounds: [0, 2000, 0, 800] } });
  expect(userData['facadePilotRoofSamples']).toMatchObject({ metal: { id: 'last', center: [40, 10] } });
});

test('a tile that is built on demand is simplified at first, and detailed when the camera comes near', () => {
  const root = new Group();
  const town = Array.from({ length: 200 }, (_, i) => house(`${i}`, 10 + i, 10));
  const detailed = buildContextBuildings(new Group(), town);
  const [mesh] = tilesOf(buildContextBuildings(root, town, { shouldBuildOnDemand: () => true })) as [Mesh];
  const camera = new PerspectiveCamera(60, 1, 1, 10_000);
  const lookFrom = (y: number) => {
    camera.position.set(100, y, 10);
    camera.lookAt(100, 0, 10);
    camera.updateMatrixWorld();
  };
  const lod = createDistantBlockLod({ root, camera, profile: () => ({}) as never });
  // A mesh without any layer isn't drawn, so it counts as having no corners.
  const corners = () => (mesh.layers.mask ? mesh.geometry.getAttribute('position').count : 0);
  const isPlain = () => mesh.geometry.hasAttribute('farBuildingUse');
  expect(corners()).toBe(0);
  lookFrom(5000);
  lod.update(0);
  expect([corners(), isPlain()]).toEqual([200 * 20, true]);
  lookFrom(300);
  for (let frame = 1; frame < 4; frame++) lod.update(frame * 110);
  expect([corners(), isPlain()]).toEqual([200 * 20, true]); // a few houses in each frame
  for (let frame = 4; frame < 8; frame++) lod.update(frame * 110);
  expect(isPlain()).toBe(false);
  // Building in slices must give exactly the same vertices as building the tile at once.
  expect(mesh.geometry.attributes).toEqual(tilesOf(detailed)[0]!.geometry.attributes);
  lookFrom(5000);
  lod.update(2000);
  expect(isPlain()).toBe(true);
});

// Progress is reported after full batches only: 64 buildings, or 8 of the 10 tiles. The remainder
// passes without a report, so `done` never reaches `total` here.
test('reports progress, yields to the page, and adds the group to its parent at the end', async () => {
  const parent = new Group();
  const steps: string[] = [];
  let pauses = 0;
  const city = Array.from({ length: 130 }, (_, i) => house(`${i}`, (i % 10) * 900, 0));
  await buildContextBuildingsAsync(parent, city, undefined, {
    async yieldControl() {
      pauses += 1;
      // A build that is still under way must not show a part of the city.
      expect(parent.children).toHaveLength(0);
    },
    onProgress: ({ kind, done, total }) => steps.push(`${kind} ${done}/${total}`),
  });
  expect(steps).toEqual([
    'filter-buildings 64/130',
    'filter-buildings 128/130',
    'buildings 64/130',
    'buildings 128/130',
    'building-meshes 8/10',
  ]);
  expect(pauses).toBe(steps.length);
  expect(parent.children).toHaveLength(1);
});

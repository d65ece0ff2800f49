import { Group, Mesh, type MeshStandardMaterial, PerspectiveCamera, Raycaster, type SpotLight, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { createVisualLodManager } from '../../aircraft/visual-lod';
import type { RenderProfile } from '../../scene/contracts/render-profile';
import { createCoachFleet } from './coach-fleet';
import { createCoachNightLights } from './coach-night-lights';
import { buildCoachParts } from './coach-parts';

test('a coach has no window behind a door, and doors only on one side', () => {
  const meshes = buildCoachParts({ length: 8.8, width: 2.6, apron: true }).map(({ key, geometry, material }) =>
    Object.assign(new Mesh(geometry, material), { name: key }),
  );
  const glassAt = (side: number, z: number) =>
    new Raycaster(new Vector3(5 * side, 2.4, z), new Vector3(-side, 0, 0))
      .intersectObjects(meshes)
      .some(({ object, point }) => object.name === 'glass' && point.x * side > 0);
  const betweenLeaves = 0.14 * 8.8;
  expect([glassAt(1, betweenLeaves), glassAt(1, betweenLeaves + 0.3), glassAt(-1, betweenLeaves)]).toEqual([
    false,
    true,
    true,
  ]);
});

test('forty coaches take one set of draw calls for near and one for far ones; a focused coach is never far, and all glow at night', () => {
  const parent = new Group();
  createVisualLodManager({
    root: parent,
    camera: new PerspectiveCamera(),
    profile: () => ({}) as RenderProfile,
    height: () => 900,
  });
  const fleet = createCoachFleet({ parent });
  const draw = (count: number, night = false) => {
    for (let index = 0; index < count; index++)
      fleet.set(index, { x: index ? 2000 : 10, y: 0, z: index, yaw: 0 }, 0x123456, index === 7);
    fleet.commit(count, night);
    return fleet.pickables.filter(({ visible }) => visible);
  };
  expect(draw(2)).toHaveLength(10);
  const [near, ...others] = draw(40);
  expect(others).toHaveLength(9);
  expect(near.userData.lodInstanceIndices).toEqual([0, 7]);
  expect(draw(3).map(({ count }) => count)).toEqual([1, 1, 1, 1, 1, 1, 1, 2, 2, 2]);
  const glowing = draw(3, true).filter(({ material }) => (material as MeshStandardMaterial).emissive.r > 0);
  expect(glowing.map(({ count }) => count)).toEqual([1, 2]);
});

test('spot lights go to the selected bus first, then to the nearest, and are off by day', () => {
  const parent = new Group();
  const lights = createCoachNightLights({ parent });
  const buses = [300, 100, 200, 500].map((x) => ({ id: `at ${x}`, x, y: 0, z: 0, yaw: 0 }));
  const litAt = (night: boolean) => {
    lights.update(buses, { night, camera: new PerspectiveCamera(), selected: 'at 500' });
    const spots = parent.getObjectsByProperty('isSpotLight', true) as SpotLight[];
    return spots.filter(({ intensity }) => intensity > 0).map(({ position }) => Math.round(position.x / 100) * 100);
  };
  expect(litAt(true)).toEqual([500, 500, 100, 100]);
  expect(litAt(false)).toEqual([]);
  expect(lights.root.visible).toBe(false);
});

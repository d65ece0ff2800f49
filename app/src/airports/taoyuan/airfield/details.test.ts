/*
 * Checks the plans and meshes for runway ends, edge lights, hangar doors and interior floors. Most
 * cases use simple outlines whose expected numbers can be worked out by hand. Several also make
 * sure that unsuitable input gives an empty result or null.
 */
import { Box3, Group, Mesh, MeshBasicMaterial } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint, Polyline } from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { addInteriorFloors } from '../terminals/interior-floors';
import { addHangarDoor, planRunwayEdgeLights, planRunwayEndPads } from './details';

const runway = (fields: Partial<SceneFeature> = {}): SceneFeature => ({
  id: 'RWY-05R',
  kind: 'runway',
  center: [0, 0],
  points: [
    [3660, 0],
    [0, 0],
  ],
  width: 60,
  ...fields,
});

// The west end is the runway's second point, at x = 0, so "outward" means negative x. The first
// apex lies 6 m out and its arms end 18 m further, at −24.
test("adds chevrons beyond the runway's ends that point back to the runway", () => {
  const [west, east] = planRunwayEndPads(runway());
  expect([west.threshold_ref, west.chevrons.length]).toEqual(['05R', 4]);
  expect([east.threshold_ref, east.chevrons.length]).toEqual(['23L', 3]);
  const [arm, apex] = west.chevrons[0];
  expect([apex[0], arm[0]]).toEqual([expect.closeTo(-6), expect.closeTo(-24)]);
  expect(planRunwayEndPads(runway({ id: 'RWY-10' }))).toEqual([]);
});

// Stations run from 0 to 3660 m, which makes 3660 / 30 + 1 = 123 per side. The lateral distance is
// 60 / 2 + 3 = 33 m.
test('places edge lights every 30 m on both sides, including the far end', () => {
  const lights = planRunwayEdgeLights(runway());
  expect(lights).toHaveLength(2 * 123);
  expect(lights.at(-1)!.position).toEqual([0, 0.34, -33]);
  const nowhere: PlanPoint = [Number.NaN, 0];
  for (const fields of [{ width: 0 }, { points: [nowhere, nowhere] }, { points: undefined }]) {
    expect(planRunwayEdgeLights(runway(fields))).toEqual([]);
  }
});

const hangar = (points: Polyline): SceneFeature => ({ id: 'H', kind: 'hangar', center: [0, 0], points, height: 20 });

// The point at 30.01 is only 1 cm off the wall, so both pieces count as one wall of 40 m. The door
// takes 80% of that, 32 m, and 65% of the height of 20 m.
test("puts a hangar's door in the wall towards the apron, even if that wall has several pieces or runs the other way", () => {
  const outline: PlanPoint[] = [
    [0, 0],
    [40, 0],
    [40, 30],
    [25, 30.01],
    [0, 30],
  ];
  for (const points of [outline, outline.toReversed()]) {
    const { door, plan } = addHangarDoor(new Group(), hangar(points), new MeshBasicMaterial())!;
    const { min, max } = new Box3().setFromObject(door);
    expect([plan.width, plan.height]).toEqual([32, 13]);
    // The door's front lies 0.025 m plus half its thickness of 0.08 m beyond the wall at z = 30.
    expect([min.x, max.x, min.y, max.z]).toEqual([4, 36, 0.2, 30.065].map((value) => expect.closeTo(value)));
  }
  // Both slanted walls are about 22.4 m long, and the z of their normals is 20 / 22.4 ≈ 0.89. That
  // exceeds the limit of 0.6, so a door is expected.
  const facingAway: PlanPoint[] = [
    [0, 0],
    [40, 0],
    [20, 10],
  ];
  expect(addHangarDoor(new Group(), hangar(facingAway), new MeshBasicMaterial())).not.toBeNull();
  // The only wall that faces +z directly is 5 m long, which is too short. The long wall on the
  // left reaches a normal z of just 25 / 47.2 ≈ 0.53.
  expect(addHangarDoor(new Group(), hangar([[0, 0], [40, 0], [30, 40], [25, 40]]), new MeshBasicMaterial())).toBeNull(); // biome-ignore format: short
});

// Without a ceiling or upper floors there is nothing to hang lamps from, so only the mesh with the
// floors remains.
test('keeps floors inside the walls, and hangs lamps only from upper floors and ceilings', () => {
  const outline: PlanPoint[] = [
    [0, 0],
    [40, 0],
    [40, 30],
    [0, 30],
  ];
  const bare = new Group();
  addInteriorFloors(bare, outline, 5, 12, [], { ceiling: false });
  expect(bare.children).toHaveLength(1);

  const full = new Group();
  addInteriorFloors(full, outline, 5, 12, [8]);
  const [floors, ceiling, lamps] = full.children.map((part) => new Box3().setFromObject(part));
  expect([floors.min.y, floors.max.y, ceiling.max.y]).toEqual([5, 8.32, 11.2].map((value) => expect.closeTo(value)));
  expect(floors.min.x).toBeGreaterThan(1);
  expect(lamps.min.y).toBeGreaterThan(7);
  expect(full.children.every((part) => part instanceof Mesh && part.material.userData.interiorLight)).toBe(true);
});

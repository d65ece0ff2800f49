/*
 * Builds single features on a reduced site and inspects the result by material, height and ray.
 * The shared helper runs a builder, finishes the batches and updates the world matrices, in that
 * order, before anything is measured. Meshes are looked up by the identity of their material, so
 * each test gets materials of its own. The rays show what lies between two points without
 * depending on how the geometry is divided into meshes.
 */
import { Box3, Group, type InstancedMesh, type Mesh, Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { createBuildOperations, type TaoyuanSite } from '../build-operations';
import { createTaoyuanMaterials } from '../palette';
import { buildCanopy } from '../terminals/canopies';
import { terminalToScene } from '../terminals/terminal-frames';
import { buildGenericBuildingInSlices } from './generic-buildings';

const buildGenericBuilding = withoutPauses(buildGenericBuildingInSlices);

const rectangle = (x0: number, x1: number, z0: number, z1: number): PlanPoint[] => [
  [x0, z0],
  [x1, z0],
  [x1, z1],
  [x0, z1],
];

/**
 * Fields given by a test replace those of a plain building of 40 by 20 m. The builder can be
 * replaced too, which lets the canopy use the same setup.
 */
function build(fields: Partial<SceneFeature>, builder = buildGenericBuilding) {
  const mats = createTaoyuanMaterials();
  const { finishBatches, ...operations } = createBuildOperations(mats.yellow);
  // Holds just the parts of a site that these builders need, hence the cast. The cloned steel is a
  // separate object, so walls of plain buildings can be told apart from other steel parts.
  const site = {
    ...operations,
    data: { features: [] },
    mats,
    buildingSteel: mats.steel.clone(),
  } as unknown as TaoyuanSite;
  const group = new Group();
  const feature = { id: 'X', kind: 'building', center: [0, 0], points: rectangle(-20, 20, -10, 10), ...fields };
  builder(site, group, feature as SceneFeature);
  // Batched boxes are counted from this result, so it has to be taken after the builder has run.
  const batches = finishBatches();
  group.updateMatrixWorld(true);
  // Instanced meshes are left out, because they may share a material with the part that is wanted.
  // Only direct children of the group are searched.
  const drawnWith = (material: unknown) =>
    group.children.find(
      (mesh) => (mesh as Mesh).material === material && !(mesh as InstancedMesh).isInstancedMesh,
    ) as Mesh;
  const heightsOf = (material: unknown) => {
    const { min, max } = new Box3().setFromObject(drawnWith(material));
    return [min.y, max.y].map((y) => Number(y.toFixed(2)));
  };
  return { group, mats, site, batches, drawnWith, heightsOf };
}

/**
 * Whether something solid lies between two points, seen from either side. The points are in the coordinates of Terminal
 * `frame`.
 */
function isBlocked(group: Group, frame: 'T1' | 'T2' | 'T3', from: number[], to: number[]): boolean {
  // Terminal coordinates apply to the plan only, so the height passes through unchanged.
  const [a, b] = [from, to].map(([x, y, z]) => {
    const [sceneX, sceneZ] = terminalToScene(frame, x, z);
    return new Vector3(sceneX, y, sceneZ);
  });
  // The raycaster skips the back faces of one-sided materials, so a wall could go unnoticed from
  // one side. The ray ends at the second point, and `clone` is needed because `sub` changes the
  // vector it is called on.
  return [[a, b], [b, a]].some(([start, end]) => {
    const ray = new Raycaster(start, end.clone().sub(start).normalize(), 0, start.distanceTo(end));
    return ray.intersectObject(group, true).length > 0;
  }); // biome-ignore format: short
}

test('stacks podium, glass and roof of a terminal, and marks plain buildings for a later façade', () => {
  // For a height of 12 m the glass ends 0.5 m lower, at 11.5 m, and the roof of 0.8 m rises from
  // there to 12.3 m.
  const terminal = build({ kind: 'terminal', height: 12 });
  expect(terminal.heightsOf(terminal.mats.white)).toEqual([0, 5.4]);
  expect(terminal.heightsOf(terminal.mats.glass)).toEqual([5.4, 11.5]);
  expect(terminal.heightsOf(terminal.mats.roof)).toEqual([11.5, 12.3]);
  expect(terminal.drawnWith(terminal.mats.roof).userData).toEqual({ featureId: 'X', genericRoofCandidate: false });

  const plain = build({ height: 12 });
  expect(plain.heightsOf(plain.site.buildingSteel)).toEqual([0, 11.5]);
  expect(plain.drawnWith(plain.site.buildingSteel).userData.genericFacadeCandidate).toBe(true);
  expect(plain.drawnWith(plain.mats.roof).userData.genericRoofCandidate).toBe(true);
});

test.each(['A', 'terminal'])('makes the glass of %s face outward, whichever way its outline runs', (id) => {
  const outline = rectangle(-20, 20, -10, 10);
  for (const points of [outline, [...outline].reverse()]) {
    const { group } = build({ id, kind: 'concourse', height: 17, points });
    // The ray comes from outside, at z = 50, and should meet the wall at z = 10 first. A one-sided
    // wall facing inward would be skipped, and the first hit would lie deeper in the building.
    const ray = new Raycaster(new Vector3(1, 8, 50), new Vector3(0, 0, -1));
    expect(ray.intersectObject(group, true)[0].point.z).toBeCloseTo(10, 0);
  }
});

test.each([
  ['C', 161.5],
  ['D', -161.5],
])("leaves the people mover's track free in the podium of concourse %s", (id, trackZ) => {
  const points = rectangle(-60, 120, trackZ - 12, trackZ + 20).map(([x, z]) => terminalToScene('T2', x, z));
  const { group } = build({ id, kind: 'concourse', height: 18, points });
  // Looks along the track from just inside one end to just inside the other, optionally moved
  // sideways.
  const passes = (y: number, aside: number) =>
    !isBlocked(group, 'T2', [-19.9, y, trackZ + aside], [89.9, y, trackZ + aside]);
  expect([passes(0.3, 0), passes(5, 5), passes(5, -5)]).toEqual([true, true, true]);
  const isOpenAbove = (x: number) => !isBlocked(group, 'T2', [x, 1, trackZ], [x, 6, trackZ]);
  // The passage must still be enclosed: something above it, a wall within 8 m to the side, and an
  // end between x = −25 and −15.
  expect(isOpenAbove(30)).toBe(false);
  expect(isBlocked(group, 'T2', [30, 2, trackZ], [30, 2, trackZ + 8])).toBe(true);
  expect(isBlocked(group, 'T2', [-25, 2, trackZ], [-15, 2, trackZ])).toBe(true);
});

test('adds fins on the airside of a Terminal 3 concourse, and another façade towards the road', () => {
  const points = rectangle(-60, 60, 185, 217).map(([x, z]) => terminalToScene('T3', x, z));
  const { batches, mats, group } = build({
    id: 'T3S',
    kind: 'concourse',
    height: 21.5,
    points,
    center: terminalToScene('T3', 0, 201),
  });
  // The far side is 120 m long and gets 120 / 12 = 10 fins. The short sides of 32 m are below the
  // minimum, and the side at z = 185, nearer the hall, gets the road façade instead.
  expect(batches.find(({ material }) => material === mats.steel)?.count).toBe(10);
  expect(group.getObjectByName('南廊廳 · 臨路立面')).toBeDefined();
});

test('builds a canopy as a thin roof on posts', () => {
  const { group, mats, heightsOf, batches } = build({ structure: 'driveway-canopy', height: 6 }, buildCanopy);
  expect(heightsOf(mats.roof)).toEqual([5.75, 6]);
  // There is one batch, with a post for each of the four corners.
  expect(batches.map(({ count }) => count)).toEqual([4]);
  expect(new Box3().setFromObject(group)).toMatchObject({ min: { y: 0, x: -20 }, max: { y: 6 } });
});

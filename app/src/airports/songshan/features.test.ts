/*
 * Checks features of the airport and its surroundings by building or planning each from minimal
 * scene data and then measuring the result. Moving parts are judged by where known points end up
 * after an update, and other parts by counts, colours, positions and heights. The helpers at the
 * top supply a default feature and read the matrix of one instance, which is relative to its
 * instanced mesh.
 */
import { Group, type InstancedMesh, Matrix4, Mesh, MeshStandardMaterial, type Object3D, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../core/plan';
import { addGroup } from '../../scene/blocks/geometry/scene-objects';
import { freezeMatrices } from '../../scene/contracts/frozen-matrices';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import { planSongshanFloodlightPools } from './airfield/floodlights';
import { planRunwayLights } from './airfield/runway';
import { box, createBuildTools } from './build-tools';
import { buildMiramarWheel } from './city/miramar-wheel';
import { addCityLandmarkFeatures, listLandmarks } from './landmark-review';
import { buildCaaTennis } from './landside/caa-tennis';
import { buildAirportLandmarkClock } from './landside/landmark-clock';
import { createSongshanMaterials } from './palette';

const feature = (more: Partial<SceneFeature>): SceneFeature => ({ id: 'X', kind: 'landmark', center: [0, 0], ...more });

function instance(root: Object3D, name: string, index: number): Matrix4 {
  const matrix = new Matrix4();
  (root.getObjectByName(name) as InstancedMesh).getMatrixAt(index, matrix);
  return matrix;
}

// The 150 seconds make a quarter turn, which carries the top of the rim from above the hub to x =
// 35 at hub height, 60 m. The negative and non-finite steps that follow must change nothing; a
// single NaN added to the angle would spoil it for good.
test('turns the Ferris wheel with its gondolas upright on the rim, and ignores invalid time steps', () => {
  const group = new Group();
  const wheel = buildMiramarWheel(group, {
    ...feature({}),
    roof_height: 24,
    hub_height: 60,
    wheel_radius: 35,
    wheel_yaw: 0,
    cabins: 48,
  });
  // Matrices are frozen before the wheel moves, so its update has to work without three.js
  // recomputing local matrices by itself.
  freezeMatrices(group);
  for (const dt of [150, -1, Number.NaN, Infinity]) wheel.update(dt);
  group.updateMatrixWorld();

  const rimTop = new Vector3(0, 35, 0).applyMatrix4(group.getObjectByName('Miramar rainbow illumination')!.matrixWorld);
  expect(rimTop.distanceTo(new Vector3(35, 60, 0))).toBeLessThan(1e-6);
  // The gondola hangs 2.15 m below its point on the rim. The point 1 m up in its own frame is
  // still 1 m up after the turn, which shows that it stays upright. The tolerance is wider than
  // for the rim because instance matrices are stored as 32-bit floats.
  const gondolaTop = new Vector3(0, 1, 0).applyMatrix4(instance(group, 'Gondola glazing', 0));
  expect(gondolaTop.distanceTo(new Vector3(35, 60 - 2.15 + 1, 0))).toBeLessThan(1e-4);
});

test('shows the time in Taipei on the clock tower', () => {
  const group = new Group();
  // The clock is built at 9:00 in Taipei and read at 14:30, eight hours ahead of UTC, so the hands
  // are right only if the update asks for the time again.
  let now = Date.UTC(2026, 0, 1, 1);
  const clock = buildAirportLandmarkClock(group, feature({}), () => now);
  now = Date.UTC(2026, 0, 1, 6, 30);
  clock.update();
  const hours = (hand: number) => {
    const { x, y } = new Vector3(0, 1, 0).transformDirection(instance(group, 'Clock hands', hand));
    // Converts the clockwise angle from twelve o'clock into hours, a full turn being 12. A hand
    // that points straight down can come out as 6 or -6, hence the absolute value.
    return Math.abs((Math.atan2(x, y) * 6) / Math.PI);
  };
  expect(hours(0)).toBeCloseTo(2.5);
  expect(hours(1)).toBeCloseTo(6);
});

test.each([
  [8, 0],
  [10, 1],
  [21, 2],
])('an office of %i corners carries %i emblems', (corners, emblems) => {
  const group = new Group();
  // The corners lie on a circle of radius 40, so the rows differ only in the number of corners.
  // The first point is not repeated at the end.
  const points = Array.from(
    { length: corners },
    (_, i): PlanPoint => [40 * Math.cos((i / corners) * 6.28), 40 * Math.sin((i / corners) * 6.28)],
  );
  buildCaaTennis(group, feature({ id: 'CAA', points }), createBuildTools(createSongshanMaterials()));
  expect(group.children.filter(({ name }) => name.includes('emblem'))).toHaveLength(emblems);
});

// The runway lies along x, so x is the distance from one end. At 2280 and 2400 the nearer end is
// the other one, 330 m and 210 m away. Between 300 m and 900 m colours alternate, as 330 is red
// and 360 is not.
test("colours the runway's centre line red towards its ends", () => {
  const lights = planRunwayLights(
    feature({
      points: [
        [0, 0],
        [2610, 0],
      ],
    }),
    () => 0,
  );
  // Positions are compared exactly, so each distance asked for must be one at which a light
  // stands; otherwise the lookup throws.
  const isRed = (along: number) => lights.find(({ position: [x, , z] }) => x === along && z === 0)!.color === 0xff3024;
  expect([270, 330, 360, 930, 2280, 2400].map(isRed)).toEqual([true, true, false, false, true, true]);
  expect(lights.filter(({ direction }) => direction)).toHaveLength(24);
});

test('lights stands far from the terminals from shared masts, and throws if another stand has no room for its mast', () => {
  const stand = (x: number, z: number) => feature({ kind: 'stand', center: [x, z] });
  // The last two stands lie at the middle between the masts at -130 and -280: -205 is 75 m from
  // both, while -206 is 1 m closer to the second.
  const pools = planSongshanFloodlightPools({
    features: [stand(-70, 300), stand(-205, 300), stand(-206, 300)],
    bridges: [],
  });
  expect(pools.map(({ source }) => source.join())).toEqual(['70,30,245', '-130,30,245', '-280,30,245']);

  const block = (kind: string, z: number) =>
    feature({
      kind,
      points: [
        [-99, z],
        [99, z],
        [99, 700],
        [-99, 700],
      ],
    });
  // The terminal begins 100 m behind the stand, and the hangar covers the ground from 50 m
  // onwards, including the point 0,600 that the error names.
  const walledIn = { features: [stand(0, 500), block('terminal', 600), block('hangar', 550)], bridges: [] };
  expect(() => planSongshanFloodlightPools(walledIn)).toThrow('No clear apron mast position near 0,600');
});

test('makes the landmarks selectable features, with the mall separate from its tower, and without lights in their bounds', () => {
  // Each sight is a box that stands on the ground, so its top equals the height given.
  const sight = (parent: Object3D, name: string, height: number, userData = {}) => {
    const group = Object.assign(addGroup(parent, name), { userData });
    box(group, 10, height, 10, new MeshStandardMaterial(), 0, height / 2, 0);
    return group;
  };
  const root = new Group();
  const tower = sight(root, '台北101', 508, { featureId: 'TAIPEI101' });
  const glow = sight(tower, 'glow', 900).children[0];
  // Marks the 900 m box as lighting. If it counted, the tower would be measured as 900 m high
  // instead of 508 m.
  glow.userData.runtimeLighting = glow instanceof Mesh;
  const skyline = { root, taipei101Mall: sight(tower, 'mall', 30) };
  const sites = ['green-ring', 'four-seasons'].map(
    (id) => [id, sight(new Group(), id, 77, { landmarkId: id, status: 'construction-one-third' })] as const,
  );
  const model = {
    features: new Map<string, Object3D>([['T1', sight(new Group(), 'T1', 12, { featureId: 'T1' })]]),
    selectables: [],
  };

  const found = addCityLandmarkFeatures(
    listLandmarks({ buildings: new Map(sites) }, skyline, model.features),
    skyline,
    model,
  );
  expect(found.map(({ id, height }) => `${id} ${height}`)).toEqual([
    'TAIPEI-LANDMARK-green-ring 77',
    'TAIPEI101-MALL 30',
    'TAIPEI101 508',
  ]);
  expect(found[0].architecture).toBe('圓形樓板與裸露鋼構，顯示約三分之一高度。');
  // The mall gets a feature of its own but no entry here, because its object already lies inside
  // the tower's.
  expect(model.selectables).toEqual([sites[0][1], tower]);
});

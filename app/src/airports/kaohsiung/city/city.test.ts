/*
 * Tests the terrain, the roads and the skyline on small made-up inputs whose results can be worked
 * out by hand. Builders that pause are run straight to their end. The finished shapes are then
 * measured by casting rays at them or by reading their vertex attributes, so the tests depend on
 * geometry and not on how it was made.
 */
import { Box3, Group, type InstancedMesh, type Mesh, MeshStandardMaterial, Raycaster, Vector3 } from 'three';
import { describe, expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { finishNow, withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import type { DrivingSurface } from '../../../scene/blocks/roads/surfaces';
import type { ElevationGrid, SkylineTower } from './records';
import { buildCityRoadsInSlices } from './roads';
import { buildKaohsiungSkyline } from './skyline';
import { calibrateKaohsiungHeightsInSlices, createKaohsiungCityTerrainInSlices } from './terrain';

const createKaohsiungCityTerrain = withoutPauses(createKaohsiungCityTerrainInSlices);
const calibrateKaohsiungHeights = withoutPauses(calibrateKaohsiungHeightsInSlices);

const square = (x: number, z: number, side: number): PlanPoint[] => [
  [x, z],
  [x + side, z],
  [x + side, z + side],
  [x, z + side],
];

describe('the terrain', () => {
  // Every grid height has these 9 m added, while the expected results are given without them. The
  // tests therefore also fail if heights are no longer taken relative to the airport.
  const DATUM = 9;
  const SAMPLES = 31;
  const NO_WATER = { waterSurface: [] };
  const gridOf = (step: number, heightAt: (i: number) => number): ElevationGrid => ({
    bounds: [0, 30 * step, 0, 30 * step],
    columns: SAMPLES,
    rows: SAMPLES,
    step,
    heights: Array.from({ length: SAMPLES ** 2 }, (_, i) => DATUM + heightAt(i)),
    airport_elevation: DATUM,
  });

  // At a 120 m step, 40 m becomes flat, 85 m stays, and 62.5 m, halfway between, comes out at half
  // its height. The single 900 m sample has only zeros around it and must vanish. At a 600 m step
  // even 30 m is kept.
  test.each<[string, number, (i: number) => number, number]>([
    ['levels the lowland', 120, () => 40, 0],
    ['lets foothills rise gently', 120, () => 62.5, 31.25],
    ['keeps hills', 120, () => 85, 85],
    ['drops a lone peak', 120, (i) => (i === 480 ? 900 : 0), 0],
    ['leaves a coarse grid as it is', 600, () => 30, 30],
  ])('%s', (_, step, heightAt, expected) => {
    // Sample 480 is 15 × 31 + 15, the middle of the grid and so as far as possible from its
    // borders.
    expect(calibrateKaohsiungHeights(gridOf(step, heightAt))[480]).toBeCloseTo(expected);
  });

  test('is level under water and airfield, keeps islands, and blends into the surrounding terrain', () => {
    // The second ring is a hole in the water, an island from 1500 to 1620 m. Sample 13 of the
    // grid, at 1560 m, falls inside it.
    const waterSurface = [[square(1300, 1300, 600), square(1500, 1500, 120)]];
    const { height } = createKaohsiungCityTerrain(
      { waterSurface },
      gridOf(120, () => 100),
      square(2100, 2100, 200),
      { edgeHeight: () => 20 },
    );
    const places: PlanPoint[] = [
      [1440, 1440],
      [1560, 1560],
      [2160, 2160],
      [600, 1800],
      [-1, 1800],
    ];
    // The fourth place lies 600 m inside the western border, where the blend is halfway: 20 + (100
    // − 20) × 0.5 = 60. The last one is outside the grid and gets the edge height itself.
    expect(places.map((place) => height(...place))).toEqual([0, 100, 0, 60, 20]);
  });

  test('leaves out exactly the area that another terrain covers', () => {
    const far = createKaohsiungCityTerrain(
      NO_WATER,
      gridOf(600, () => 100),
      [],
      { excludeBounds: [5000, 7000, 5000, 7000] },
    );
    const hills = finishNow(far.add(new Group(), new MeshStandardMaterial()));
    const isDrawn = (x: number) =>
      new Raycaster(new Vector3(x, 500, 6100), new Vector3(0, -1, 0)).intersectObject(hills).length > 0;
    // The limits 5000 and 7000 are not multiples of the 600 m step, so the hole has to cut through
    // grid cells. Rays 1 m on either side of each limit show that it is not rounded to whole
    // cells.
    expect([4999, 5001, 6999, 7001].map(isDrawn)).toEqual([true, false, false, true]);
  });
});

test('a road climbs to its bridge, which is a closed slab on piers', () => {
  const parent = new Group();
  const bridge = {
    points: [
      [0, 0],
      [100, 0],
    ] as PlanPoint[],
    width: 12,
    bridge: true,
  };
  const approach = {
    points: [
      [100, 0],
      [150, 0],
      [400, 0],
    ] as PlanPoint[],
    width: 9,
  };
  const group = finishNow(buildCityRoadsInSlices(parent, [bridge, approach], () => 5));
  const paving = group.getObjectByName('City road tile 0,0')!;
  const first = (from: number[], direction: number[]) =>
    new Raycaster(new Vector3(...from), new Vector3(...direction)).intersectObject(paving)[0].point;
  // The ground is at 5 m, so subtracting it leaves the height of the paving above ground. Between
  // the approach's points at 150 and 400 the slope is straight, hence (4 + 0.1) / 2 = 2.05 at 275.
  const above = [50, 150, 275, 399.9].map((x) => first([x, 50, 1], [0, -1, 0]).y - 5);
  expect(above).toEqual([8, 4, 2.05, 0.1].map((metres) => expect.closeTo(metres, 2)));
  // This ray starts under the deck and meets its underside. With the top at 13 m, the slab is
  // 0.735 m thick.
  expect(first([50, 6, 1], [0, 1, 0]).y).toBeCloseTo(12.265);
  // A height of 12.6 m lies between underside and top, so these rays can only hit the slab's two
  // sides, 6 m from the centre line, and its end.
  expect([
    first([50, 12.6, 20], [0, 0, -1]).z,
    first([50, 12.6, -20], [0, 0, 1]).z,
    first([-9, 12.6, 1], [1, 0, 0]).x,
  ]).toEqual([6, -6, 0]);
  expect((group.getObjectByName('Regional road bridge piers · estimated') as InstancedMesh).count).toBe(2);
  expect(new Box3().setFromObject(group.getObjectByName('City dashed road markings 0,0')!).max.x).toBeCloseTo(88);
  const profiles = (parent.userData.drivingSurfaces as DrivingSurface[]).flatMap(({ profile }) => profile ?? []);
  expect(profiles.map(({ width }) => width)).toEqual([bridge.width, approach.width]);
});

test.each<[SkylineTower['crown'], number]>([
  ['flat', 98.9],
  ['hip', 93],
  ['cap', 100],
  ['tiered', 100],
])(
  'a %s tower has windows up to %d m but none on its roof, is built once, and all its faces point outwards',
  (crown, windowsTop) => {
    const tower: SkylineTower = {
      name: '',
      height: 100,
      floors: 25,
      finish: '#c3b59e',
      pattern: 'band',
      crown,
      parts: ['w1', 'missing', 'w1'],
    };
    // The ring is passed in reverse order, so the faces must be turned outwards by the builder and
    // not by luck of the input. The part list names one id twice and one that does not exist;
    // neither may add to `used`.
    const { root, used } = buildKaohsiungSkyline(
      new Group(),
      [{ id: 'w1', points: square(-20, -20, 40).reverse() }],
      () => 0,
      [tower],
    );
    expect([...used]).toEqual(['w1']);
    const { position, normal, facade } = (root.children[0] as Mesh).geometry.attributes;
    const corners = Array.from({ length: position.count }, (_, i) => i);
    // A negative z in the `facade` attribute marks a corner without windows.
    const glazed = corners.filter((i) => facade.getZ(i) >= 0);
    expect(Math.max(...glazed.map((i) => position.getY(i)))).toBeCloseTo(windowsTop);
    expect(glazed.every((i) => normal.getY(i) === 0)).toBe(true);
    // The tower stands centred on the origin, so a normal that points outwards has a positive dot
    // product with its corner's position.
    const outward = (i: number) =>
      new Vector3().fromBufferAttribute(position, i).dot(new Vector3().fromBufferAttribute(normal, i));
    expect(corners.every((i) => outward(i) > 0)).toBe(true);
  },
);

/*
 * Tests the terrain, the roads, the facilities and the places made from the guide's stops, using
 * small made-up inputs whose results can be worked out by hand. Builders that pause are run to
 * their end at once, through `finishNow` or `withoutPauses`.
 */
import { Box3, Group, type InstancedMesh, MeshBasicMaterial } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint, Polyline } from '../../../core/plan';
import { finishNow, withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import type { DrivingSurface, RoadSegment } from '../../../scene/blocks/roads/surfaces';
import { TAICHUNG_FRAME } from '../frame';
import { taichungPlaces } from '../places';
import type { ElevationGrid, FacilityRecord } from './data';
import { buildTaichungFacilitiesInSlices } from './facilities';
import { buildTaichungRoadsInSlices } from './roads';
import { createTaichungTerrain } from './terrain';

const buildTaichungFacilities = withoutPauses(buildTaichungFacilitiesInSlices);

/**
 * Makes a square grid centred on the origin, with the same height everywhere and no sea.
 * `halfSize` must be a multiple of `step`, or the array length is not a whole number and `new
 * Array` throws.
 */
function levelGrid(halfSize: number, step: number, height: number): ElevationGrid {
  // A half size of 2400 with steps of 100 gives 49 nodes per side. Node 34 of a row is then at
  // −2400 + 34 × 100 = 1000, and row 24 is at 0.
  const nodes = (2 * halfSize) / step + 1;
  // Each call makes a new array, so a test can change one height without touching the sea mask.
  const all = (value: number) => new Array(nodes * nodes).fill(value);
  return {
    columns: nodes,
    rows: nodes,
    step,
    bounds: [-halfSize, halfSize, -halfSize, halfSize],
    heights: all(height),
    sea_mask: all(0),
  };
}

test('the terrain rises from the level core, loses its spikes and blends into the coarse grid', () => {
  const elevation = { ...levelGrid(2400, 100, 300), origin_amsl_m: 200 };
  elevation.heights[24 * 49 + 34] = 900; // at (1000, 0)
  elevation.sea_mask[24 * 49 + 14] = 1; // at (−1000, 0)
  const { height } = createTaichungTerrain({
    meta: { core_bounds: [-200, 200, -200, 200] },
    elevation,
    horizon_elevation: levelGrid(6000, 600, 240),
    landcover: [],
  });
  // Heights are relative to the origin at 200 m: the near grid gives 300 − 200 = 100, the coarse
  // one 240 − 200 = 40, and the sea −200. The 70 at x = 2000 is halfway between the two grids, and
  // 9000 lies beyond both, where the height stays 40.
  const heights = { 200: 0, 400: 50, 1000: 100, 2000: 70, 2400: 40, 9000: 40, '-1000': -200 };
  for (const [x, expected] of Object.entries(heights)) expect(height(Number(x), 0), `at ${x}`).toBeCloseTo(expected);
});

test('a road descends evenly from a bridge, even past a part that is drawn elsewhere', () => {
  const road = (id: string, ...points: Polyline): RoadSegment => ({ id, points, width: 6, bridge: id === 'bridge' });
  const group = new Group();
  const material = new MeshBasicMaterial();
  finishNow(
    buildTaichungRoadsInSlices(group, {
      roads: [
        road('bridge', [-110, 0], [0, 0]),
        road('elsewhere', [0, 0], [0, 10]),
        road('turning back', [0, 10], [-40, 10], [-90, 10]),
      ],
      railings: [],
      drawnElsewhere: new Set(['elsewhere']),
      heightAt: () => 0,
      drivingGroup: group,
      material,
    }),
  );
  // Surfaces without a profile are dropped here, so the list of ids below also shows that the part
  // drawn elsewhere got none.
  const profiles = (group.userData.drivingSurfaces as DrivingSurface[]).flatMap(({ profile }) => profile ?? []);
  expect(profiles.map(({ id }) => id)).toEqual(['bridge', 'turning back']);
  // With segments of at most 20 m, points 0, 2 and 5 lie 0, 40 and 90 m along the road, or 10, 50
  // and 100 m from the bridge. The height falls by 2 m over the first 40 m; at that slope it is 5
  // m at the end of the bridge, so the 10 m drawn elsewhere count too.
  expect([0, 2, 5].map((at) => profiles[1].elevations[at])).toEqual([4.5, 2.5, 0.1].map((y) => expect.closeTo(y)));
  // The bridge is 110 m long, which has room for supports at 40 m and 100 m.
  expect((group.getObjectByName('Estimated supports under mapped bridges') as InstancedMesh).count).toBe(2);
});

// The ground is at 10 m and the height is 20 m, so full walls end at 30 m. The hangar with a
// coverage of 0.95 has walls that end 5 m lower, and more meshes.
test.each([
  { kind: 'hangar', coverage: 0.95, name: '機庫外觀（公開圖資）', wallTop: 25, meshes: 4 },
  { kind: 'hangar', coverage: 0.9, name: '機庫外觀（公開圖資）', wallTop: 30, meshes: 2 },
  { kind: 'shelter', coverage: 1, name: '碉堡外觀（公開圖資）', wallTop: 30, meshes: 3 },
])(
  'a $kind that covers $coverage of its rectangle has walls up to $wallTop m',
  ({ kind, coverage, name, wallTop, meshes }) => {
    // biome-ignore format: round the outline
    const points: PlanPoint[] = [[0, 0], [80, 0], [80, 40], [0, 40]];
    const record: FacilityRecord = {
      id: 7,
      kind,
      points,
      center: [40, 20],
      height: 20,
      rectangle: points,
      rectangle_coverage: coverage,
      timestamp: '2024-05-01T08:00:00Z',
    };
    const { features, objects } = buildTaichungFacilities(new Group(), [record], () => 10);
    expect(features).toMatchObject([{ name, height: 20, focus_height: 20 }]);
    const { children } = objects.get('RCMQ-FACILITY-7')!;
    expect(children).toHaveLength(meshes);
    expect(new Box3().setFromObject(children[0]).max.y).toBe(wallTop);
  },
);

test('the stops of the guide become places, and a stop without a valid position throws an error', () => {
  const placesWith = (latitude: number) => {
    const stops = [
      { id: 'RCMQ-BUS-ROAD', name: '路邊', note: '', coordinate: { latitude, longitude: TAICHUNG_FRAME.origin.lon } },
    ];
    // The cast lets the test pass just the fields it needs.
    const input = [{ meta: TAICHUNG_FRAME }, { stops, stop_source: { url: '' } }];
    return taichungPlaces(...(input as Parameters<typeof taichungPlaces>));
  };
  expect(placesWith(TAICHUNG_FRAME.origin.lat)).toMatchObject([
    { name: '清泉崗空軍基地' },
    { id: 'RCMQ-GOLF' },
    { center: [expect.closeTo(0), expect.closeTo(0)], label_visible: false, transport_guide: true },
  ]);
  // No latitude exceeds 90 degrees.
  expect(() => placesWith(91)).toThrow('公車站點座標無法投影');
});

/*
 * Checks the placing of lamps along a road and the meshes built from them. `place` runs the
 * placement on flat ground at height 2 and its result feeds the building tests, so their expected
 * numbers depend on the spacing, reach and kerb offset used in placing.
 */
import { Box3, Group, type Mesh, type MeshBasicMaterial, type MeshStandardMaterial, PerspectiveCamera } from 'three';
import { expect, test } from 'vitest';
import type { PlanBounds, PlanPoint } from '../../../core/plan';
import { withoutPauses } from '../geometry/sliced-build';
import type { RoadSegment } from '../roads/surfaces';
import { buildRoadLampSteps, placeRoadLamps, type RoadLampSite } from './road-lamps';

const buildRoadLamps = withoutPauses(buildRoadLampSteps);

const ALL: PlanBounds = [-1000, 1000, -1000, 1000];
const straight = (length: number): PlanPoint[] => [
  [0, 0],
  [length, 0],
];
const place = (road: Partial<RoadSegment>, points = straight(100), taken = new Set<string>(), bounds = ALL) =>
  placeRoadLamps(
    { points, kind: 'residential', width: 10, ...road },
    points,
    points.map(() => 2),
    bounds,
    taken,
  );
const along = (lamps: RoadLampSite[]) => lamps.map(({ center }) => Math.round(center[0] * 10) / 10);

test('lamps alternate between the sides; the width of the street decides their spacing and height', () => {
  const street = place({});
  // A street of width 10 has a spacing of 34 m and starts at 0.45 * 34 = 15.3. A fourth lamp would
  // be at 117.3, past the end.
  expect(along(street)).toEqual([15.3, 49.3, 83.3]);
  expect(street.map(({ position }) => position[2])).toEqual([-5.65, 5.65, -5.65]);
  expect(street[0]).toMatchObject({ height: 7, slope: 0, direction: [1, 0] });
  const avenue = place({ width: 12, kind: 'primary' });
  expect(along(avenue)).toEqual([18.9, 60.9]);
  expect(avenue[0]).toMatchObject({ height: 9, position: [expect.closeTo(18.9), 2, -6.65] });
});

test.each([{ kind: 'service' }, { kind: 'motorway_link' }, { bridge: true }, { width: 3.9 }, { width: undefined }])(
  'no lamps on a road with %o',
  (road) => {
    // An explicit `width: undefined` replaces the helper's 10 in the spread, and then counts as 0.
    expect(place(road as Partial<RoadSegment>)).toEqual([]);
  },
);

test('skips positions that are taken or outside, without changing the side of the next lamp', () => {
  const taken = new Set<string>();
  const first = place({}, straight(20), taken);
  expect(first).toHaveLength(1);
  // The lamp of the short road is at 15.3 and holds that cell, so the crossing road starts at
  // 49.3, still on the side of a first lamp.
  const crossing = place({}, straight(100), taken);
  expect(along(crossing)).toEqual([49.3, 83.3]);
  expect(crossing[0]!.position[2]).toBeLessThan(0);
  // The upper bound equals the lamp's own x. Bounds exclude their maximum, so the lamp is left
  // out.
  expect(along(place({}, straight(100), new Set(), [0, first[0]!.center[0], -10, 10]))).toEqual([]);
  const bend: PlanPoint[] = [
    [0, 0],
    [47, 0],
    [47, 50],
  ];
  // The second lamp is due at 49.3 m, but the first leg ends at 47 m, so it stands 2.3 m into the
  // next leg.
  expect(place({}, bend)[1]!.center).toEqual([47, 2, expect.closeTo(2.3)]);
});

test('draws each tile with four meshes near the camera, one glow for all tiles, and dims them with the street level', () => {
  const parent = new Group();
  const lamps = [
    ...place({}),
    ...place(
      {},
      [
        [1500, 0],
        [1600, 0],
      ],
      new Set(),
      [0, 9000, -10, 10],
    ),
  ];
  const steps = buildRoadLampSteps(parent, lamps);
  // A generator runs nothing before its first `next()`. With two tiles it never reaches a pause,
  // so that first call already returns the finished network.
  expect(parent.children).toHaveLength(0);
  const { value: network } = steps.next() as { value: ReturnType<typeof buildRoadLamps> };
  expect(parent.children).toEqual([network.root]);
  expect(network.root.userData).toMatchObject({ lampCount: 6, tileCount: 2, allocatedDrawBatches: 9 });

  network.root.updateMatrixWorld(true);
  const [tile] = network.tiles;
  const heads = new Box3().setFromObject(tile!.heads);
  // Ground at 2, the arm's end at 7 * 8.85 / 9, and the top of the cooling fins, 0.0485 above the
  // head's origin, scaled by 0.85.
  expect(heads.max.y).toBeCloseTo(2 + (7 * 8.85) / 9 + 0.85 * 0.0485, 1);
  expect(heads.min.z).toBeGreaterThan(-5); // the arms reach over the road
  const camera = new PerspectiveCamera();
  // Half a tile's diagonal is 707 m, so the limits from its middle at x = 500 are 1607 m for
  // fixtures and 2907 m for pools.
  for (const [x, fixtures, pools] of [
    [500 + 1600, true, true],
    [500 + 1615, false, true],
    [500 + 2915, false, false],
  ] as const) {
    camera.position.set(x, 2, 500);
    camera.updateMatrixWorld();
    tile!.fixtureSwitch.update(camera);
    tile!.poolSwitch.update(camera);
    expect([tile!.fixtures.visible, tile!.pools.visible]).toEqual([fixtures, pools]);
  }

  const [lights] = network.root.children;
  network.lighting({ street: 0.5 });
  expect(lights!.visible).toBe(true);
  expect((network.panes!.material as MeshStandardMaterial).emissiveIntensity).toBeCloseTo(0.45);
  expect((tile!.pools as Mesh<never, MeshBasicMaterial>).material.opacity).toBe(0.5);
  network.lighting({ street: 0.004 });
  expect(lights!.visible).toBe(false);
});

test('a lamp with two arms lights both carriageways', () => {
  const [lamp] = place({ width: 16, kind: 'primary' });
  const { tiles } = buildRoadLamps(new Group(), [{ ...lamp!, doubleArm: true }]);
  const [{ stems, heads, sources }] = tiles as [(typeof tiles)[number]];
  expect([stems.count, heads.count]).toEqual([1, 2]);
  // The arm reaches 2.6 m and the lens sits 0.07 m beyond it. The second arm mirrors this across
  // the pole.
  const [one, other] = sources.map(({ position }) => position[2] - lamp!.position[2]);
  expect(one).toBeCloseTo(2.67);
  expect(other).toBeCloseTo(-2.67);
});

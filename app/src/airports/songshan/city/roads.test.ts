/*
 * Checks the street pipeline of the city on small road plans written as text: joining pieces into
 * paths, sloping ramps, draping over terrain, building meshes, and placing lamps between
 * carriageways. Most plans lie on ground of height 0, so expected numbers follow from road widths
 * and distances alone. The builders that run in slices are first wrapped as ordinary functions, so
 * that each test gets the finished result from one call.
 */
import { Box3, Group, type Mesh, MeshStandardMaterial } from 'three';
import { expect, test } from 'vitest';
import { finishNow, withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import { createSurfaceBatches } from '../build-tools';
import { drapeRibbonOnTerrain } from './draping';
import { planMedianLampSitesInSlices } from './median-lamps';
import { stitchRoadNetwork } from './road-network';
import { buildTaipeiRoadSurfacesInSlices } from './road-surfaces';

const buildTaipeiRoadSurfaces = withoutPauses(buildTaipeiRoadSurfacesInSlices);
const planMedianLampSites = withoutPauses(planMedianLampSitesInSlices);

/** "0,0 100,0" */
const road = (line: string, more: Partial<RoadSegment> = {}): RoadSegment => ({
  points: line.split(' ').map((point) => point.split(',').map(Number) as [number, number]),
  width: 12,
  ...more,
});
const flat = () => 0;

// Each row gives the roads, the first and last point of each expected path, and the number of
// round caps. The ring starts at 0,24 because its corner at 0,0 is rounded too: the curve begins
// two widths (24 m) before the corner, which is less than 45 % of the 100 m side. A closed path
// has no ends and so no caps.
test.each([
  ['two pieces of a street', [road('0,0 100,0'), road('100,0 100,100')], ['0,0>100,100'], 2],
  ['a T junction', [road('0,0 100,0'), road('100,0 100,100'), road('100,0 200,0')], ['0,0>200,0', '100,0>100,100'], 4],
  [
    'a narrow fan',
    [road('0,0 100,0'), road('0,0 100,30'), road('0,0 100,60')],
    ['0,0>100,0', '0,0>100,30', '0,0>100,60'],
    4,
  ],
  ['two widths', [road('0,0 100,0'), road('100,0 200,0', { width: 6 })], ['0,0>100,0', '100,0>200,0'], 4],
  ['a ring', [road('0,0 100,0 100,100'), road('100,100 0,100 0,0')], ['0,24>0,24'], 0],
  ['a tunnel', [road('0,0 100,0', { tunnel: true })], [], 0],
])('%s', (_, roads, ends, capCount) => {
  const { paths, caps } = stitchRoadNetwork(roads);
  expect(paths.map(({ points }) => `${points[0]}>${points.at(-1)}`)).toEqual(ends);
  expect(caps).toHaveLength(capCount);
});

// The curve leaves out the corner point itself, which is only its control point. Where a second
// road starts at the corner, the point must stay, or the two roads would no longer share it.
test('rounds a bend unless another road meets it', () => {
  const passesCorner = (roads: RoadSegment[]) => stitchRoadNetwork(roads).paths[0].points.map(String).includes('100,0');
  expect(passesCorner([road('0,0 100,0 100,100')])).toBe(false);
  expect(passesCorner([road('0,0 100,0 100,100'), road('100,0 200,0', { width: 5 })])).toBe(true);
});

// The ramp falls by 8 %: from 8 m to 4.8 m over the 40 m of the wide road, then by 0.64 m per 8 m
// cross-section on the narrow one. It would reach zero after 60 m, so the cross-section at 64 m
// has the lowest height, 0.04. The last road starts 1 cm beside the flyover's end and therefore
// gets no ramp.
test("continues a ramp where the road's width changes, and starts it only at the end of a flyover", () => {
  const flyover = road('-200,0 0,0', { bridge: true });
  const { paths } = stitchRoadNetwork([
    flyover,
    road('0,0 40,0'),
    road('40,0 440,0', { width: 6 }),
    road('0.01,0 0,90', { width: 5 }),
  ]);
  const [, wide, narrow, missing] = paths.map(({ baseElevations }) =>
    baseElevations?.map((y) => Math.round(y * 100) / 100),
  );
  expect([wide![0], wide!.at(-1)]).toEqual([8, 4.8]);
  expect([narrow![0], narrow![1], narrow![8]]).toEqual([4.8, 4.16, 0.04]);
  expect(missing).toBeUndefined();
});

// The ridge is 5 m high at x = 21 and ends at 18.5 and 23.5, so the cross-sections at 16 and 24
// both stand on level ground. Heights taken only there would let the crest pierce the road.
test('raises a street over a ridge that lies between two of its cross-sections', () => {
  const ridge = Object.assign((x: number) => Math.max(0, 5 - 2 * Math.abs(x - 21)), {
    grid: { left: 21, top: 0, step: 100 },
  });
  const { elevations } = drapeRibbonOnTerrain(road('0,50 48,50').points, 6, 0, ridge);
  // The crest lies 5/8 of the way from x = 16 to x = 24. The road must pass 0.06 m above it, less
  // a small allowance for rounding.
  expect(elevations[2] + ((elevations[3] - elevations[2]) * 5) / 8).toBeGreaterThanOrEqual(5.0599);
  expect(elevations[0]).toBeCloseTo(0.06);
});

test('adds railings to flyovers except on the decks of river bridges, and draws a level street with two triangles', () => {
  const group = new Group();
  const surfaceBatches = createSurfaceBatches();
  const [asphalt, paint] = [new MeshStandardMaterial(), new MeshStandardMaterial()];
  const roads = [road('0,0 1700,0', { bridge: true }), road('0,900 900,900')];
  const { points } = road('0,0 1210,0');
  // The railed deck covers the first 1210 m of the 1700 m flyover, so only the rest needs
  // railings. The stretches there have their middles beyond 1200 m, which puts them in tile 1,0.
  const railedDecks = [{ road: { points }, points, heights: [8, 8], width: 12 }];
  buildTaipeiRoadSurfaces({ group, roads, heightAt: flat, railedDecks, asphalt, paint, surfaceBatches });
  // The asphalt is collected in batches, which have to be finished before the merged mesh is
  // looked up below.
  finishNow(surfaceBatches.finish());
  const barriers = group.children.filter(({ name }) => name.includes('barriers'));
  expect(barriers.map(({ name }) => name)).toEqual(['Bridge deck concrete barriers 1,0']);
  // A precision of -1 accepts a difference of less than 5 m.
  expect(new Box3().setFromObject(barriers[0]).min.x).toBeCloseTo(1210, -1);
  const { geometry } = group.getObjectByName('City road ambient bounce') as Mesh;
  // Two level, straight streets need two triangles each, and their four end caps have 32 each.
  expect(geometry.index!.count / 3).toBe(2 * 2 + 4 * 32);
});

const twins = (more: Partial<RoadSegment>) => [road('0,0 400,0', more), road('0,30 400,30', more)];
/**
 * One track with a single point at x = 32, height 11 and z = 15, directly above the first lamp of
 * the twins.
 */
const viaduct = [{ points: [[32, 11, 15] as const] }];
const boulevard = (...xs: number[]) => xs.map((x) => road(`${x},840 ${x},870`, { name: '敦化北路' }));

// Lamps stand 80 m apart, midway between twins at z = 0 and z = 30. Under the viaduct the first
// lamp moves to z = 37, which is 1 m outside the far carriageway, whose edge is at 30 + 6. On
// Dunhua a single gap of 45 m leaves the whole boulevard without lamps, even the 20 m gap beside
// it.
test.each([
  ['twin carriageways', twins({ name: '民權東路' }), [], '32,15 112,15 192,15 272,15 352,15'],
  ['twins under a viaduct', twins({ name: '復興北路' }), viaduct, '32,37 112,15 192,15 272,15 352,15'],
  [
    'twins before a bridge',
    [...twins({ name: '民權東路' }), road('400,0 600,0', { bridge: true })],
    [],
    '32,15 112,15 192,15 272,15',
  ],
  ['an expressway', twins({ name: '水源快速道路' }), [], ''],
  ['a lone carriageway', [road('0,0 400,0', { name: '民生東路' })], [], ''],
  ['one wide road', [road('0,0 150,0', { name: '民生東路', width: 24 })], [], '32,0 112,0'],
  ['the three carriageways of Dunhua', boulevard(0, 20, 50), [], '10,850 35,850'],
  ['Dunhua with too wide a gap', boulevard(0, 20, 65), [], ''],
])('median lamps of %s', (_, roads, tracks, places) => {
  const sites = planMedianLampSites(roads, flat, tracks);
  expect(sites.map(({ x, z }) => `${Math.round(x)},${Math.round(z)}`).join(' ')).toBe(places);
});

/*
 * Runs the builder of the land beside the terminals on small made-up data and reads counts, names
 * and positions back from the meshes it leaves behind. The sliced builder is wrapped once so that
 * it runs without pauses and the tests stay synchronous. The shared helper feeds it one car park,
 * with no roads or land cover unless a test supplies them, and recovers the stalls from the
 * vertices of their painted lines. The tests therefore depend on the vertex order of those lines
 * and on object names.
 */
import { Group, InstancedMesh, type Mesh } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import type { AirportSceneData, ParkingArea } from '../../../scene/contracts/scene-data';
import { createBuildOperations } from '../build-operations';
import { createTaoyuanMaterials } from '../palette';
import { terminalToScene } from '../terminals/terminal-frames';
import { inCoachParking } from './coach-parking';
import { buildLandsideInSlices } from './landside-parking';

const buildLandside = withoutPauses(buildLandsideInSlices);

const rectangle = (x: number, z: number, width: number, depth: number): PlanPoint[] => [
  [x, z],
  [x + width, z],
  [x + width, z + depth],
  [x, z + depth],
];
const carPark = (changes: Partial<ParkingArea> = {}): ParkingArea => ({
  id: 'PARK-1',
  name: '1號停車場',
  points: rectangle(500, 0, 100, 60),
  ...changes,
});

function build(parking: ParkingArea, data: Partial<AirportSceneData> = {}) {
  // finishBatches is split off because it is a step of its own after the build; the other
  // operations go into the builder's options.
  const { finishBatches, ...operations } = createBuildOperations(createTaoyuanMaterials().yellow);
  const groups = { terrain: new Group(), roads: new Group() };
  const features = new Map();
  const selectables: Group[] = [];
  buildLandside({
    ...operations,
    data: { parking: [parking], roads: [], landcover: [], ...data } as unknown as AirportSceneData,
    groups: groups as never,
    features,
    selectables,
    terminalOwnsP4: true,
  });
  finishBatches();
  const group = features.get(parking.id) as Group;
  expect(selectables).toEqual([group]);
  const cars = (group.getObjectByName('Detailed parked sedans and SUVs')?.children ?? []) as InstancedMesh[];
  // buildCarPark adds the stall lines last, after the cars, so they are the last child that isn't
  // instanced. Without stalls it adds no lines and this finds another mesh, such as the paving,
  // which is why positions are read only if there are cars.
  const lines = group.children.findLast((child) => !(child instanceof InstancedMesh)) as Mesh;
  const position = cars.length > 0 ? lines.geometry.getAttribute('position') : undefined;
  return {
    ...groups,
    group,
    cars: cars.filter(({ name }) => name === 'Parked car paint').reduce((sum, { count }) => sum + count, 0),
    /** The middle of each stall's closed end and its height, from the corners of its two painted strips. */
    heads: Array.from({ length: (position?.count ?? 0) / 8 }, (_, i) => ({
      x: (position!.getX(8 * i + 4) + position!.getX(8 * i + 7)) / 2,
      y: position!.getY(8 * i),
      z: position!.getZ(8 * i + 4),
    })),
  };
}

test('parks a car in every fifth stall, and at most 120', () => {
  const { heads, cars, group } = build(carPark());
  expect(heads).toHaveLength(4 * 35); // rows 15 m apart, stalls of 2.7 m
  // One in five of the 140 stalls.
  expect(cars).toBe(28);
  expect(group.children.every(({ userData }) => userData.featureId === 'PARK-1')).toBe(true);
  // An area of 400 by 300 m has room for far more than 600 stalls, so here the cap decides and not
  // the share of one in five.
  expect(build(carPark({ points: rectangle(500, 0, 400, 300) })).cars).toBe(120);
});

test('keeps cars off roads on the ground, but not on the top deck of a building', () => {
  const points: PlanPoint[] = [[550, -20], [550, 90]]; // biome-ignore format: short
  const road = { id: 1, points, width: 8 };
  // Distance along x from the road's centre line to the nearest stall. The rows run along x, so a
  // stall's head has the same x as its centre.
  const nearest = (parking: ParkingArea, changes: object = {}) => {
    const { heads } = build(parking, { roads: [{ ...road, ...changes }] });
    return Math.min(...heads.map(({ x }) => Math.abs(x - 550)));
  };
  // Half of the road's 8 m plus the clearance of 2 m makes 6 m.
  expect(nearest(carPark())).toBeGreaterThanOrEqual(6);
  // Aisles are ignored for coach bays but still keep cars away.
  expect(nearest(carPark(), { service: 'parking_aisle' })).toBeGreaterThanOrEqual(6);
  // At 6 m the road is above the 2 m limit of isAtGround, so the row continues below it. With
  // stalls 2.7 m wide, one centre lies within 1.35 m of x = 550.
  expect(nearest(carPark(), { height: 6 })).toBeLessThan(2);
  // The flag clearParking overrides that height limit.
  expect(nearest(carPark(), { height: 6, clearParking: true })).toBeGreaterThanOrEqual(6);
  const decks = carPark({ type: 'multi-storey' });
  // The road is at ground level here, but a garage skips the road test because its stalls are on
  // the roof.
  expect(nearest(decks)).toBeLessThan(2);
  expect(build(decks).heads[0].y).toBeCloseTo(8.76);
});

test('fills car park 3 with coach bays only, even where a drive crosses them', () => {
  const corner = (x: number, z: number) => terminalToScene('T2', x, z);
  const points = [corner(110, -80), corner(200, -80), corner(200, 105), corner(110, 105)];
  const parking = carPark({ id: 'PARK-395947062', points });
  // The drive runs along z at local x = 150 and crosses the whole car park. With half its width of
  // 6 m plus 2 m of clearance it blocks x from 145 to 155.
  const roads = (changes: object) => [{ id: 1, width: 6, points: [corner(150, -90), corner(150, 120)], ...changes }];
  const bays = (data: Partial<AirportSceneData>) => {
    const group = build(parking, data).group.getObjectByName('P3 coach parking')!;
    expect(group.getObjectByName('P3 twin arched shelter')).toBeDefined();
    return (group.children[0] as Mesh).geometry.getAttribute('position').count / 8;
  };
  // The build of this car park stops after its coach bays, so it gets neither cars nor stall
  // lines.
  expect(build(parking).cars).toBe(0);
  expect(bays({})).toBe(8 * 18);
  // A road that is part of the parking surface doesn't count as a through road, so no bay is lost.
  expect(bays({ roads: roads({ parkingSurface: true }) })).toBe(8 * 18);
  // The same road without the flag costs 24 bays, three of 18 in eight rows.
  expect(bays({ roads: roads({}) })).toBe(8 * (18 - 3));
});

test('keeps cars away from the building in a car park, from coach bays and from the side towards Terminal 3', () => {
  const annex = { local_center: [-137, 5], width: 34, depth: 32, local_link_center: [-95, 5], link_width: 50, link_depth: 32 }; // biome-ignore format: short
  const coachParking = { frame: 'T2', local_bounds: [-294, -212, 34, 78], row_z: [], accuracy: '' };
  const parking = carPark({ points: rectangle(-310, -90, 230, 180), annex, coachParking } as unknown as ParkingArea);
  const { heads, roads } = build(parking);
  expect(heads.length).toBeGreaterThan(100);
  const building = terminalToScene('T2', -137, 5);
  // The building reaches 17 m and 16 m from its centre, so 20 m also asks for a gap beyond its
  // walls.
  expect(Math.min(...heads.map(({ x, z }) => Math.hypot(x - building[0], z - building[1])))).toBeGreaterThan(20);
  expect(heads.some(({ x, z }) => x < -281 || inCoachParking(parking, [x, z]))).toBe(false);
  // Strips and shrubs go straight into the roads group without a name, whereas the car park's own
  // group carries the name of the car park.
  expect(roads.children.filter(({ name }) => name === '').length).toBeGreaterThan(6); // strips and shrubs
});

test('draws land cover by its kind, from prepared surfaces if there are any', () => {
  const outline = rectangle(0, 0, 10, 10);
  const landcover = [{ type: 'water', points: outline }];
  expect(build(carPark(), { landcover }).terrain.children.map(({ name }) => name)).toEqual(['Mapped water']);
  const surfaceLayout = {
    landcover: [
      { type: 'grass', polygons: [[outline]] },
      { type: 'park', polygons: [] },
    ],
  };
  // Both sources are given, and the water of the plain list must not appear. The park entry has no
  // polygons and must not leave an empty mesh.
  const { terrain } = build(carPark(), { landcover, surfaceLayout } as unknown as Partial<AirportSceneData>);
  expect(terrain.children.map(({ name }) => name)).toEqual(['Disjoint mapped grass']);
});

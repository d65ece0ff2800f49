/*
 * Builds small road networks and examines the finished scene, mainly by casting rays at it, so
 * that the tests depend on what is drawn and not on how it is computed. `build` creates fresh
 * materials and groups for each run and returns the probes that the tests use. Only the
 * registration of driving surfaces is mocked, and its recorded calls are checked instead.
 */
import { Box3, Group, type InstancedMesh, type Mesh, Raycaster, Vector3 } from 'three';
import { beforeEach, expect, test, vi } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import { type RoadSegment, registerDrivingSurface } from '../../../scene/blocks/roads/surfaces';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { createBuildOperations } from '../build-operations';
import { createTaoyuanMaterials } from '../palette';
import { sceneToTerminal, terminalToScene } from '../terminals/terminal-frames';
import { buildTaoyuanRoadsInSlices, patchT2ForecourtRoads } from './mapped-roads';

const buildTaoyuanRoads = withoutPauses(buildTaoyuanRoadsInSlices);

// The mock replaces the whole module, so another value that the built code imports from there must
// be added here.
vi.mock('../../../scene/blocks/roads/surfaces', () => ({ registerDrivingSurface: vi.fn() }));
// `void` matters: `mockClear` returns the mock, and Vitest would call a function returned by
// `beforeEach` as a cleanup after the test.
beforeEach(() => void vi.mocked(registerDrivingSurface).mockClear());

const SQUARE: PlanPoint[] = [[-500, -500], [500, -500], [500, 500], [-500, 500]]; // biome-ignore format: short
const PREPARED = { roads: [[SQUARE]], parkingAisles: [] };
const along = (id: string, xs: number[], fields: Partial<RoadSegment> = {}, z = 0): RoadSegment => ({
  id,
  points: xs.map((x): PlanPoint => [x, z]),
  width: 8,
  ...fields,
});

/**
 * The data contains only roads and the surface layout. A build step that reads another field finds
 * it undefined.
 */
function build(roads: RoadSegment[], surfaceLayout?: object) {
  const mats = createTaoyuanMaterials();
  const layer = new Group();
  const { finishBatches, ...operations } = createBuildOperations(mats.yellow);
  const data = { roads, surfaceLayout } as unknown as AirportSceneData;
  buildTaoyuanRoads({ ...operations, data, mats, groups: { roads: layer } as never });
  // Has to follow the build, which collects the boxes of the piers in batches.
  const piers = finishBatches();
  const [group] = layer.children;
  const drawnWith = (material: unknown) => group.children.filter((mesh) => (mesh as Mesh).material === material);
  const structure = group.children.filter(
    (mesh) => (mesh as Mesh).castShadow && !(mesh as InstancedMesh).isInstancedMesh,
  );
  /** Whether a horizontal line from a to b hits an upright face. */
  const isBlocked = ([ax, ay, az]: number[], [bx, by, bz]: number[]) => {
    const [from, way] = [new Vector3(ax, ay, az), new Vector3(bx - ax, by - ay, bz - az)];
    // The ray ends at b, so faces behind it don't count.
    const ray = new Raycaster(from, way.clone().normalize(), 0, way.length());
    return ray.intersectObjects(structure).length > 0;
  };
  const hasPaint = (x: number, z: number) =>
    new Raycaster(new Vector3(x, 50, z), new Vector3(0, -1, 0)).intersectObjects(drawnWith(mats.white)).length > 0;
  return { group, piers, isBlocked, hasPaint, surfaces: drawnWith(mats.road) as Mesh[] };
}

test('moves the roads in front of Terminal 2 towards it, and less so along the ramps', () => {
  const points = [-200, -150, -100].map((x) => terminalToScene('T2', x, 30));
  const [deck, other] = patchT2ForecourtRoads([
    { id: '562650027', points },
    { id: 'else', points },
  ]);
  // The shift is 6 m times (x + 190) / 80, limited to 0 to 1. At −200 that is 0, at −150 it is
  // half, so 3 m, and at −100 the full 6 m.
  expect(deck.points.map(([x, z]) => sceneToTerminal('T2', x, z)[0])).toEqual(
    [-200, -147, -94].map((x) => expect.closeTo(x)),
  );
  expect(other.points).toBe(points);
});

test('supports a rising road with piers, but not on a road below it', () => {
  const rising = along('up', [0, 10, 20, 30, 40, 50, 60], { elevations: [0, 1.5, 3, 4.5, 6, 6, 6] });
  const placesOf = ({ piers }: ReturnType<typeof build>) => {
    const { min, max } = new Box3().setFromObject(piers[0]);
    return [piers[0].count, (min.x + max.x) / 2, max.y];
  };
  // The box spans both piers: its middle is (25 + 55) / 2 = 40, and its top belongs to the higher
  // pier, 0.7 below the road's height of 6.
  expect(placesOf(build([rising]))).toEqual([2, 40, 5.3].map((value) => expect.closeTo(value))); // at 25 and at 55
  // Covers x from 22 to 28, where a pier would stand. The only pier is then at 35, where the road
  // is 5.25 high, so its top is at 4.55.
  const below: RoadSegment = { id: 'below', points: [[25, -40], [25, 40]], width: 6 }; // biome-ignore format: short
  expect(placesOf(build([rising, below]))).toEqual([1, 35, 4.55].map((value) => expect.closeTo(value)));
});

test('adds only paint for a flat road on prepared ground, and registers every road for coaches', () => {
  const flat = along('flat', [0, 100], { lanes: 2 });
  const ramp = along('ramp', [100, 150], { elevations: [0, 5] });
  const { surfaces, hasPaint } = build([flat, ramp], PREPARED);
  expect(surfaces).toHaveLength(1);
  expect(surfaces[0].geometry.index!.count).toBe(2 * 3 + 2 * 3); // the square and the ramp
  // The edge line runs 0.35 m inside the edge, which is 4 m from the middle.
  expect(hasPaint(50, 3.65)).toBe(true);
  expect([hasPaint(50, 0), hasPaint(54, 0)]).toEqual([true, false]); // dashes from 48 to 52
  const registered = vi.mocked(registerDrivingSurface).mock.calls.map(([, , road]) => road);
  // The first call is for the layout's surface, which belongs to no road. The flat road is
  // registered although all its triangles are left out.
  expect(registered).toEqual([undefined, flat, ramp]);
});

test('interrupts edge lines where other roads join, but not where the map merely divides a road', () => {
  const side: RoadSegment = { id: 'side', points: [[50, 0], [50, 60]], width: 8 }; // biome-ignore format: short
  const { hasPaint } = build([along('west', [0, 100]), along('east', [100, 200]), side]);
  const line = Array.from({ length: 200 }, (_, x) => x + 0.5);
  const open = line.filter((x) => !hasPaint(x, 3.65));
  // The side road covers x from 46 to 54. The line is tested in pieces of 2 m, and those with
  // their middles at 47 to 53 are left out.
  expect([open[0], open[open.length - 1]]).toEqual([46.5, 53.5]);
  expect(line.filter((x) => !hasPaint(x, -3.65))).toEqual([]);
});

test('walls a cutting except where a road joins, and opens its roof above a crossing', () => {
  const level = { height: -5 };
  const roads = [
    along('one', [0, 100], level),
    along('895288469', [100, 200], { ...level, buried: true }),
    { id: 'joins', points: [[50, 0], [50, 60]], width: 8, ...level } as RoadSegment, // biome-ignore format: short
    { id: 'crosses', points: [[150, -60], [150, 60]], width: 8, ...level } as RoadSegment, // biome-ignore format: short
  ];
  const { isBlocked } = build(roads);
  const gapsOf = (z: number) => {
    const xs = Array.from({ length: 199 }, (_, x) => x + 0.5);
    const gaps = xs.filter((x) => !isBlocked([x, -2, 0], [x, -2, z]));
    return [gaps.filter((x) => x < 100).length, gaps.filter((x) => x > 100).length];
  };
  // The joining road opens 8 m of one wall. The 18 samples at the crossing fit its width of 8 m
  // plus the roof's 9.2 m: from 141.4 to 158.6.
  expect(gapsOf(6)).toEqual([8, 18]);
  // The joining road lies only on the side of positive z, so the opposite wall has no gap there,
  // while the crossing opens both walls.
  expect(gapsOf(-6)).toEqual([0, 18]);
  const isRoofed = (x: number) => isBlocked([x, -3, 0.5], [x, 3, 0.5]);
  expect([90, 110, 150, 190].map(isRoofed)).toEqual([false, true, false, true]);
});

/*
 * Builds the airport's data and scene model once, then checks that they fit each other and the
 * tables stored in the app. Objects are looked up by name, so a renamed object counts as lost.
 * Shapes are checked with rays, whose nearest hit tells which surface a viewer would meet. Tests
 * that merge meshes, switch lights or alter records build a model of their own, because the shared
 * one must stay as `beforeAll` left it.
 */
import {
  Box3,
  InstancedMesh,
  Matrix4,
  Mesh,
  type MeshStandardMaterial,
  type Object3D,
  Raycaster,
  Vector3,
} from 'three';
import { beforeAll, describe, expect, test } from 'vitest';
import { addKaohsiungAirportLighting } from '../../../app/src/airports/kaohsiung/airport-lighting';
import { buildKaohsiung } from '../../../app/src/airports/kaohsiung/build-kaohsiung';
import { mergeKaohsiungMeshesInSlices } from '../../../app/src/airports/kaohsiung/draw-together';
import { kaohsiungLandsideLayout } from '../../../app/src/airports/kaohsiung/landside/layout-table';
import { correctRampElevations } from '../../../app/src/airports/kaohsiung/landside/ramp-profile';
import type { KaohsiungSceneData } from '../../../app/src/airports/kaohsiung/scene-data';
import { attachKaohsiungSurroundings } from '../../../app/src/airports/kaohsiung/surroundings/surroundings';
import { kaohsiungSurroundingsData } from '../../../app/src/airports/kaohsiung/surroundings/surroundings-table';
import { frameToScene } from '../../../app/src/airports/kaohsiung/terminals/detail-frame';
import { planLounges } from '../../../app/src/airports/kaohsiung/terminals/lounge-plan';
import { meanPoint, type PlanPoint, pointInPolygonSet } from '../../../app/src/core/plan';
import { createBoardingBridges } from '../../../app/src/scene/blocks/airfield/boarding-bridges';
import { TAP_LAYER } from '../../../app/src/scene/blocks/geometry/mesh-batch';
import { finishNow } from '../../../app/src/scene/blocks/geometry/sliced-build';
import { isVisibleWithParents } from '../../../app/src/scene/contracts/drawing';
import { type SceneModel, visualDescription } from '../../../app/src/scene/contracts/scene-model';
import { kaohsiungMetroNetwork } from '../../rail/scene/kaohsiung';
import { checkGates, type OccupiedStand } from '../gate-check';
import { buildKaohsiungData } from './kaohsiung';
import { planLandside } from './landside-layout';
import { planNearSurroundings } from './near-surroundings';

/**
 * Filled in by `beforeAll`, which runs after the tests have been collected. The tables of
 * `test.each` are evaluated during collection, when this is still undefined, so their rows hold
 * functions that receive a copy later.
 */
let data: KaohsiungSceneData;
let occupiedStands: readonly OccupiedStand[];
let model: SceneModel;

beforeAll(() => {
  ({ data, occupiedStands } = buildKaohsiungData());
  model = buildKaohsiung(data);
});

/** Names of the objects that each detail builder adds to the scene. */
const DETAILS = [
  'reviewed-J-H-endcap-closure',
  'continuous-landside-road-network',
  'road-direction-arrows',
  'elevated-road-structure-ROAD-OSM-119613284-0',
  'bridge-pier-shafts',
  'upper-curb-landing',
  'bridge-end-details',
  'bridge-ground-supports',
  'kaohsiung-current-tower',
  'maintenance-hangar-exterior',
  'nasc-source-matched-complex',
  'domestic-landside-detail',
  'parking-bays-and-landscape',
  'garage-exposed-steel-frame',
  'elliptical-wing-shells',
  'opaque-cladding-portholes',
  'projecting-concourse-lounges',
  'central-hall-detail',
  'rounded-nose-upper-body',
  'hall-small-side-projections',
  'connector-barrel-detail',
  'rear-window-bands',
  'international-terminal-photo-exterior',
  'domestic-photo-rebuild',
  'domestic-international-covered-link',
];

const named = (root: Object3D, name: string) => root.getObjectsByProperty('name', name);
const instances = (root: Object3D, name: string) =>
  (named(root, name) as InstancedMesh[]).reduce((sum, { count }) => sum + count, 0);
/**
 * `every` is true for an empty list, so a detail is lacking when no object bears its name, and
 * also when its objects have no geometry. One object with a non-empty box is enough.
 */
const lacking = ({ root }: SceneModel) =>
  DETAILS.filter((name) => named(root, name).every((object) => new Box3().setFromObject(object).isEmpty()));
const featureOf = (source: KaohsiungSceneData, id: string) => source.features.find((feature) => feature.id === id)!;

function getMatrix(mesh: InstancedMesh, i: number): Matrix4 {
  const matrix = new Matrix4();
  mesh.getMatrixAt(i, matrix);
  return matrix;
}

/**
 * The deep clone keeps edits to nested records away from the shared data. What `change` returns is
 * ignored, so a row can be a bare assignment.
 */
function changed(change: (copy: KaohsiungSceneData) => unknown): KaohsiungSceneData {
  const copy = structuredClone(data);
  change(copy);
  return copy;
}

/**
 * Returns the hits on meshes, nearest first. No renderer runs here to update the world matrices
 * that the ray relies on, hence the forced update. The ray passes through the back faces of
 * one-sided materials, but it does not skip hidden objects.
 */
function hits(root: Object3D, from: number[], direction: number[]) {
  root.updateMatrixWorld(true);
  const ray = new Raycaster(new Vector3(...from), new Vector3(...direction));
  return ray.intersectObject(root).filter(({ object }) => object instanceof Mesh);
}

describe('the shipped data', () => {
  test('has something to build for every builder', () => {
    expect(lacking(model)).toEqual([]);
    const { length: bridges } = data.bridges;
    expect(named(model.root, 'source-bridge-segment')).toHaveLength(2 * bridges);
    expect(instances(model.root, 'opaque-end-seals')).toBe(bridges);
    expect(planLounges(featureOf(data, 'INT').concourse_detail!, data.bridges)).toHaveLength(bridges);
    for (const { id } of data.parking)
      expect(instances(model.features.get(id)!, 'Parked car paint'), id).toBeGreaterThan(200);
    const network = model.root.getObjectByName('continuous-landside-road-network')!;
    // Four rays straight down, 0.25 m apart, from x -558 to -557.25. A single ray could fall
    // between two stripes of the crossing, so one hit among the four is enough.
    const besideTheDashes = [0, 0.25, 0.5, 0.75].map(
      (x) => hits(network, [x - 558, 1, 733], [0, -1, 0])[0].object.name,
    );
    expect(besideTheDashes).toContain('road-crosswalk');
  });

  // Each row spoils one field on which a builder depends, for example a hangar 13 m high where the
  // plan says 14. Comparing with a list of one name also proves that the other details survive.
  test.each<[string, (copy: KaohsiungSceneData) => unknown]>([
    ['kaohsiung-current-tower', (copy) => (featureOf(copy, 'FACILITY-526614961').tower_detail!.profile = 'round')],
    ['domestic-landside-detail', (copy) => (featureOf(copy, 'DOM').domestic_detail!.status = 'surveyed')],
    ['connector-barrel-detail', (copy) => (copy.connector_revision!.profile = 'flat')],
    ['rounded-nose-upper-body', (copy) => (copy.terminal_facade_revision!.face = 'N')],
    ['maintenance-hangar-exterior', (copy) => (featureOf(copy, 'FACILITY-350949403').height = 13)],
    ['nasc-source-matched-complex', (copy) => (featureOf(copy, 'FACILITY-1004866372').points = [])],
    ['bridge-end-details', (copy) => (copy.bridge_visual_details!.model.frame_width = 1.45)],
    ['reviewed-J-H-endcap-closure', (copy) => (copy.taxiways.find(({ id }) => id === 'TWY-OSM-501300389')!.width = 34)],
  ])('loses %s, and nothing else, when its record does not match', (name, change) => {
    expect(lacking(buildKaohsiung(changed(change)))).toEqual([name]);
  });

  test("matches the tables in the page's code", () => {
    // The order of keys counts too, since JSON text is compared. Passing `expect` a boolean keeps
    // a failure down to a short message in place of two whole tables. After a change to a planner
    // or its input, the stored table must be written anew.
    const asWritten = (content: unknown) => JSON.stringify(content);
    expect(asWritten(planLandside(data)) === asWritten(kaohsiungLandsideLayout), 'the landside').toBe(true);
    expect(asWritten(planNearSurroundings(data)) === asWritten(kaohsiungSurroundingsData), 'the surroundings').toBe(
      true,
    );
  });

  test('has ramps that meet the ground and each other, and no duplicate roads', () => {
    const paths = featureOf(data, 'DEPARTURE-ROAD').paths!.map(correctRampElevations);
    // Maps a point's exact coordinates to the heights found there. Roads on the ground enter a
    // single 0.07 for a point, however many of them share it, because later pairs replace equal
    // keys.
    const levels = new Map(data.roads.flatMap(({ points }) => points.map((point) => [String(point), [0.07]])));
    for (const { points, elevations_m } of paths) {
      for (const [i, point] of points.entries())
        levels.set(String(point), [...(levels.get(String(point)) ?? []), elevations_m[i]]);
    }
    for (const end of paths.flatMap(({ points }) => [points[0], points.at(-1)])) {
      const met = levels.get(String(end))!;
      // The end itself accounts for one entry, so a second must come from a road or path through
      // the same point. A ramp that ends at 0.08 on a road gives [0.07, 0.08], a spread of 0.01,
      // and passes. One that ends in the open gives a single height and fails.
      expect(met.length, String(end)).toBeGreaterThan(1);
      expect(Math.max(...met) - Math.min(...met), String(end)).toBeLessThan(0.02);
    }
    // A road is drawn either singly or as part of the landside layout. Drawing one both ways would
    // make the sum too large, and leaving one out would make it too small.
    expect(named(model.root, 'mapped-road').length + kaohsiungLandsideLayout.roads.length).toBe(data.roads.length);
  });

  test('has no piers or metro exits in the lanes in front of the terminals', () => {
    const shafts = (named(model.root, 'bridge-pier-shafts') as InstancedMesh[]).flatMap((mesh) =>
      Array.from({ length: mesh.count }, (_, i): PlanPoint => {
        // Matrices are stored by column, so elements 12 and 14 are the x and z of the position,
        // which form a plan point.
        const { elements } = getMatrix(mesh, i);
        return [elements[12], elements[14]];
      }),
    );
    const exits = kaohsiungMetroNetwork().entrances.map(({ position: [x, , z] }): PlanPoint => [x, z]);
    // Tests the corners of a square around the point, aligned with the axes. For a pier at (0, 0)
    // and a reach of 0.65 they are (±0.65, ±0.65).
    const inLane = ([x, z]: PlanPoint, reach: number) =>
      [-reach, reach].some((dx) =>
        [-reach, reach].some((dz) => pointInPolygonSet(kaohsiungLandsideLayout.asphalt, x + dx, z + dz)),
      );
    // Without this, a renamed mesh would give an empty list, and the next check would pass on
    // nothing.
    expect(shafts.length).toBeGreaterThan(40);
    expect(shafts.filter((foot) => inLane(foot, 0.65))).toEqual([]);
    expect(exits.filter((exit) => inLane(exit, 1.7))).toEqual([]); // the exits' canopies are 3.4 m wide
  });

  test('rejects a stand whose aircraft would touch a lounge', () => {
    const { stop, heading, ...rest } = occupiedStands.find(({ gate }) => gate.ref === '23')!;
    const tooFarIn = { ...rest, heading, stop: [stop[0] - 14, stop[1] + 3] as [number, number] };
    expect(checkGates(data, [tooFarIn]).faults.join()).toContain('the lounge of BRIDGE-23');
  });
});

describe('the builder', () => {
  test('rejects data that it cannot build', () => {
    const withMeta = (meta: object) => () => buildKaohsiung({ ...data, meta: { ...data.meta, ...meta } });
    expect(withMeta({ icao: 'RCSS' })).toThrow('小港建模器收到其他機場資料');
    expect(withMeta({ bounds: [0, 1, 2] })).toThrow('小港模型缺少有效範圍');
    expect(() => model.scenario('planned')).toThrow('小港目前只提供現況場景');
  });

  test('uses mapped roads and plain volumes if the audit is missing', () => {
    // Without the audit, the roads that the landside layout would replace come back as single
    // mapped roads. Details such as the hangar's exterior are left out, and so is its description.
    const plain = buildKaohsiung({ ...data, domestic_integration_audit: undefined } as KaohsiungSceneData);
    expect(named(plain.root, 'mapped-road')).toHaveLength(data.roads.length);
    expect(named(plain.root, 'domestic-finger-1')).toHaveLength(1);
    expect(lacking(plain)).toContain('maintenance-hangar-exterior');
    expect(visualDescription(plain, 'FACILITY-350949403')).toBeUndefined();
    expect(visualDescription(model, 'FACILITY-350949403')!.architecture).toContain('西側維修棚');
  });

  test.each([
    ['the tower', 'FACILITY-526614961', [-900, 30, -494], [1, 0, 0], [-859, -850]],
    ["the hangar's wall", 'FACILITY-350949403', [-1300, 5, 470], [-1, 0, 0], [-1346, -1343]],
    ["the deck's side", 'DEPARTURE-ROAD', [-1010, 11.5, 700], [0, 0, -1], [-1011, -1009]],
  ])('turns %s outward', (_, id, from, direction, [min, max]) => {
    // A one-sided wall that faced inward would let the ray through to a farther surface. The
    // tower's ray starts at x -900 and has to stop between -859 and -850, on the near side of the
    // point at -849 that the plan gives for the tower.
    const [{ point }] = hits(model.features.get(id)!, from, direction);
    expect(point.x).toBeGreaterThan(min);
    expect(point.x).toBeLessThan(max);
    // This matters for the deck, whose ray runs along z: its x cannot change, so the depth is
    // limited here instead, to a hit beyond z 665.
    expect(Math.abs(point.z - from[2])).toBeLessThan(35);
  });

  test('hides the static ends of bridges beside the movable ones, and needs few draw calls', () => {
    const own = buildKaohsiung(data);
    finishNow(mergeKaohsiungMeshesInSlices(own));
    createBoardingBridges({ data, group: own.groups.gates });
    const shown = (name: string) => named(own.root, name).filter(isVisibleWithParents).length;
    expect(
      ['source-bridge-segment', 'end-frames', 'bridge-support-wheels', 'bridge-support-frames'].map(shown),
    ).toEqual([data.bridges.length, 0, 0, 1]);
    // The single roads stay in the tree after the merge, but on the tap layer alone. `mask` has
    // one bit for each layer, so equality rules out the default layer as well.
    const roads = named(own.root, 'mapped-road');
    expect(roads.every(({ layers }) => layers.mask === 1 << TAP_LAYER)).toBe(true);
    expect(named(own.root, 'Still meshes of roads').length).toBeLessThan(15);
  });
});

describe('the terminals', () => {
  const terminalOf = (source: KaohsiungSceneData) => featureOf(source, 'INT');
  const upperProfile = (upper_profile: string) => (copy: KaohsiungSceneData) =>
    Object.assign(copy.terminal_facade_revision!, { upper_profile, side_roof_rise: 3, crown_rise: 3, front_bow: 4 });

  /** Returns the first object that is visible from (u, height, v) in the terminal's frame. Back faces are ignored. */
  function seen(own: SceneModel, [u, y, v]: number[], [du, dy, dv]: number[]): string {
    const { frame } = terminalOf(data).terminal_detail!;
    // A position is shifted and turned, but a direction may only be turned, hence the origin of
    // [0, 0]. TO_ROAD becomes the terminal's v axis, about (-0.033, 0.999) in x and z.
    const [[x, z], [dx, dz]] = [frameToScene(frame, u, v), frameToScene({ ...frame, origin: [0, 0] }, du, dv)];
    const [first] = hits(own.features.get('INT')!, [x, y, z], [dx, dy, dz]).filter(
      ({ object }) => !(object instanceof InstancedMesh),
    );
    // Undefined if the ray meets nothing, which then fails against the expected name.
    return first?.object.name;
  }
  const [DOWN, EAST, WEST, TO_ROAD, TO_RUNWAY] = [
    [0, -1, 0],
    [1, 0, 0],
    [-1, 0, 0],
    [0, 0, 1],
    [0, 0, -1],
  ];

  // The rays start well outside the building: v -50 is 50 m in front of the piers' free ends, and
  // a height of 60 is far above the terminal's 28 m. The connector spans v 189 to 216, so 203 is
  // near its middle.
  test.each([
    ['opaque-shell-west', [8, 60, 10], DOWN],
    ['curved-glazing-east', [276, 60, 178], DOWN],
    ['elliptical-end-west--1', [8, 8, -50], TO_ROAD],
    ['wing-diamond-west', [15.6, 9.7, -50], TO_ROAD],
    ['runway-side-glazing', [149.5, 12, 100], TO_ROAD],
    ['connector-curved-roof', [60, 60, 203], DOWN],
    ['connector-node-pyramid-east', [285, 60, 203], DOWN],
    ['connector-arched-window-west', [-50, 15, 203], EAST],
    ['connector-arched-window-east', [350, 15, 203], WEST],
    ['bowed-upper-glass', [151, 22, 320], TO_RUNWAY],
    ['landside-triangle-4', [175, 20, 320], TO_RUNWAY],
    ['central-roof-with-skylight-openings', [153, 60, 230], DOWN],
    ['central-hall-roof-skylight', [145.8, 60, 230], DOWN],
  ])('show %s from outside', (name, from, direction) => {
    expect(seen(model, from, direction)).toBe(name);
  });

  // Each row changes a record and expects the surface that takes over. The ray for
  // `upper-glass--1` runs at a height of 26, over the connector's roof at 12 + 7.5 = 19.5 and the
  // hall's at 18, and so reaches the upper storey, which begins at v 242.
  test.each<[string, number[], number[], (copy: KaohsiungSceneData) => unknown]>([
    ['roof-west-continuous', [8, 60, 10], DOWN, (copy) => (copy.wing_shell_revision!.profile = 'other')],
    [
      'roof-west-1',
      [8, 60, 20],
      DOWN,
      (copy) => {
        // Another shell profile alone gives one continuous roof, as in the row above; the separate
        // bays also need the wing's own profile changed. Twelve bays over 189 m are 15.75 m each,
        // so v 20 lies in the second, numbered 1.
        copy.wing_shell_revision = undefined;
        terminalOf(copy).concourse_detail!.wings[0].roof_profile = 'bays';
      },
    ],
    ['upper-glass--1', [151, 26, 200], TO_ROAD, (copy) => (copy.terminal_facade_revision = undefined)],
    ['flat-front-side-arched-upper-body', [151, 60, 250], DOWN, upperProfile('flat-front-side-arch')],
    ['curved-upper-crown', [151, 60, 250], DOWN, upperProfile('bowed')],
    ['bowed-upper-body', [100, 21, 250], EAST, upperProfile('bowed')],
    ['curved-upper-rear', [151, 21, 230], TO_ROAD, upperProfile('bowed')],
  ])('show %s where other records choose it', (name, from, direction, change) => {
    expect(seen(buildKaohsiung(changed(change)), from, direction)).toBe(name);
  });

  test('are built even without the records for their frame and materials', () => {
    const withoutHall = buildKaohsiung(changed((copy) => (terminalOf(copy).terminal_detail = undefined)));
    expect(named(withoutHall.root, 'connector-barrel-detail')).toEqual([]);
    const untagged = buildKaohsiung(
      changed((copy) => {
        terminalOf(copy).terminal_detail!.status = featureOf(copy, 'DOM').domestic_detail!.status = 'surveyed';
      }),
    );
    const colorOf = (name: string) =>
      ((named(untagged.root, name)[0] as Mesh).material as MeshStandardMaterial).color.getHex();
    const borrowers = ['hall-side-front-window-1', 'interterminal-link-small-window', 'domestic-roof-head-vent'];
    expect(borrowers.map(colorOf)).toEqual([0x4c8590, 0x49757b, 0xaeb9bd]);
  });

  test('have a lounge at each bridge, curved walkways, and no blank signs where no canvas is available', () => {
    expect(data.bridges.filter(({ id }) => named(model.root, `lounge-body-${id}`).length !== 1)).toEqual([]);
    const [root, tip, otherTip, otherRoot] = featureOf(data, 'DOM').parts!.find(
      ({ name }) => name === 'domestic-finger-1',
    )!.points;
    const [x, z] = meanPoint([root, tip, otherTip, otherRoot]);
    const [{ point, object, face }] = hits(model.features.get('DOM')!, [x, 20, z], DOWN);
    const heightBetween = (...corners: PlanPoint[]) => object.userData.heightAt(...meanPoint(corners));
    // The roof is an arch across the walkway: 3.45 m high halfway along a long side, and 4.2 m at
    // the centre and in the middle of the free end. One decimal in `closeTo` means within 0.05.
    expect([point.y, face!.normal.y, heightBetween(root, tip), heightBetween(tip, otherTip)]).toEqual([
      expect.closeTo(4.2, 1),
      expect.closeTo(1, 1),
      expect.closeTo(3.45, 1),
      expect.closeTo(4.2, 1),
    ]);
    const signs = ['roof-name-bilingual', 'entrance-name-bilingual', 'domestic-terminal-sign'];
    // The three names find two objects in all, and both have to be hidden.
    expect(signs.flatMap((name) => named(model.root, name)).map(isVisibleWithParents)).toEqual([false, false]);
  });
});

describe('the lights', () => {
  test("follow the time of day and the switch, and restore the glass's own colour", () => {
    const own = buildKaohsiung(data);
    const surroundings = attachKaohsiungSurroundings(own, data);
    const lighting = addKaohsiungAirportLighting(own, data);
    const glass = own.materials.domesticGlass as MeshStandardMaterial;
    const glowing = () => [
      lighting.navigation.visible,
      glass.emissive.getHex() > 0,
      surroundings.root.children[0].visible,
    ];
    expect(glowing()).toEqual([false, false, false]);
    own.night(true);
    expect(glowing()).toEqual([true, true, true]);
    const lit = Object.entries(own.materials).filter(
      ([, material]) => (material as MeshStandardMaterial).emissive.getHex() > 0,
    );
    expect(lit.map(([key]) => key).sort()).toEqual(['concourseGlass', 'domesticGlass', 'terminalGlass']);
    own.setCityLightingState({ altitude: -18, enabled: false });
    expect(glowing()).toEqual([false, false, false]);

    // A second call must hand back the same object, compared by identity, and not add the lamps
    // again.
    expect(attachKaohsiungSurroundings(own, data)).toBe(surroundings);
    expect(addKaohsiungAirportLighting(own, data)).toBe(lighting);
    // The model already has its lights and surroundings here, so the errors show that the
    // airport's code is checked before an earlier result is handed back.
    const other = { ...data, meta: { ...data.meta, icao: 'RCSS' as const } };
    expect(() => attachKaohsiungSurroundings(own, other)).toThrow('KHH context scope required');
    expect(() => addKaohsiungAirportLighting(own, other)).toThrow('KHH airport lighting scope required');

    const forecourts = [
      [-1010, 675],
      [-560, 718],
    ];
    const isLit = ([x, z]: number[]) => lighting.frontage.some((pool) => Math.hypot(pool.x - x, pool.z - z) < 40);
    expect(forecourts.map(isLit)).toEqual([true, true]);
    // Counts the cells of 120 by 110 m that contain a pool, which shows how widely the pools are
    // spread. One at (-1010, 675) falls into `-9,6`, since `floor` rounds down for negative
    // numbers too.
    const cells = lighting.pools.map(({ x, z }) => `${Math.floor(x / 120)},${Math.floor(z / 110)}`);
    expect(new Set(cells).size).toBe(16);
    expect(named(own.root, 'RCKH RWY 09 MALSR sequenced flashers')).toHaveLength(1);
  });

  test('leave unpaved taxiways dark', () => {
    const lampsOf = (source: KaohsiungSceneData) =>
      addKaohsiungAirportLighting(buildKaohsiung(source), source).lampCount;
    // Drops the taxiways that carry a `current_status`. The next check makes sure that there are
    // some; otherwise equal lamp counts would prove nothing.
    const withoutOldBend = { ...data, taxiways: data.taxiways.filter(({ current_status }) => !current_status) };
    expect(withoutOldBend.taxiways.length).toBeLessThan(data.taxiways.length);
    expect(lampsOf(data)).toBe(lampsOf(withoutOldBend));
  });
});

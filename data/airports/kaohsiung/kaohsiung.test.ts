import { Box3, type InstancedMesh, Mesh, type MeshStandardMaterial, type Object3D, Raycaster, Vector3 } from 'three';
import { beforeAll, describe, expect, test } from 'vitest';
import { addKaohsiungAirportLighting } from '../../../app/src/airports/kaohsiung/airport-lighting';
import { buildKaohsiung } from '../../../app/src/airports/kaohsiung/build-kaohsiung';
import { drawKaohsiungTogetherSteps } from '../../../app/src/airports/kaohsiung/draw-together';
import { kaohsiungLandsideLayout } from '../../../app/src/airports/kaohsiung/landside/layout-table';
import { correctRampElevations } from '../../../app/src/airports/kaohsiung/landside/ramp-profile';
import type { KaohsiungSceneData } from '../../../app/src/airports/kaohsiung/scene-data';
import { attachKaohsiungSurroundings } from '../../../app/src/airports/kaohsiung/surroundings/surroundings';
import { kaohsiungSurroundingsData } from '../../../app/src/airports/kaohsiung/surroundings/surroundings-table';
import { planLounges } from '../../../app/src/airports/kaohsiung/terminals/lounge-plan';
import { createBoardingBridges } from '../../../app/src/scene/blocks/airfield/boarding-bridges';
import { finishSteps } from '../../../app/src/scene/blocks/geometry/build-steps';
import { TAP_LAYER } from '../../../app/src/scene/blocks/geometry/drawn-together';
import { type SceneModel, visualDescription } from '../../../app/src/scene/contracts/scene-model';
import { isShown } from '../../../app/src/scene/selection/highlight';
import { checkGates, type ParkedGate } from '../gate-check';
import { buildKaohsiungData } from './kaohsiung';
import { planLandside } from './landside-layout';
import { planNearSurroundings } from './near-surroundings';

let data: KaohsiungSceneData;
let parked: readonly ParkedGate[];
let model: SceneModel;

beforeAll(() => {
  ({ data, parked } = buildKaohsiungData());
  model = buildKaohsiung(data);
}, 120_000);

/** What each detail builder leaves in the scene. */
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
];

const named = (root: Object3D, name: string) => root.getObjectsByProperty('name', name);
const instances = (root: Object3D, name: string) =>
  (named(root, name) as InstancedMesh[]).reduce((sum, { count }) => sum + count, 0);
const lacking = ({ root }: SceneModel) =>
  DETAILS.filter((name) => named(root, name).every((object) => new Box3().setFromObject(object).isEmpty()));
const featureOf = (source: KaohsiungSceneData, id: string) => source.features.find((feature) => feature.id === id)!;

function changed(change: (copy: KaohsiungSceneData) => unknown): KaohsiungSceneData {
  const copy = structuredClone(data);
  change(copy);
  return copy;
}

function hits(root: Object3D, from: number[], direction: number[]) {
  root.updateMatrixWorld(true);
  const ray = new Raycaster(new Vector3(...from), new Vector3(...direction));
  return ray.intersectObject(root).filter(({ object }) => object instanceof Mesh);
}

describe('the shipped data', () => {
  test('gives every builder something to build', () => {
    expect(lacking(model)).toEqual([]);
    const { length: bridges } = data.bridges;
    expect(named(model.root, 'source-bridge-segment')).toHaveLength(2 * bridges);
    expect(instances(model.root, 'opaque-end-seals')).toBe(bridges);
    expect(planLounges(featureOf(data, 'INT').concourse_detail!, data.bridges)).toHaveLength(bridges);
    for (const { id } of data.parking)
      expect(instances(model.features.get(id)!, 'Parked car paint'), id).toBeGreaterThan(200);
    const network = model.root.getObjectByName('continuous-landside-road-network')!;
    const besideTheDashes = [0, 0.25, 0.5, 0.75].map(
      (x) => hits(network, [x - 558, 1, 733], [0, -1, 0])[0].object.name,
    );
    expect(besideTheDashes).toContain('road-lane-dashes-and-crosswalk');
  });

  test.each<[string, (copy: KaohsiungSceneData) => unknown]>([
    ['kaohsiung-current-tower', (copy) => (featureOf(copy, 'FACILITY-526614961').tower_detail!.profile = 'round')],
    ['domestic-landside-detail', (copy) => (featureOf(copy, 'DOM').domestic_detail!.status = 'surveyed')],
    ['maintenance-hangar-exterior', (copy) => (featureOf(copy, 'FACILITY-350949403').height = 13)],
    ['nasc-source-matched-complex', (copy) => featureOf(copy, 'FACILITY-1004866372').points!.pop()],
    ['bridge-end-details', (copy) => (copy.bridge_visual_details!.model.frame_width = 1.45)],
    ['reviewed-J-H-endcap-closure', (copy) => (copy.taxiways.find(({ id }) => id === 'TWY-OSM-501300389')!.width = 34)],
  ])('loses %s, and nothing else, when its record does not match', (name, change) => {
    expect(lacking(buildKaohsiung(changed(change)))).toEqual([name]);
  });

  test("is what the page's tables were written from", () => {
    const asWritten = (content: unknown) => JSON.stringify(content);
    expect(asWritten(planLandside(data)) === asWritten(kaohsiungLandsideLayout), 'the landside').toBe(true);
    expect(asWritten(planNearSurroundings(data)) === asWritten(kaohsiungSurroundingsData), 'the surroundings').toBe(
      true,
    );
  }, 60_000);

  test('has ramps that meet the ground and each other, and no road twice', () => {
    const paths = featureOf(data, 'DEPARTURE-ROAD').paths!.map(correctRampElevations);
    const levels = new Map(data.roads.flatMap(({ points }) => points.map((point) => [String(point), [0.07]])));
    for (const { points, elevations_m } of paths) {
      for (const [i, point] of points.entries())
        levels.set(String(point), [...(levels.get(String(point)) ?? []), elevations_m[i]]);
    }
    for (const end of paths.flatMap(({ points }) => [points[0], points.at(-1)])) {
      const met = levels.get(String(end))!;
      expect(met.length, String(end)).toBeGreaterThan(1);
      expect(Math.max(...met) - Math.min(...met), String(end)).toBeLessThan(0.02);
    }
    expect(named(model.root, 'mapped-road').length + kaohsiungLandsideLayout.roads.length).toBe(data.roads.length);
  });

  test('has a stand refused when its aircraft would touch a lounge', () => {
    const { stop, heading, ...rest } = parked.find(({ gate }) => gate.ref === '23')!;
    const tooFarIn = { ...rest, heading, stop: [stop[0] - 14, stop[1] + 3] as [number, number] };
    expect(checkGates(data, [tooFarIn]).faults.join()).toContain('the lounge of BRIDGE-23');
  });
});

describe('the builder', () => {
  test('refuses what it cannot build', () => {
    const withMeta = (meta: object) => () => buildKaohsiung({ ...data, meta: { ...data.meta, ...meta } });
    expect(withMeta({ icao: 'RCSS' })).toThrow('小港建模器收到其他機場資料');
    expect(withMeta({ bounds: [0, 1, 2] })).toThrow('小港模型缺少有效範圍');
    expect(() => model.scenario('planned')).toThrow('小港目前只提供現況場景');
  });

  test('falls back to mapped roads and plain volumes without the audit', () => {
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
  ])('turns %s outward', (_, id, from, direction, [least, most]) => {
    const [{ point }] = hits(model.features.get(id)!, from, direction);
    expect(point.x).toBeGreaterThan(least);
    expect(point.x).toBeLessThan(most);
    expect(Math.abs(point.z - from[2])).toBeLessThan(35);
  });

  test('shows no still end of a bridge beside the moving ones, and needs few draws', () => {
    const own = buildKaohsiung(data);
    finishSteps(drawKaohsiungTogetherSteps(own));
    createBoardingBridges({ data, group: own.groups.gates });
    const shown = (name: string) => named(own.root, name).filter(isShown).length;
    expect(
      ['source-bridge-segment', 'end-frames', 'bridge-support-wheels', 'bridge-support-frames'].map(shown),
    ).toEqual([data.bridges.length, 0, 0, 1]);
    const roads = named(own.root, 'mapped-road');
    expect(roads.every(({ layers }) => layers.mask === 1 << TAP_LAYER)).toBe(true);
    expect(named(own.root, 'Still meshes of roads').length).toBeLessThan(15);
  });
});

describe('the lights', () => {
  const NIGHT = { altitude: -18, preview: true };

  test('follow the night and the switch, and give the glass its own colour back', () => {
    const own = buildKaohsiung(data);
    const surroundings = attachKaohsiungSurroundings(own, data);
    const lighting = addKaohsiungAirportLighting(own, data);
    const glass = own.materials.domesticGlass as MeshStandardMaterial;
    const glowing = () => [
      lighting.navigation.visible,
      glass.emissive.getHex() > 0,
      surroundings.lightingState.street > 0,
    ];
    expect(glowing()).toEqual([false, false, false]);
    own.setCityLightingState!(NIGHT);
    expect(glowing()).toEqual([true, true, true]);
    own.setCityLightingState!({ ...NIGHT, enabled: false });
    expect(glowing()).toEqual([false, false, false]);

    expect(attachKaohsiungSurroundings(own, data)).toBe(surroundings);
    expect(addKaohsiungAirportLighting(own, data)).toBe(lighting);
    const other = { ...data, meta: { ...data.meta, icao: 'RCSS' as const } };
    expect(() => attachKaohsiungSurroundings(own, other)).toThrow('KHH context scope required');
    expect(() => addKaohsiungAirportLighting(own, other)).toThrow('KHH airport lighting scope required');

    const cells = lighting.pools.map(({ x, z }) => `${Math.floor(x / 120)},${Math.floor(z / 110)}`);
    expect(new Set(cells).size).toBe(16);
    expect(named(own.root, 'RCKH RWY 09 MALSR sequenced flashers')).toHaveLength(1);
  });

  test('leave a taxiway dark that is not paved', () => {
    const lampsOf = (source: KaohsiungSceneData) =>
      addKaohsiungAirportLighting(buildKaohsiung(source), source).lampCount;
    const withoutOldBend = { ...data, taxiways: data.taxiways.filter(({ current_status }) => !current_status) };
    expect(withoutOldBend.taxiways.length).toBeLessThan(data.taxiways.length);
    expect(lampsOf(data)).toBe(lampsOf(withoutOldBend));
  });
});

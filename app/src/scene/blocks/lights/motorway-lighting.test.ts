/*
 * Runs `addMotorwayLighting` on short straight roads in a minimal model, and checks which lamps
 * remain and how their light follows the street level. `light` builds the model and returns it
 * with the result; `places` reduces that to the rounded x of each lit point on the centre line,
 * which is enough to identify a lamp because the roads run along x.
 */
import { Group, type InstancedMesh, type Mesh } from 'three';
import { expect, test } from 'vitest';
import type { Polyline } from '../../../core/plan';
import type { AirportSceneData } from '../../contracts/scene-data';
import { createSceneLights } from '../../contracts/scene-lights';
import type { SceneModel } from '../../contracts/scene-model';
import type { RoadSegment } from '../roads/surfaces';
import { addMotorwayLighting } from './motorway-lighting';

/**
 * The point at x = 100 splits the road, so the lamp spacing has to carry over from one segment to
 * the next.
 */
const road = (changes: Partial<RoadSegment> = {}): RoadSegment => ({
  id: 'M',
  kind: 'motorway',
  width: 12,
  points: [[0, 0], [100, 0], [180, 0]], // biome-ignore format: short
  ...changes,
});

function light(roads: RoadSegment[], changes: Partial<SceneModel> = {}, icao = 'RCTP', centers?: Polyline) {
  // `changes` comes last, so a test can replace any part of the model.
  const model = {
    groups: { roads: new Group() },
    surroundings: { data: { roads } },
    ...createSceneLights(),
    ...changes,
  } as unknown as SceneModel;
  const data = { meta: { icao }, roads: icao === 'RCSS' ? roads : [] } as unknown as AirportSceneData;
  return { model, ...addMotorwayLighting(model, data, { ...(centers && { centers }) }) };
}
const places = (...given: Parameters<typeof light>) => light(...given).lamps.map(({ cx }) => Math.round(cx));

test('places lamps every 75 m beside the road, with their arms above it', () => {
  const { lamps, roadCount } = light([road({ name: '中山高速公路' })]);
  // The spot at 100 is not below the first segment's length of 100, so it carries over as 0 m on
  // the second segment, followed by 75 m, which is x = 175.
  expect([lamps.map(({ cx }) => cx), roadCount]).toEqual([[25, 100, 175], 1]);
  // z is half the width of 12 plus 0.7 beyond the kerb, and the arm points back to the road.
  expect(lamps[0]).toMatchObject({ x: 25, z: 6.7, y: 0.1, dx: 0, dz: -1, height: 10, road_name: '中山高速公路' });
  // The road ends 1 m before the first lamp would stand.
  expect(places([road({ points: [[0, 0], [24, 0]] })])).toEqual([]); // biome-ignore format: short
});

// `kind: undefined` overrides the default 'motorway', so that only the class in `highway` or the
// id can match.
test.each<[string, Partial<RoadSegment>, string, boolean]>([
  ['lights a motorway that is recognised by its name', { kind: 'primary', name: '五股楊梅高架道路' }, 'RCTP', true],
  ['lights a slip road', { kind: undefined, highway: 'motorway_link' }, 'RCTP', true],
  ['does not light other roads', { kind: 'trunk' }, 'RCTP', false],
  ['does not light a tunnel', { tunnel: true }, 'RCTP', false],
  ['lights a road in the list of Songshan', { kind: undefined, id: 48769251 }, 'RCSS', true],
  ['does not light a road with the same id at another airport', { kind: undefined, id: 48769251 }, 'RCTP', false],
])('%s', (_, changes, icao, isLit) => {
  expect(places([road(changes)], {}, icao).length > 0).toBe(isLit);
});

test('two carriageways share their lamps, and get none near other lamps at the same height', () => {
  // The lamps of N stand at z = -13.3 and those of M at 6.7. Both round to the same 30 m cell, and
  // the road listed first keeps its lamps.
  const opposite = road({ id: 'N', points: [[0, -20], [180, -20]] }); // biome-ignore format: short
  expect(light([road(), opposite]).lamps.map(({ road_id }) => road_id)).toEqual(['M', 'M', 'M']);
  const parkingLighting = { lamps: [{ x: 100, y: 0, z: 30, dx: 1, dz: 0, height: 9 }] };
  // The lamp at x = 100 is 23.3 m from the parking lamp, within the range of 35 m; the others are
  // at least 75 m away along x.
  expect(places([road()], { parkingLighting })).toEqual([25, 175]);
  // Higher terrain lifts the road's lamps out of the 2 m height range of the parking lamp, which
  // stays at y = 0.
  expect(places([road()], { parkingLighting, terrainHeight: () => 3 })).toEqual([25, 100, 175]);
  // x = 100 is exactly 6500 m from the centre and still counts as near; x = 25 is 6575 m away.
  expect(places([road()], {}, 'RCTP', [[6600, 0]])).toEqual([100, 175]);
});

test('the lamps and their light on the road follow the level of the street lights', () => {
  const { model, root } = light([road()]);
  // Relies on the order in which the meshes are added to `root`; the skipped one holds the arms.
  const [poles, , heads, pools, glow] = root.children as (InstancedMesh & Mesh)[];
  const state = () => {
    const { opacity } = pools.material as { opacity: number } & typeof pools.material;
    const { emissiveIntensity } = heads.material as unknown as { emissiveIntensity: number };
    return [emissiveIntensity, opacity, pools.visible, glow.visible];
  };
  // The lamps are built dark, before the model has set any level.
  expect([poles.count, state()]).toEqual([3, [0, 0, false, false]]);
  model.night(true);
  expect(state()).toEqual([1.1, 0.15, true, true]);
  model.setCityLightingState({ altitude: 48 });
  expect(state()).toEqual([0, 0, false, false]);
  // Turning the light off leaves the list of lamps unchanged.
  expect(model.highwayLighting?.lamps).toHaveLength(3);
});

test('without motorways it only sets the road surface of the model', () => {
  const { model, lamps, root } = light([road({ kind: 'residential' })]);
  expect([lamps, root.children, model.highwayLighting]).toEqual([[], [], undefined]);
  // The surface covers all roads, and is set before the motorways are selected.
  expect(model.roadSurface!.near(50, 0)).toBeCloseTo(0.1);
});

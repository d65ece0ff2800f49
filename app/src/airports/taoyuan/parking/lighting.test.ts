/*
 * Checks where lamps are planned, how their light is baked into a texture and how the finished
 * lighting follows the scene's night state. Planning is tested on plain airport data with one car
 * park or one road, so lamp positions can be worked out by hand. The light field is read back
 * pixel by pixel, and the last tests attach the lighting to a minimal scene model. Exact
 * coordinates in the expectations follow from the default car park and road below, so changing
 * those defaults breaks them.
 */
import { Group, type InstancedMesh, Mesh, MeshStandardMaterial } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { AirportSceneData, ParkingArea } from '../../../scene/contracts/scene-data';
import { createSceneLights } from '../../../scene/contracts/scene-lights';
import type { SceneModel } from '../../../scene/contracts/scene-model';
import { terminalToScene } from '../terminals/terminal-frames';
import { clashesWithT2Annex, planParkingLamps } from './lamps';
import { bakeParkingLightField } from './light-field';
import { addTaoyuanParkingLighting } from './lighting';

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
/**
 * Runs straight along x for 200 m, 100 m away from the edge of the default car park, so it doesn't
 * disturb the lamps there.
 */
const road = (changes: Partial<RoadSegment> = {}): RoadSegment => ({ id: 'R', width: 8, points: [[500, -100], [700, -100]], ...changes }); // biome-ignore format: short
const airport = (changes: Partial<AirportSceneData> = {}) =>
  ({
    meta: { icao: 'RCTP' },
    parking: [carPark()],
    roads: [],
    features: [],
    ...changes,
  }) as unknown as AirportSceneData;

function modelOf(): SceneModel {
  // Both meshes of the feature share one material, which lets a later test check that lighting
  // doesn't split them.
  const paving = new Mesh(undefined, new MeshStandardMaterial());
  return {
    groups: { roads: new Group() },
    features: new Map([['PARK-1', new Group().add(paving, new Mesh(undefined, paving.material))]]),
    materials: { road: new MeshStandardMaterial() },
    ...createSceneLights(),
  } as unknown as SceneModel;
}

test('lights car parks 1 to 4 where the ground is paved and free', () => {
  const lampsOf = (parking: ParkingArea, changes: Partial<AirportSceneData> = {}) =>
    planParkingLamps(airport({ parking: [parking], ...changes })).lots[0]?.lamps;
  // The unobstructed plan. Its first lamp, near x = 502.65 and z = 10.1, is the one that the
  // obstacles below are placed on.
  const all = lampsOf(carPark());
  expect(all[0]).toMatchObject({ x: 502.65, z: 10.1, y: 0, dx: 1, dz: 0, height: 9, reach: 28, parking: 'PARK-1' });
  expect(all).toHaveLength(8);
  // The name has to match in full: another number, a suffix after the name or a Chinese numeral
  // leaves the car park without a lot.
  for (const name of ['5號停車場', '1號停車場北側', '四號停車場']) expect(lampsOf(carPark({ name }))).toBeUndefined();

  // Covers x from 501 to 511 and z from 5 to 15, and so contains the first lamp. It serves both as
  // a hole in the paving and as the outline of a terminal.
  const hole = rectangle(501, 5, 10, 10);
  const surfaceLayout = { parking: { 'PARK-1': [[carPark().points, hole]] } } as never;
  const terminal = { id: 'T', kind: 'terminal', center: [0, 0], points: hole } as never;
  // Covers x from 501 to 503, just enough to reach the first lamp.
  const acrossIt = road({ points: [[502, -90], [502, 90]], width: 2 }); // biome-ignore format: short
  for (const changes of [{ surfaceLayout }, { features: [terminal] }, { roads: [acrossIt] }]) {
    // The plan may move lamps elsewhere, so this checks that the spot is empty and not how many
    // lamps remain.
    expect(lampsOf(carPark(), changes).some(({ x, z }) => Math.hypot(x - 502.65, z - 10.1) < 1)).toBe(false);
  }
});

test('lights the roads between the terminals every 42 m from one kerb, at the height of the road', () => {
  const lampsOf = (...roads: RoadSegment[]) => planParkingLamps(airport({ parking: [], roads })).road;
  const raised = lampsOf(road({ elevations: [6, 8] }));
  // The road climbs 2 m over 200 m, so the lamp at x = 520 stands at 6.2 m. After 688 the next
  // step of 42 m would land at 730, beyond the end of the road.
  expect(raised.map(({ poolX, y }) => [poolX, y])).toEqual([520, 562, 604, 646, 688].map((x) => [x, expect.closeTo(6 + (x - 500) / 100)])); // biome-ignore format: short
  expect(raised[0]).toMatchObject({ x: 520, z: -100 + 4.6, dz: -1, reach: 24, height: 8 });
  // A second road 20 m beside the first adds no lamps, since the total stays at five.
  expect(lampsOf(road(), road({ points: [[500, -80], [700, -80]] }))).toHaveLength(5); // biome-ignore format: short
  const unlit = [{ buried: true }, { covered: true }, { service: 'parking_aisle' }, { height: -5 }, { points: rectangle(1200, 0, 90, 9) }]; // biome-ignore format: short
  for (const changes of unlit) expect(lampsOf(road(changes))).toEqual([]);
});

test('places no lamp in the building of car park 4, and lights the road there from the other kerb', () => {
  const at = (x: number, z: number, y = 0) => {
    const [sceneX, sceneZ] = terminalToScene('T2', x, z);
    return clashesWithT2Annex({ x: sceneX, z: sceneZ, y, dx: 1, dz: 0, height: 8 });
  };
  // Moving the post from -129.5 to -131 takes its arm out of the building as well. Over the link
  // the height decides: a lamp at y = 8 is above it, one on the ground is inside.
  expect([at(-137, 5), at(-119.65, 70), at(-129.5, 70), at(-131, 70), at(-80, 5, 8), at(-80, 5)]).toEqual([
    true,
    true,
    true, // only its arm is inside
    false,
    false, // stands above the link
    true,
  ]);
  const along: PlanPoint[] = [terminalToScene('T2', -132, 65), terminalToScene('T2', -132, 25)];
  const [lamp] = planParkingLamps(airport({ parking: [], roads: [road({ points: along })] })).road;
  // The building lies towards larger x, so the post must stand on the smaller side of the light
  // that it casts on the road.
  expect(lamp.x).toBeLessThan(lamp.poolX!);
});

test("lights a road below Terminal 2's roofs without posts, on the ground and on the departures deck", () => {
  const lampsAlong = (x: number, height: number) => {
    const points = [terminalToScene('T2', x, 60), terminalToScene('T2', x, -60)];
    return planParkingLamps(airport({ parking: [], roads: [road({ points, height, width: 14.5 })] }));
  };
  // The middle case is the departures deck at 8.4 m, the others are on the ground.
  for (const { road: posts, roofed } of [lampsAlong(-84, 0), lampsAlong(-84, 8.4), lampsAlong(91, 0)]) {
    // The road is 120 m long, which fits three lamps if they are spaced as on open roads: at 20,
    // 62 and 104 m.
    expect([posts.length, roofed.length]).toEqual([0, 3]);
  }
  expect(lampsAlong(-84, 8.4).roofed[0]).toMatchObject({ y: 8.4, reach: 24 });
});

test('stores lamps on the ground and on raised roads separately in the light field', () => {
  const lamp = { x: 0, y: 0, z: 0, dx: 1, dz: 0, height: 9, reach: 28 };
  const { texture, bounds, bytes } = bakeParkingLightField([lamp, { ...lamp, x: 200, y: 6, reach: 24 }]);
  // The lamps reach from x = -28 to 224 and from z = -28 to 28. A margin of 2 m on each side gives
  // the origin -30, -30 and the size 256 by 60.
  expect([bounds, bytes]).toEqual([[-30, -30, 256, 60], 384 * 144 * 4]);
  const pixelAt = (x: number, z: number) => {
    // The outer samples lie on the edges of the rectangle, so 384 columns make 383 steps and 144
    // rows make 143.
    const column = Math.round(((x - bounds[0]) / bounds[2]) * 383);
    const row = Math.round(((z - bounds[1]) / bounds[3]) * 143);
    return [...(texture.image.data as Uint8Array).slice((row * 384 + column) * 4, (row * 384 + column) * 4 + 4)];
  };
  // A single lamp has brightness 1 at its centre, which becomes byte 140 and not 255.
  const full = Math.round((1 - Math.exp(-0.8)) * 255);
  // The nearest sample can be a fraction of a metre off the lamp, hence the tolerance of 5. The
  // lamp at y = 0 fills red, while the one at y = 6 is above the limit of 1.3 m and fills green.
  expect(pixelAt(0, 0)).toEqual([expect.closeTo(full, -1), 0, 0, 255]);
  expect(pixelAt(200, 0)).toEqual([0, expect.closeTo(full, -1), 0, 255]);
  // Just inside the reach of 28 m the light has already faded to zero, so a pool has no visible
  // rim.
  expect(pixelAt(0, 27.9)).toEqual([0, 0, 0, 255]);
  // Without lamps the texture is still valid, black and opaque.
  expect(bakeParkingLightField([]).texture.image.data!.slice(0, 4)).toEqual(new Uint8Array([0, 0, 0, 255]));
});

test("follows the city's street lights and the night switch", () => {
  const model = modelOf();
  const lighting = addTaoyuanParkingLighting(model, airport({ roads: [road()] }))!;
  const lens = (lighting.root.getObjectByName('Parking road lamp lenses') as InstancedMesh)
    .material as MeshStandardMaterial;
  const state = () => [lighting.level, lens.emissiveIntensity, lighting.enabled, lighting.glow.visible];
  expect(state()).toEqual([0, 0, false, false]);
  model.night(true);
  expect(state()).toEqual([1, 1.5, true, true]);
  // A sun altitude of 2 has to give a level between off and full, so the lamps fade in instead of
  // switching.
  model.setCityLightingState({ altitude: 2 });
  expect(lighting.level).toBeGreaterThan(0.1);
  expect(lighting.level).toBeLessThan(0.9);
  expect(lighting.glow.material.uniforms.brightness.value).toBe(lighting.level);

  const [paving, other] = model.features.get('PARK-1')!.children as Mesh[];
  // The meshes must still share one material after it has been patched.
  expect(paving.material).toBe(other.material);
  expect(
    [paving.material, model.materials.road].map((material) => (material as MeshStandardMaterial).userData),
  ).toEqual([{ parkingLightingField: true }, { parkingLightingField: true }]);
  // A second call returns the existing lighting, even though the data differ, so lamps aren't
  // added twice.
  expect(addTaoyuanParkingLighting(model, airport())).toBe(lighting);
});

test('changes nothing at another airport or without lamps', () => {
  const model = modelOf();
  expect(addTaoyuanParkingLighting(model, airport({ meta: { icao: 'RCSS' } as never }))).toBeNull();
  expect(model.groups.roads.children).toEqual([]);
  addTaoyuanParkingLighting(model, airport({ parking: [] }));
  // Without lamps the road material must stay unpatched; a light field would have set a flag in
  // its userData.
  expect(model.materials.road.userData).toEqual({});
});

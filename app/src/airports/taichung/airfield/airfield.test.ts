/*
 * Checks the airfield's lights, paint, tower and camouflage on a simplified runway along +x, from
 * x = 0 to 3600 and from z = -30 to 30. Expected positions can therefore be read directly as
 * distances along and across it. Helpers make a new site for each build, unless a test passes its
 * own in order to switch the lights.
 */
import { Box3, Group, type Mesh } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { createGroundLook } from '../../../scene/blocks/geometry/ground-look';
import type { AirportSceneData, SceneFeature } from '../../../scene/contracts/scene-data';
import { createSceneLights } from '../../../scene/contracts/scene-lights';
import { TAICHUNG_FRAME } from '../frame';
import type { TaichungSite } from '../site';
import { buildTaichungAirfieldVisual } from './airfield-visual';
import { buildCamouflageTexture } from './camouflage';
import { placeTaichungTower } from './control-tower';

// biome-ignore format: along +x
const runway = { id: 'RCMQ-RWY', kind: 'runway', name: '18/36', width: 60, points: [[0, 0], [3600, 0]] };
const airport = { meta: { icao: 'RCMQ', ...TAICHUNG_FRAME }, features: [runway] } as unknown as AirportSceneData;
const createSite = () =>
  ({
    groups: { airfield: new Group(), buildings: new Group() },
    features: new Map(),
    selectables: [],
    groundLook: createGroundLook({ countryside: 0, axis: [1, 0] }),
    ...createSceneLights(),
  }) as unknown as TaichungSite;

/**
 * Gives all `ways` the same line across the runway at x = 900, on flat ground, so that lamps of
 * different ways compete for the same places.
 */
function buildVisual(ways: number[] = [], site = createSite()) {
  // biome-ignore format: across the runway
  const points: PlanPoint[] = [[900, -90], [900, 90]];
  const taxiways = ways.map((way) => ({ id: `${way}:0`, source_way: way, points, width: 20 }));
  return buildTaichungAirfieldVisual(site, airport, { data: { taxiways }, terrain: { height: () => 0 } });
}

test('flashes run towards each threshold while the lights are on', () => {
  const site = createSite();
  const { approach, update } = buildVisual([], site);
  const { steady, flashers, papi } = approach.layout;
  // Steady lights, only before runway 36: 28 bars of 5, a crossbar of 16, a red bar of 11 and
  // wings of 10, together 177. Flashers: 10 before runway 18 and 21 before runway 36.
  expect([steady.length, flashers.length, papi.length]).toEqual([177, 31, 8]);
  const phaseAt = (x: number) => flashers.find(({ position }) => position[0] === x)!.phase;
  // The farthest light flashes first, at phase 0. For runway 18 the nearest has (300 - 30) / 300 =
  // 0.9; for runway 36, 600 / 630. The phase stays below 1, as that would coincide with the next
  // cycle's start.
  expect([-300, -30, 4500, 3900].map(phaseAt)).toEqual([0, 0.9, 0, 600 / 630]);
  // Left of each landing pilot, with the steepest aim nearest to the runway.
  expect([papi[0], papi[7]].map(({ position, aim }) => [...position, aim])).toEqual([
    [330, 0.65, -45, 3.5],
    [3270, 0.65, 72, 2.5],
  ]);

  const clock = approach.flashers.material.uniforms.sequenceTime;
  // The lights are still off during this step. The clock must then read 1, so it is not a plain
  // sum of the steps.
  update(0.5);
  site.night(true);
  update(5);
  expect(clock.value).toBe(1);
});

test('edge lights are yellow on the last 600 m of the runway, as seen by the pilot', () => {
  const edges = buildVisual().runwayLamps.filter(({ role, color }) => role === 'edge' && color === 0xffcc64);
  // `facing` is the direction in which a light shines. A pilot rolling towards +x sees those that
  // shine towards -x, so -1 belongs to the runway's end at 3600.
  const stations = (facing: number) =>
    edges.filter(({ direction }) => direction![0] === facing).map(({ position }) => position[0]);
  expect([Math.min(...stations(-1)), Math.max(...stations(-1))]).toEqual([3060, 3600]);
  expect([Math.min(...stations(1)), Math.max(...stations(1))]).toEqual([0, 540]);
});

test('listed taxiways have at most one blue light in each cell, and neither lights nor paint on the runway', () => {
  // The first two ways are listed and the last is not. All three are painted.
  const { taxiLamps, taxiwayPaint, bluePaths, chartBluePaths } = buildVisual([107202040, 460161393, 1]);
  expect([bluePaths, chartBluePaths]).toEqual([2, 4]);
  // Keeps the lamps of the crossing and leaves out those of the charted taxiways, which lie
  // farther along z.
  const crossing = taxiLamps.map(({ position }) => position[2]).filter((z) => z < 100);
  expect(crossing).toEqual([-90, -90, -45, -45, 45, 45, 90, 90]);
  const paint = taxiwayPaint.geometry.getAttribute('position');
  // Paint has a point every 5 m, and the one at 30 still counts as runway, so the nearest paint is
  // at 35.
  expect(Math.min(...Array.from({ length: paint.count }, (_, i) => Math.abs(paint.getZ(i))))).toBe(35);
});

test('places the tower on the lowest ground below it, as two meshes, and only in data with the same frame', () => {
  // The ground slopes along x, so the lowest point below the tower differs from the height at its
  // centre.
  const surroundings = { terrainHeight: (x: number) => x / 2, features: [] as SceneFeature[] };
  const { root } = placeTaichungTower(createSite(), airport, surroundings);
  const { min, max } = new Box3().setFromObject(root);
  expect([min.y, max.y]).toEqual([-98, expect.closeTo(-98 + 34.2)]);
  expect(root.getObjectsByProperty('isMesh', true).map((mesh) => (mesh as Mesh).userData.featureId)).toEqual([
    'RCMQ-TOWER',
    'RCMQ-TOWER',
  ]);
  expect(surroundings.features.map(({ name }) => name)).toEqual(['管制塔台']);
  // Even a tiny deviation of the bearing must be refused.
  const turned = { ...airport, meta: { ...airport.meta, bearing: 176.6900001 } };
  expect(() => placeTaichungTower(createSite(), turned, surroundings)).toThrow('塔台約略落位契約不符');
});

test('the camouflage has four colours and no seam', () => {
  // Reads the four bytes of a pixel as one number, so that whole colours can be compared.
  const pixels = new Uint32Array(buildCamouflageTexture(64, 64).data.buffer);
  expect(new Set(pixels).size).toBe(4);
  for (let row = 0; row < 64; row++) expect(pixels[row * 64]).toBe(pixels[row * 64 + 63]);
});

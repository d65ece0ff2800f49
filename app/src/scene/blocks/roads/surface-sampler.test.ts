/*
 * Checks road heights from `createRoadSurfaceSampler` on a made-up hill, with only the model
 * fields that the sampler needs. `at` measures a given road directly, while `near` first looks for
 * a drawn road around a point and otherwise returns the terrain.
 */
import { expect, test } from 'vitest';
import type { AirportSceneData } from '../../contracts/scene-data';
import type { SceneModel } from '../../contracts/scene-model';
import { createRoadSurfaceSampler } from './surface-sampler';
import type { RoadSegment } from './surfaces';

const road = (points: RoadSegment['points'], changes: Partial<RoadSegment> = {}): RoadSegment => ({
  points,
  width: 8,
  ...changes,
});
/**
 * Rises 1 m per 100 m towards positive x and is flat at 0 elsewhere, so heights at negative x come
 * from the road alone.
 */
const hill = (x: number) => Math.max(0, x) / 100;

function sampler(icao: string, around: RoadSegment[], own: RoadSegment[] = []) {
  const model = { surroundings: { data: { roads: around }, terrain: { height: hill } } } as unknown as SceneModel;
  return createRoadSurfaceSampler(model, { meta: { icao }, roads: own } as unknown as AirportSceneData);
}

test('a bridge lies above the ground, and its ramps slope along the road, not along a straight line', () => {
  const bridge = road([[-400, 0], [-300, 0]], { bridge: true }); // biome-ignore format: short
  const ramp = road([[-300, 0], [-300, 50], [-260, 50], [-260, 0], [-260, -400]]); // biome-ignore format: short
  const { at, near } = sampler('RCTP', [bridge, ramp]);
  expect(at(bridge, 1, 0.5)).toBe(8);
  // The corners lie 50, 90 and 140 m along the ramp. At 90 m the height is 8 × (1 − 90 / 100) =
  // 0.8; the straight distance of 40 m would give 4.8.
  expect([at(ramp, 1, 0), at(ramp, 1, 0.5), at(ramp, 2, 0), at(ramp, 3, 0), at(ramp, 3, 1), at(ramp, 4, 1)]).toEqual(
    [8, 6, 4, 0.8, 0.1, 0.1].map((height) => expect.closeTo(height)),
  );
  expect(near(-350, 10)).toBe(8);
  expect(near(-298, 25)).toBeCloseTo(6);
  expect(sampler('RCMQ', [bridge]).near(-350, 10)).toBe(5);
});

test('a road lies on the highest ground under its width', () => {
  // The highest ground is 4 m uphill, half the width: x = 104 gives 1.04. The pavement adds 0.1.
  const slope = road([[0, 0], [200, 0]]); // biome-ignore format: short
  expect(sampler('RCTP', [slope]).near(100, 3)).toBeCloseTo(1.04 + 0.1);
});

test('returns the height of the terrain where no road is near', () => {
  const roads = [
    road([[0, 0], [200, 0]], { height: 5 }), // biome-ignore format: short
    road([[0, 300], [200, 300]], { height: 7, tunnel: 'yes' }), // biome-ignore format: short
    road([[1600, 0], [1700, 0]], { height: 9 }), // biome-ignore format: short
  ];
  const { near, at } = sampler('RCTP', roads);
  // The road's height reaches 4 + 12 = 16 m from its centre line. The tunnel is not indexed, nor
  // is the third road, whose ends are both over 1500 m from the origin.
  expect([near(100, 15.9), near(100, 16.1), near(100, 300), near(1650, 0)]).toEqual([5, 1, 1, 16.5]);
  expect(at(roads[2], 1, 0)).toBe(9);
});

test('returns the drawn height of Taoyuan’s own roads, whose bridges do not raise other roads', () => {
  const own = [
    road([[0, 0], [50, 0]], { bridge: true }), // biome-ignore format: short
    road([[0, 200], [100, 200]], { elevations: [2, 6] }), // biome-ignore format: short
  ];
  const around = road([[50, 0], [50, 90]]); // biome-ignore format: short
  const { near, at } = sampler('RCTP', [around], own);
  expect([near(20, 0), near(50, 200)]).toEqual([0, 4]);
  // This road starts where the airport's own bridge ends, yet gets only ground and pavement,
  // because bridge distances are measured among the surrounding roads alone.
  expect(at(around, 1, 0)).toBeCloseTo(0.54 + 0.1);
});

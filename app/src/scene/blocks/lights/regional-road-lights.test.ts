/*
 * Checks which roads get lamps, that given sites bypass this choice, and that the street level
 * reaches the pavement light. The first test builds twice on one model, because the second call
 * has to find the lamps that the first one recorded there.
 */
import { Group } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { withoutPauses } from '../geometry/sliced-build';
import type { RoadSegment } from '../roads/surfaces';
import { addRegionalRoadLightsInSlices, convertLegacyStreetLights } from './regional-road-lights';

const addRegionalRoadLights = withoutPauses(addRegionalRoadLightsInSlices);

// biome-ignore format: a square
const FENCE: PlanPoint[] = [[0, -50], [200, -50], [200, 50], [0, 50]];
const airport = { meta: { airport_boundary: { points: FENCE } } };
const emptyModel = () => ({ groups: { roads: new Group() } });
const road = (z: number, more: Partial<RoadSegment> = {}): RoadSegment => ({
  id: `road-${z}`,
  kind: 'primary',
  width: 14,
  // biome-ignore format: a line
  points: [[0, z], [420, z]],
  ...more,
});

test('places no lamps at the airport, in tunnels, on sunken roads or near those of an earlier network', () => {
  const model = emptyModel();
  const roads = [road(0), road(100, { tunnel: true }), road(200, { layer: -1 })];
  // Lamps come every 42 m from x = 18.9. The fence drops the five up to 186.9 and leaves the five
  // from 228.9 to 396.9. Their height is the ground's 3 m plus 0.1 m.
  const first = addRegionalRoadLights(model, airport, { roads }, () => 3);
  expect(first.lamps.map(({ center: [x, y, z] }) => [x > 200, y, z])).toEqual(Array(5).fill([true, 3.1, 0]));

  const second = addRegionalRoadLights(model, { meta: {} }, { roads });
  expect(second.lamps.map(({ center }) => center[0] < 200)).toEqual(Array(5).fill(true));
});

test('keeps given positions, and follows the level of the street lights', () => {
  const sites = convertLegacyStreetLights([{ position: [50, 0, 7], road_center: [50, 0], direction: [1, 0] }]);
  const lights = addRegionalRoadLights(emptyModel(), airport, { roads: [road(0)] }, undefined, { sites });
  // The site is inside the fence but stays, as given sites skip the area check. Its height is
  // 0.095 - 0.04 = 0.055.
  expect(lights.lamps).toMatchObject([{ center: [50, expect.closeTo(0.055), 0], width: 12, height: 9 }]);

  const { material } = lights.tiles[0].pools;
  lights.lighting({ street: 0.5 });
  expect(material.opacity).toBe(0.5);
});

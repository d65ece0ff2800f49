/*
 * Checks where a street lamp may stand among roads, houses and ground. Each test builds flat or
 * rising roads, offers one lamp an ordered list of candidate feet, and compares the foot that is
 * chosen. Blocking the earlier candidate shows whether the next one is used.
 */
import { Group } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { finishNow } from '../geometry/sliced-build';
import { buildRibbonGeometry } from '../geometry/surface-geometry';
import { registerDrivingSurface } from '../roads/surfaces';
import { bothKerbs, type LampSurroundings, type LampToPlace, placeLampsInSlices } from './lamp-places';

/** Roads along +x, 100 m long and 8 m wide, which rise from height `from` to height `to`. */
function roadsAt(...roads: { z: number; from?: number; to?: number; oneway?: boolean }[]): Group {
  const group = new Group();
  for (const { z, from = 0, to = from, oneway = true } of roads) {
    // The id follows from z, so the road at z = 0 is the `z0` to which the lamp `beside` refers.
    const ribbon = buildRibbonGeometry([[0, z], [100, z]], 8, [from, to]); // biome-ignore format: short
    registerDrivingSurface(group, ribbon, { id: `z${z}`, width: 8, oneway });
  }
  return group;
}
const middle: PlanPoint = [50, 0];
const beside: LampToPlace = {
  candidates: bothKerbs([50, 4.7], middle),
  roadCenter: middle,
  roadId: 'z0',
  y: 0,
  height: 9,
};
const stand = (roads: Group, place = beside, more: Partial<LampSurroundings> = {}) =>
  finishNow(placeLampsInSlices([place], { roads, ...more }))[0];

test('places a lamp at the height of its road, at the first free kerb', () => {
  // Halfway along, the road is at (2 + 6) / 2 = 4 m, and it rises 4 m in 100 m.
  expect(stand(roadsAt({ z: 0, from: 2, to: 6 }))).toEqual({ foot: [50, 4.7], y: 4, slope: 0.04 });
  // The second road covers z from 3 to 11, and with it the kerb at 4.7.
  expect(stand(roadsAt({ z: 0 }, { z: 7 }))).toMatchObject({ foot: [50, -4.7] });
  expect(stand(roadsAt({ z: 0 }, { z: 7 }, { z: -7 }))).toBeUndefined();
  const house: PlanPoint[] = [[45, 4], [55, 4], [55, 20], [45, 20]]; // biome-ignore format: short
  expect(stand(roadsAt({ z: 0 }), beside, { houses: [house] })).toMatchObject({ foot: [50, -4.7] });
});

// The bridge covers z from 6 to 14, so its edge is 1.3 m from the first kerb. The lamp is 9 m
// high; the heights of the bridge lie around that.
test.each([
  ['lower than the lamp, whose arm would reach above it', 8, [50, -4.7]],
  ['whose underside the lamp would touch', 9.5, [50, -4.7]],
  ['above it', 12, [50, 4.7]],
  ['far below', -6, [50, 4.7]],
])('beside a bridge %s', (_, from, foot) => {
  expect(stand(roadsAt({ z: 0 }, { z: 10, from }))).toMatchObject({ foot });
});

test('places a lamp on level ground or fixed to its road, but not in the air or within a slope', () => {
  const feet: PlanPoint[] = [[50, 30], [50, 4.7]]; // biome-ignore format: short
  const standAt = (from: number) =>
    stand(roadsAt({ z: 0, from }), { ...beside, candidates: feet }, { groundAt: () => 0 })?.foot;
  // The foot at z = 30 is far from the road and suits only a road level with the ground at 0. With
  // the road 8 m higher or lower, the lamp must stay at the kerb.
  expect([0, 8, -8].map(standAt)).toEqual([feet[0], feet[1], feet[1]]);
});

test('places a lamp on a median where carriageways overlap, but not below a bridge that its arms would touch', () => {
  // The carriageways at z = 3 and −3 overlap between −1 and 1, where the first foot lies.
  const median: LampToPlace = { candidates: [[50, 0], [50, 30]], y: 0, height: 9, onMedian: true }; // biome-ignore format: short
  expect(stand(roadsAt({ z: 3 }, { z: -3 }), median)).toMatchObject({ foot: [50, 0] });
  expect(stand(roadsAt({ z: 0, oneway: false }), median)).toMatchObject({ foot: [50, 0] });
  // The single one-way road covers z from −2 to 6, so the first foot would stand in its
  // carriageway.
  expect(stand(roadsAt({ z: 2 }), median)).toMatchObject({ foot: [50, 30] });
  expect(stand(roadsAt({ z: 6, from: 8 }), median)).toMatchObject({ foot: [50, 30] });
});

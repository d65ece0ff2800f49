/*
 * Checks the terrain's height function against values that can be worked out by hand, then
 * compares it with the drawn mesh by casting rays. The grids are synthetic, and each case of the
 * table changes one condition that keeps, lowers or removes a hill.
 */
import { DoubleSide, Group, MeshStandardMaterial, Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { finishNow, withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import type { BasinElevation } from '../scene-data';
import { createTaipeiBasinTerrainInSlices } from './basin-terrain';

const createTaipeiBasinTerrain = withoutPauses(createTaipeiBasinTerrainInSlices);

const STEP = 125;
/**
 * 97 points make 96 steps of 125 m, which is the 12,000 m between the bounds.
 */
const SIDE = 97;

/**
 * Heights run row by row, with x changing fastest. The added 5 equals the airport's elevation, so
 * `reliefAt` gives metres above the airport.
 */
function grid(reliefAt: (x: number, z: number) => number, more: Partial<BasinElevation> = {}): BasinElevation {
  const heights = Array.from(
    { length: SIDE * SIDE },
    (_, i) => 5 + reliefAt(-6000 + (i % SIDE) * STEP, -6000 + Math.floor(i / SIDE) * STEP),
  );
  return {
    bounds: [-6000, 6000, -6000, 6000],
    columns: SIDE,
    rows: SIDE,
    step: STEP,
    heights,
    airport_elevation: 5,
    source: 'test',
    ...more,
  };
}
const square = (x: number, z: number, half: number): PlanPoint[] => [
  [x - half, z - half],
  [x + half, z - half],
  [x + half, z + half],
  [x - half, z + half],
];
const HILL: PlanPoint = [3000, 3000];
/**
 * Eight buildings just reach the density at which hills are levelled; the case with `slice(1)` has
 * seven and stays below it.
 */
const CITY = Array.from({ length: 8 }, () => ({ center: HILL }));
const hill = (more?: Partial<BasinElevation>) => grid(() => 60, more);

// A relief of 35 m is halfway from 25 to 45, so half remains: 17.5. The tunnel line is 100 m away,
// halfway through the fade from 50 to 150, which leaves 30 of 60. The point beside the airport is
// 125 m outside its area, half of the 250 m fade, and also gets 30.
test.each([
  ['low relief', createTaipeiBasinTerrain(grid(() => 35)), HILL, 17.5],
  ['a hill', createTaipeiBasinTerrain(hill(), [], CITY.slice(1)), HILL, 60],
  ['a hill amid the city', createTaipeiBasinTerrain(hill(), [], CITY), HILL, 0],
  [
    'beside a protected hill',
    createTaipeiBasinTerrain(hill({ protectedHills: [{ points: square(3170, 3000, 100) }] }), [], CITY),
    HILL,
    60,
  ],
  [
    'by a tunnel',
    createTaipeiBasinTerrain(
      hill({ mountainTunnelSlopes: [{ points: square(3000, 3000, 100), radius: 50, fade: 100 }] }),
      [],
      CITY,
    ),
    HILL,
    30,
  ],
  ['in a keep zone', createTaipeiBasinTerrain(hill(), [], CITY, [{ center: HILL, radius: 90, fade: 140 }]), HILL, 60],
  ['beside the airport', createTaipeiBasinTerrain(hill()), [1625, 0], 30],
  ['on water', createTaipeiBasinTerrain(hill(), [[square(3000, 3000, 400)]]), HILL, 0],
  ['on an island', createTaipeiBasinTerrain(hill(), [[square(3000, 3000, 400), square(3000, 3000, 50)]]), HILL, 60],
  ['beyond the grid', createTaipeiBasinTerrain(hill()), [7000, 0], 0],
  ['without a grid', createTaipeiBasinTerrain(undefined), HILL, 0],
] as const)('the height of %s', (_, { height }, [x, z], expected) => {
  expect(height(x, z)).toBeCloseTo(expected, 3);
});

test('the height function matches the drawn triangles, and a trench leads to an open tunnel mouth below a headwall', () => {
  const portal = {
    center: [3001, 3050] as [number, number],
    halfWidth: 8,
    approach: 60,
    inside: 20,
    railY: 11,
    step: 5,
  };
  // The relief stays between 60 and 120 m, so no hill is lowered, but neighbouring grid points
  // differ and a wrong triangle would show.
  const terrain = createTaipeiBasinTerrain(
    grid((x, z) => 90 + 30 * Math.sin(x + 2 * z), { railPortalCuttings: [portal] }),
  );
  const mesh = finishNow(terrain.add(new Group(), new MeshStandardMaterial({ side: DoubleSide })))!;
  const hit = (from: number[], along: number[]) =>
    new Raycaster(new Vector3(...from), new Vector3(...along)).intersectObject(mesh)[0]?.point;

  // The first two points lie in the same grid cell, 110 and 40 m and then 20 and 120 m from its
  // corner; the third is in the trench.
  for (const [x, z] of [
    [2610, 2540],
    [2520, 2620],
    [3001, 3030],
  ]) {
    expect(hit([x, 500, z], [0, -1, 0]).y).toBeCloseTo(terrain.height(x, z) - 0.035, 2);
  }
  expect(terrain.height(3001, 3030)).toBeCloseTo(10.4);
  expect(terrain.height(3001, 3052)).toBeGreaterThan(50);
  // At a height of 30 the ray hits the headwall at z 3050; at 14 it passes through the mouth, and
  // no hit at all counts as infinitely far.
  expect(hit([3001, 30, 3030], [0, 0, 1]).z).toBeCloseTo(3050);
  expect(hit([3001, 14, 3030], [0, 0, 1])?.z ?? Infinity).toBeGreaterThan(3070);
});

/*
 * Checks the drawn terrain on synthetic elevation grids whose right answers can be worked out by
 * hand. Each test turns a height formula into a survey with `grid`, builds one terrain or a near
 * and far pair from it, and then compares `height` at chosen points with the expected value. Two
 * tests also shoot rays straight down at the mesh, because its triangles are computed apart from
 * the height function and must agree with it.
 */
import { DoubleSide, Group, Mesh, MeshBasicMaterial, MeshStandardMaterial, Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { PlanBounds, PolygonSet } from '../../../core/plan';
import type { ElevationGrid } from '../../../scene/blocks/geometry/height-grid';
import { createTaoyuanTerrain, taoyuanTerrainPair } from './terrain';

const AIRPORT_M = 25;

/**
 * Samples lie on both edges, hence the `+ 1`: 12000 m at a step of 100 gives 121 columns. The step
 * must divide the bounds evenly. `heightAt` is relative to the airport, whose elevation is added
 * here and subtracted again by the terrain.
 */
function grid(bounds: PlanBounds, step: number, heightAt: (x: number, z: number) => number): ElevationGrid {
  const [minX, maxX, minZ, maxZ] = bounds;
  const [columns, rows] = [(maxX - minX) / step + 1, (maxZ - minZ) / step + 1];
  const heights = Array.from(
    { length: columns * rows },
    (_, i) => AIRPORT_M + heightAt(minX + (i % columns) * step, minZ + Math.floor(i / columns) * step),
  );
  return { bounds, columns, rows, step, heights, airport_elevation: AIRPORT_M, source: 'survey' };
}
/**
 * The second ring is a hole, the island. Its corners lie halfway between the 100 m samples, so
 * that no sample falls on an outline.
 */
const POND: PolygonSet = [
  [
    [
      [2950, 2950],
      [3250, 2950],
      [3250, 3250],
      [2950, 3250],
    ],
    [
      [3150, 3050],
      [3250, 3050],
      [3250, 3150],
      [3150, 3150],
    ],
  ],
];
const place = (waterSurface: PolygonSet = []) => ({
  meta: { core_bounds: [-500, 500, -500, 500] as PlanBounds },
  waterSurface,
  horizon: { waterSurface: [] },
});
const WIDE: PlanBounds = [-6000, 6000, -6000, 6000];

// Between 15 and 40 m the height is scaled by a smoothstep: for 20 m, t = 0.2 gives 0.104, and 20
// × 0.104 = 2.08.
test.each([
  [14, 0],
  [20, 2.08],
  [40, 40],
])('ground %f m above the airport is drawn at %f m', (measured, drawn) => {
  const { height } = createTaoyuanTerrain(
    place(),
    grid(WIDE, 100, () => measured),
  );
  expect(height(2000, 0)).toBeCloseTo(drawn, 2);
});

test('levels the airport and all water, removes single spikes, and keeps hills more than 450 m outside', () => {
  const survey = grid(WIDE, 100, (x, z) => (x === -2000 && z === 0 ? 300 : 60));
  const { height } = createTaoyuanTerrain(place(POND), survey);
  expect(height(450, -500)).toBe(0);
  expect(height(0, 1000)).toBeCloseTo(60);
  // The median of the nine samples around the spike is 60.
  expect(height(-2000, 0)).toBeCloseTo(60);
  expect([height(3000, 3000), height(3100, 3100)]).toEqual([0, 0]);
  expect(height(3200, 3100)).toBeCloseTo(60); // on an island
  expect(height(6000, 0)).toBeCloseTo(0); // at the edge, because there is no terrain around this one
  expect(height(6001, 0)).toBe(0);
});

test('the mesh matches the height function everywhere', () => {
  const survey = grid(WIDE, 500, (x, z) => 100 + 40 * Math.sin(x / 700) + 30 * Math.cos(z / 900));
  const terrain = createTaoyuanTerrain(place(), survey);
  const mesh = terrain.add(new Group(), new MeshStandardMaterial({ color: 0x6b7c45 }), 'hills');
  expect(mesh).toMatchObject({ name: 'hills', receiveShadow: true, userData: { terrainSource: 'survey' } });
  const ray = new Raycaster();
  for (const [x, z] of [
    [1610, 1730],
    [1890, 1930],
    [-2340, 900],
    [2600, -1510],
  ] as const) {
    ray.set(new Vector3(x, 1000, z), new Vector3(0, -1, 0));
    const [hit] = ray.intersectObject(new Mesh(mesh.geometry, new MeshBasicMaterial())); // single-sided: it faces up
    // The mesh is drawn 0.035 m below the height function.
    expect(hit!.point.y).toBeCloseTo(terrain.height(x, z) - 0.035, 3);
  }
});

test('blends the near terrain into the far one, which has a hole exactly below it', () => {
  const near: PlanBounds = [-2600, 2600, -2600, 2600];
  const { terrain, farTerrain } = taoyuanTerrainPair({
    ...place(),
    elevation: grid(near, 100, () => 80),
    horizon: { waterSurface: [], elevation: grid([-10_000, 10_000, -10_000, 10_000], 500, () => 120) },
  });
  // On the near grid's edge its own share is 0, and from 1000 m inwards it is 1.
  expect(terrain.height(2600, 0)).toBeCloseTo(120);
  expect(terrain.height(1500, 0)).toBeCloseTo(80);
  expect(terrain.height(4000, 0)).toBe(farTerrain.height(4000, 0));
  expect(terrain.height(20_000, 0)).toBe(0);

  const mesh = farTerrain.add(new Group(), new MeshStandardMaterial(), 'far');
  const ground = new Mesh(mesh.geometry, new MeshBasicMaterial({ side: DoubleSide }));
  const isDrawn = (x: number, z: number) =>
    new Raycaster(new Vector3(x, 1000, z), new Vector3(0, -1, 0)).intersectObject(ground).length > 0;
  // The hole's edge at 2600 cuts through a 500 m cell of the far grid, so this fails unless such
  // cells are split there.
  expect([isDrawn(2590, 10), isDrawn(2610, 10), isDrawn(10, -2590), isDrawn(10, -2610)]).toEqual([
    false,
    true,
    false,
    true,
  ]);
});

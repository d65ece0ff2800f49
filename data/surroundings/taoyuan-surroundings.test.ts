/*
 * Tests the generated Taoyuan surroundings, then the planned walls of three airports. One build,
 * made before the tests, is shared by those on ground cover, terrain, roads and buildings; the
 * tests of small bridges and of walls compute their own input. The wall test lays thin boxes along
 * the roads and looks each up in an obstacle map made from the wall.
 */
import { beforeAll, expect, test } from 'vitest';
import { taoyuanRoadPatch } from '../../app/src/airports/taoyuan/roads/patch';
import { distance, type PlanPoint, type PolygonSet, signedArea } from '../../app/src/core/plan';
import { applyRoadPatch } from '../../app/src/scene/blocks/roads/surfaces';
import { taoyuanRoads } from '../airports/taoyuan/roads';
import { outlineTaoyuanCuttings } from '../airports/taoyuan/surface-layout';
import { isWithin, TAOYUAN_CORE } from '../lib/core-bounds';
import { createObstacleMap } from './obstacles';
import { planPerimeterWall } from './perimeter';
import { readRoadLines } from './roads';
import { buildTaoyuanSurroundings } from './taoyuan-step';

let data: ReturnType<typeof buildTaoyuanSurroundings>;
beforeAll(() => {
  data = buildTaoyuanSurroundings();
});

test('land, water and the airport together cover the ground exactly once', () => {
  const [minX, maxX, minZ, maxZ] = data.meta.bounds;
  const cuttings = areaOf(outlineTaoyuanCuttings(taoyuanRoads()));
  // An overlap counts twice and a gap not at all, so either shifts this sum. The cuttings are
  // added because none of the three surfaces covers them.
  const covered = areaOf(data.landSurface) + areaOf(data.waterSurface) + areaOf(data.coreSurface) + cuttings;
  const whole = (maxX - minX) * (maxZ - minZ);
  expect(Math.abs(covered - whole) / whole).toBeLessThan(1e-4);
  // A precision of -6 allows a difference below 500,000, out of a total of 40,000,000,000.
  expect(areaOf(data.horizon.landSurface) + areaOf(data.horizon.waterSurface) + whole).toBeCloseTo(200_000 ** 2, -6);
});

test('the hills rise inland, and the sea and the airfield are level', () => {
  const { bounds, columns, rows, step, heights, airport_elevation } = data.elevation;
  expect(heights).toHaveLength(columns * rows);
  // Heights are stored row by row along x. The point must lie exactly on the grid, or the index is
  // fractional and yields undefined.
  const heightAt = (x: number, z: number) => heights[((z - bounds[2]) / step) * columns + (x - bounds[0]) / step];
  expect(heightAt(0, 0)).toBe(airport_elevation);
  expect(heightAt(0, -5500)).toBe(0);
  expect(heightAt(8000, 6000)).toBeGreaterThan(150);
});

test("roads and buildings start at the airport's border, and every bridge has railings", () => {
  const ids = [...data.roads, ...data.buildings, ...data.places].map(({ id }) => id);
  expect(new Set(ids).size).toBe(ids.length);
  expect(data.buildings.some(({ center }) => isWithin(center, TAOYUAN_CORE))).toBe(false);
  // The patch comes first because it turns promoted ways into bridges, which the filters below
  // rely on.
  const roads = applyRoadPatch(data.roads, taoyuanRoadPatch);
  const promoted = roads.filter(({ bridge, source_way }) => bridge && taoyuanRoadPatch.promote.includes(source_way!));
  expect(new Set(promoted.map((road) => road.source_way)).size).toBe(3);
  const bridges = new Set(roads.filter(({ bridge }) => bridge).map((road) => road.source_way!));
  // The order matters to `toEqual`, so this sorts by number as the script that writes the patch
  // does.
  expect(taoyuanRoadPatch.railings).toEqual([...bridges].sort((left, right) => left - right));
  const places = new Set(data.places.map(({ id }) => id));
  for (const { selection_id } of data.buildings) if (selection_id) expect(places).toContain(selection_id);
});

test("small roads within the airport's area keep their bridges, except the deck that the forecourt replaces", () => {
  const bridges = taoyuanRoads().filter(({ bridge }) => bridge);
  expect(bridges.map(({ name }) => name)).toEqual(expect.arrayContaining(['後館橋', '海峰大橋', '山腳橋']));
  expect(bridges.map(({ id }) => id)).not.toContain('m12123114-2507639');
});

test.each(['RCTP', 'RCSS', 'RCKH'] as const)('the wall of %s has an opening at every road', (icao) => {
  const { lines } = planPerimeterWall(icao, []);
  expect(lines.length).toBeGreaterThan(5);
  const lengths = lines.flatMap((line) => line.slice(1).map((point, index) => distance(line[index], point)));
  expect(Math.min(...lengths)).toBeGreaterThan(0.01);
  expect(Math.max(...lengths)).toBeLessThan(10_000);

  const wall = lines.map((points) => ({ points, clearance: 0, closed: false }));
  const blocked = createObstacleMap(wall);
  for (const { road, points } of readRoadLines(icao)) {
    if (road.level === 'tunnel') continue;
    for (let index = 1; index < points.length; index++) {
      const [a, b] = [points[index - 1], points[index]];
      const length = distance(a, b);
      // Repeated points have no direction, and dividing by zero would give NaN.
      if (!length) continue;
      // A box 0.1 deep along the road's centreline. From [0, 0] to [6, 8] the length is 10, the
      // centre [3, 4] and the direction [0.6, 0.8].
      const piece = {
        center: [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2] as PlanPoint,
        along: [(b[0] - a[0]) / length, (b[1] - a[1]) / length] as PlanPoint,
        width: length,
        depth: 0.1,
      };
      if (!blocked.isFree(piece)) expect.fail(`a wall stands across ${road.kind} at ${piece.center}`);
    }
  }
});

/**
 * Ignores the winding of rings: a 10 by 10 outline with a 2 by 2 hole gives 96.
 */
function areaOf(polygons: PolygonSet): number {
  return polygons.reduce(
    (sum, [outline, ...holes]) =>
      sum + Math.abs(signedArea(outline)) - holes.reduce((lost, hole) => lost + Math.abs(signedArea(hole)), 0),
    0,
  );
}

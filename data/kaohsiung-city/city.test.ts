import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { kaohsiungCityFeatures } from '../../app/src/airports/kaohsiung/city/features-table';
import { kaohsiungLandmarkData } from '../../app/src/airports/kaohsiung/city/landmarks-table';
import { stationLightWells } from '../../app/src/airports/kaohsiung/city/light-wells-table';
import type {
  KaohsiungCityData,
  KaohsiungCityElevation,
  KaohsiungHorizonData,
} from '../../app/src/airports/kaohsiung/city/records';
import { kaohsiungRoadPatch } from '../../app/src/airports/kaohsiung/city/road-patch-table';
import { kaohsiungTowers } from '../../app/src/airports/kaohsiung/city/towers-table';
import { kaohsiungSurroundingsData } from '../../app/src/airports/kaohsiung/surroundings/surroundings-table';
import { pointInPolygonSet } from '../../app/src/scene/blocks/geometry/plan-functions';
import type { PlanPoint } from '../../app/src/scene/contracts/scene-data';
import { readGrounds } from '../airports/grounds';
import { readAirportRoads } from '../airports/kaohsiung/roads';
import { distance, insideRing, ringCentre } from '../lib/plan';
import { REPOSITORY } from '../lib/sources';
import { runSteps } from '../lib/steps';
import { steps } from '../steps';
import { createObstacles, type Lot } from '../surroundings/obstacles';
import { planCityFeatures } from './features';
import { planLandmarks } from './landmarks';
import { planRoadPatch } from './roads';
import { planTowers } from './towers';

let texts: string[];
let city: KaohsiungCityData;
let elevation: KaohsiungCityElevation;
let horizon: KaohsiungHorizonData;

beforeAll(async () => {
  await runSteps(steps, { only: ['kaohsiung-city'] });
  const files = ['city', 'city-elevation', 'horizon'];
  texts = files.map((name) => readFileSync(join(REPOSITORY, `build/static/data/kaohsiung-${name}.json`), 'utf8'));
  [city, elevation, horizon] = texts.map((text) => JSON.parse(text));
}, 180_000);

test('the files and their buildings stay within the budget of a phone', () => {
  expect(Buffer.byteLength(texts.join(''))).toBeLessThan(12e6);
  expect(city.buildings.reduce((triangles, { points }) => triangles + 3 * points.length - 2, 0)).toBeLessThan(600_000);
});

test('no estimated house stands on a road, in water or on the airfield', () => {
  const roads = createObstacles(
    [...city.roads, ...kaohsiungRoadPatch.add, ...readAirportRoads()].map(({ points, width }) => ({
      points,
      clearance: width! / 2 - 0.1,
      closed: false,
    })),
  );
  const grounds = readGrounds('RCKH');
  const lotOf = ([a, b, c, d]: PlanPoint[]): Lot => {
    const width = distance(a, b);
    return {
      center: ringCentre([a, b, c, d]),
      along: [(b[0] - a[0]) / width, (b[1] - a[1]) / width],
      width,
      depth: distance(b, c),
    };
  };
  const houses = city.buildings.filter(({ id }) => String(id).startsWith('estimate-'));
  const misplaced = houses.filter(
    ({ points, center }) =>
      !roads.isFree(lotOf(points)) || insideRing(center, grounds) || pointInPolygonSet(city.waterSurface, ...center),
  );
  expect(houses.length).toBeGreaterThan(20_000);
  expect(misplaced.map(({ id }) => id)).toEqual([]);
}, 60_000);

test('nothing stands twice, and every tower finds its footprint', () => {
  const ids = city.buildings.map(({ id }) => id);
  const known = new Set(ids);
  expect(known.size).toBe(ids.length);
  expect(kaohsiungSurroundingsData.buildings.filter(({ source_way }) => known.has(`w${source_way}`))).toEqual([]);
  const ways = new Set(city.roads.map(({ source_way }) => source_way));
  const elsewhere = [
    ...readAirportRoads().map(({ way }) => way),
    ...kaohsiungRoadPatch.add.map((road) => road.source_way),
  ];
  expect(elsewhere.filter((way) => ways.has(way))).toEqual([]);
  expect(kaohsiungTowers).toHaveLength(152);
  expect(
    kaohsiungTowers.flatMap(({ parts }) => parts).filter((part) => typeof part === 'string' && !known.has(part)),
  ).toEqual([]);
}, 60_000);

test('sea, harbour, hills and the wells of the station are where they belong', () => {
  const isWater = (x: number, z: number) => pointInPolygonSet(city.waterSurface, x, z);
  expect([isWater(-11_000, 0), isWater(-6800, -3900), isWater(-5151, -3860)]).toEqual([true, true, false]);
  expect(pointInPolygonSet(horizon.waterSurface, -50_000, 0)).toBe(true);
  expect(pointInPolygonSet(horizon.landSurface, 40_000, 0)).toBe(true);
  const { bounds, step, columns, rows, heights } = elevation;
  const at = (x: number, z: number) =>
    heights[Math.round((z - bounds[2]) / step) * columns + Math.round((x - bounds[0]) / step)];
  expect(heights).toHaveLength(columns * rows);
  expect(at(-8800, -8500), 'Shoushan').toBeGreaterThan(150);
  expect(at(0, 0) - elevation.airport_elevation).toBeLessThan(2);
  const canopy = kaohsiungLandmarkData.features.find(({ id }) => id === 'KHH-STATION')!.points;
  expect(stationLightWells.flat().filter((point) => !insideRing(point, canopy))).toEqual([]);
});

test("the page's tables are those that the records give", () => {
  const written = [kaohsiungTowers, kaohsiungLandmarkData, kaohsiungCityFeatures, kaohsiungRoadPatch];
  const planned = [planTowers(), planLandmarks(), planCityFeatures(), planRoadPatch()];
  expect(planned.map((table, i) => JSON.stringify(table) === JSON.stringify(written[i]))).toEqual([
    true,
    true,
    true,
    true,
  ]);
}, 60_000);

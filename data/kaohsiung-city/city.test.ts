/*
 * Runs the real data steps once, then tests the written files, the tables in the page's code and
 * finally the three.js model built from both. The parsed files are shared by all tests, and the
 * model by those in the last block, so a test that changes either affects the tests after it. Most
 * places are given as x and z in metres, with x growing eastwards and z southwards.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Mesh, type MeshStandardMaterial, type Object3D, Raycaster, Vector3 } from 'three';
import { beforeAll, describe, expect, test } from 'vitest';
import { buildKaohsiung } from '../../app/src/airports/kaohsiung/build-kaohsiung';
import { attachKaohsiungCity, type KaohsiungCityContext } from '../../app/src/airports/kaohsiung/city/city';
import { kaohsiungCityFeatures } from '../../app/src/airports/kaohsiung/city/features-table';
import { checkKaohsiungCityFiles } from '../../app/src/airports/kaohsiung/city/files';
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
import { centroid, distance, type PlanPoint, pointInPolygon, pointInPolygonSet } from '../../app/src/core/plan';
import { addMotorwayLighting } from '../../app/src/scene/blocks/lights/motorway-lighting';
import type { AirportSceneData } from '../../app/src/scene/contracts/scene-data';
import type { SceneModel } from '../../app/src/scene/contracts/scene-model';
import { airportStepNames } from '../airports/airports-step';
import { readGrounds } from '../airports/grounds';
import { readAirportRoads } from '../airports/kaohsiung/roads';
import { REPOSITORY } from '../lib/sources';
import { runSteps } from '../lib/steps';
import { steps } from '../steps';
import { createObstacleMap, type Lot } from '../surroundings/obstacles';
import { planCityFeatures } from './features';
import { planLandmarks } from './landmarks';
import { planRoadPatch } from './roads';
import { planTowers } from './towers';

/**
 * The raw texts, in the order city, elevation, horizon. They are kept after parsing to measure the
 * size, and to show later that attaching the city left its data unchanged.
 */
let texts: string[];
let city: KaohsiungCityData;
let elevation: KaohsiungCityElevation;
let horizon: KaohsiungHorizonData;

beforeAll(async () => {
  // The airport's own steps run as well, because the model tests below also read its
  // `airport.json` from the build.
  await runSteps(steps, { only: [...airportStepNames('RCKH'), 'kaohsiung-city'] });
  const files = ['city', 'city-elevation', 'horizon'];
  texts = files.map((name) => readFileSync(join(REPOSITORY, `build/static/data/kaohsiung-${name}.json`), 'utf8'));
  const [first, second, third] = texts.map((text) => JSON.parse(text));
  ({ city, elevation, horizon } = checkKaohsiungCityFiles(first, second, third));
});

test('the files and their buildings are small enough for a phone', () => {
  // Counts UTF-8 bytes rather than characters, since a Chinese character takes three bytes or
  // more. The limit applies to all three files together.
  expect(Buffer.byteLength(texts.join(''))).toBeLessThan(12e6);
  // A block with n corners needs 2n triangles for its walls and n - 2 for its roof, which makes 3n
  // - 2. A rectangular house thus has 8 + 2 = 10.
  expect(city.buildings.reduce((triangles, { points }) => triangles + 3 * points.length - 2, 0)).toBeLessThan(600_000);
});

test('no estimated house stands on a road, in water or on the airfield', () => {
  // The clearance is 10 cm less than half the road's width, so a 6 m road blocks 2.9 m on either
  // side of its line. This absorbs the rounding of the houses' corners to decimetres.
  const roads = createObstacleMap(
    [...city.roads, ...kaohsiungRoadPatch.add, ...readAirportRoads()].map(({ points, width }) => ({
      points,
      clearance: width! / 2 - 0.1,
      closed: false,
    })),
  );
  const grounds = readGrounds('RCKH');
  // Turns a rectangle's corners back into a lot. Corners (0, 0), (8, 0), (8, 5) and (0, 5) give
  // the direction [1, 0], a width of 8 and a depth of 5. The corners must run around the outline,
  // and the first two must differ, or the direction becomes NaN.
  const lotOf = ([a, b, c, d]: readonly PlanPoint[]): Lot => {
    const width = distance(a, b);
    return {
      center: centroid([a, b, c, d]),
      along: [(b[0] - a[0]) / width, (b[1] - a[1]) / width],
      width,
      depth: distance(b, c),
    };
  };
  const houses = city.buildings.filter(({ id }) => String(id).startsWith('estimate-'));
  // The road test uses the whole footprint, but the tests for airfield and water use just the
  // centre.
  const misplaced = houses.filter(
    ({ points, center }) =>
      !roads.isFree(lotOf(points)) ||
      pointInPolygon(grounds, ...center) ||
      pointInPolygonSet(city.waterSurface, ...center),
  );
  // Without this minimum, an empty list of houses would pass the next check.
  expect(houses.length).toBeGreaterThan(20_000);
  expect(misplaced.map(({ id }) => id)).toEqual([]);
});

test('no building exists twice, and every tower has a footprint', () => {
  const ids = city.buildings.map(({ id }) => id);
  const known = new Set(ids);
  expect(known.size).toBe(ids.length);
  // The surroundings table stores bare way numbers, while the city's ids have a `w` in front.
  expect(kaohsiungSurroundingsData.buildings.filter(({ source_way }) => known.has(`w${source_way}`))).toEqual([]);
  // A road may be in the city's file or in one of the other two sources, but not in both. Roads
  // without a `source_way` would match each other as `undefined`.
  const ways = new Set(city.roads.map(({ source_way }) => source_way));
  const elsewhere = [
    ...readAirportRoads().map(({ way }) => way),
    ...kaohsiungRoadPatch.add.map((road) => road.source_way),
  ];
  expect(elsewhere.filter((way) => ways.has(way))).toEqual([]);
  expect(kaohsiungTowers).toHaveLength(152);
  // Parts that are strings are ids of mapped buildings and must be found in the city's file. Other
  // parts have no such id and are skipped.
  expect(
    kaohsiungTowers.flatMap(({ parts }) => parts).filter((part) => typeof part === 'string' && !known.has(part)),
  ).toEqual([]);
});

test('sea, harbour, hills and the light wells of the station are in the right places', () => {
  const isWater = (x: number, z: number) => pointInPolygonSet(city.waterSurface, x, z);
  // The third point is on land, about 1.6 km east of the second, so water that spreads too far
  // inland fails as well.
  expect([isWater(-11_000, 0), isWater(-6800, -3900), isWater(-5151, -3860)]).toEqual([true, true, false]);
  expect(pointInPolygonSet(horizon.waterSurface, -50_000, 0)).toBe(true);
  expect(pointInPolygonSet(horizon.landSurface, 40_000, 0)).toBe(true);
  const { bounds, step, columns, rows, heights } = elevation;
  // Heights are stored row by row, from the smallest z and x. The point three steps east and two
  // steps south of that corner has the index 2 * columns + 3. Positions are rounded to the nearest
  // grid point, without interpolation.
  const at = (x: number, z: number) =>
    heights[Math.round((z - bounds[2]) / step) * columns + Math.round((x - bounds[0]) / step)];
  expect(heights).toHaveLength(columns * rows);
  expect(at(-8800, -8500), 'Shoushan').toBeGreaterThan(150);
  expect(at(0, 0) - elevation.airport_elevation).toBeLessThan(2);
  const canopy = kaohsiungLandmarkData.features.find(({ id }) => id === 'KHH-STATION')!.points;
  expect(stationLightWells.flat().filter((point) => !pointInPolygon(canopy, ...point))).toEqual([]);
});

test("the tables in the page's code match the records", () => {
  const written = [kaohsiungTowers, kaohsiungLandmarkData, kaohsiungCityFeatures, kaohsiungRoadPatch];
  const planned = [planTowers(), planLandmarks(), planCityFeatures(), planRoadPatch()];
  // Compares the tables as text, so the order of keys and entries counts too. A failure shows
  // which of the four tables differs instead of printing a huge diff. Both lists must name the
  // tables in the same order.
  expect(planned.map((table, i) => JSON.stringify(table) === JSON.stringify(written[i]))).toEqual([
    true,
    true,
    true,
    true,
  ]);
});

describe('the city on the model', () => {
  let airport: AirportSceneData;
  let model: SceneModel;
  let context: KaohsiungCityContext;

  beforeAll(() => {
    airport = JSON.parse(readFileSync(join(REPOSITORY, 'build/packages/RCKH/airport.json'), 'utf8'));
    model = buildKaohsiung(airport);
    context = attachKaohsiungCity(model, airport, city, elevation, horizon);
    // Raycasts use world matrices, which three.js otherwise updates when it renders. Nothing is
    // rendered here.
    model.root.updateMatrixWorld(true);
  });

  const hits = (object: Object3D, from: Vector3, direction = new Vector3(0, -1, 0)) =>
    new Raycaster(from, direction).intersectObject(object);

  test('is added once, only for Kaohsiung, and does not change its files', () => {
    expect(attachKaohsiungCity(model, airport, city, elevation, horizon)).toBe(context);
    const other = { ...city, meta: { ...city.meta, airport: 'RCSS' } };
    // The model already has its city by now, so the airport is checked before the existing context
    // is returned.
    expect(() => attachKaohsiungCity(model, airport, other, elevation)).toThrow('KHH city scope required');
    expect(JSON.stringify(city) === JSON.stringify(JSON.parse(texts[0]))).toBe(true);
  });

  test('has every tower, no other building in its place, and makes all its places selectable', () => {
    const parts = kaohsiungTowers.flatMap((tower) => tower.parts);
    expect(context.skyline.used.size).toBe(new Set(parts).size);
    const towers = parts.filter((part) => typeof part === 'string');
    // Buildings that are parts of towers must not be drawn a second time as plain blocks.
    expect(context.buildingCount).toBeLessThanOrEqual(city.buildings.length - new Set(towers).size);
    const ids = context.landmarks.features.map(({ id }) => id);
    expect(ids).toEqual(
      expect.arrayContaining(['KHH-85', 'KHH-STATION', 'KHH-MUSIC', 'KHH-KEC', 'KHH-WORLD-GAMES-STADIUM']),
    );
    // An id without a feature in the model is reported here, too.
    expect(ids.filter((id) => !model.selectables.includes(model.features.get(id)!))).toEqual([]);
  });

  test("is open between the legs of the 85 Sky Tower and down through the station's light wells", () => {
    const tower = model.features.get('KHH-85')!;
    // Shoots a ray through the tower along its own z axis, starting 100 m in front of it, so the
    // result does not depend on how the tower is turned.
    const across = (x: number, y: number) =>
      hits(tower, tower.localToWorld(new Vector3(x, y, -100)), tower.getWorldDirection(new Vector3())).length > 0;
    // At a height of 100 m the middle is open and a leg stands 20 m to the side. At 193 m the
    // tower is closed near its middle.
    expect([across(0, 100), across(20, 100), across(3, 193)]).toEqual([false, true, true]);
    const station = model.features.get('KHH-STATION')!;
    // Looks straight down from 50 m. Hits at 15 m or lower, such as floors, do not count as roof.
    const isRoofed = ([x, z]: PlanPoint) => hits(station, new Vector3(x, 50, z)).some(({ point }) => point.y > 15);
    expect(stationLightWells.map((well) => isRoofed(centroid(well)))).toEqual(Array(9).fill(false));
    // A roofed point as a counter-check: if the rays missed the station altogether, the wells
    // would seem open.
    expect(isRoofed([-4880, -6930])).toBe(true);
  });

  test('returns the heights of the drawn hills, is flat on the airfield and has no step at its edge', () => {
    const { height } = context.terrain;
    // Hits up to 1 m are dropped, which leaves the hill's surface. Exactly one must remain, 2.5 cm
    // below the returned height.
    const drawn = hits(model.groups.terrain, new Vector3(-8810, 999, -8530))
      .map(({ point }) => point.y)
      .filter((y) => y > 1);
    expect(drawn).toEqual([expect.closeTo(height(-8810, -8530) - 0.025, 2)]);
    const paved = airport.taxiways.flatMap(({ points }) => points);
    expect(Math.max(...paved.map((point) => height(...point)))).toBe(0);
    const [, east, north, south] = elevation.bounds;
    // Compares the heights 1 cm inside and outside the eastern edge at 200 places, from the
    // northern corner almost to the southern one.
    const steps = Array.from({ length: 200 }, (_, i) => north + ((south - north) * i) / 200).map((z) =>
      Math.abs(height(east - 0.01, z) - height(east + 0.01, z)),
    );
    expect(Math.max(...steps)).toBeLessThan(2);
  });

  test('lights its landmarks and the roads around the stadium only at night, and motorway lamps separately', () => {
    // Returns the distinct brightness levels of the landmarks' meshes that have a glow colour. The
    // default sort compares them as text, which for the levels below is also their numeric order.
    const glowing = () => {
      const meshes = context.landmarks.root.getObjectsByProperty('isMesh', true) as Mesh<never, MeshStandardMaterial>[];
      const levels = meshes
        .filter(({ material }) => material.emissive.getHex() > 0)
        .map(({ material }) => material.emissiveIntensity);
      return [...new Set(levels)].sort();
    };
    model.night(true);
    expect(glowing()).toEqual([0, 0.008, 0.75, 0.9, 1.7]);
    model.night(false);
    expect(glowing()).toEqual([0]);

    const { lamps } = context.streetLights;
    const tabled = new Set<unknown>(kaohsiungCityFeatures.map(({ id }) => id));
    expect(lamps.filter(({ sourceRoad }) => tabled.has(sourceRoad)).length).toBeGreaterThan(10);
    // A motorway lamp is crowded if a street lamp stands less than 35 m away and differs by less
    // than 2 m in height. One 30 m away but 5 m higher, as on a viaduct, is fine.
    const crowded = addMotorwayLighting(model, airport).lamps.filter(({ x, y, z }) =>
      lamps.some(({ position }) => Math.abs(position[1] - y) < 2 && Math.hypot(position[0] - x, position[2] - z) < 35),
    );
    expect(crowded).toEqual([]);
  });
});

/*
 * Checks the built data of the Songshan scene, and the model made from it, against expected
 * counts, heights and positions. The files are read and the model is built once, while the module
 * loads, so a missing file stops all the tests. The tests share that model, and two of them change
 * it: one switches the lights on and off again, and a later one replaces parts of the boarding
 * bridges for good. Their order therefore matters. The last test builds scenes of its own from
 * reduced data.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  type InstancedMesh,
  Light,
  Mesh,
  type MeshStandardMaterial,
  type Object3D,
  Points,
  Raycaster,
  Vector3,
} from 'three';
import { describe, expect, test } from 'vitest';
import { buildSongshan, type SongshanModel } from '../../app/src/airports/songshan/build-songshan';
import {
  civicSquares,
  shinkongSlabs,
  taipeiRiverBridges,
  taipeiStationPlazas,
} from '../../app/src/airports/songshan/city/tables';
import { MODELLED_LANDMARKS } from '../../app/src/airports/songshan/landmarks/site-ids';
import type { LandmarkSite, SongshanData } from '../../app/src/airports/songshan/scene-data';
import {
  lerpPlanPoint,
  midpoint,
  nearestPointOnPolyline,
  type PlanPoint,
  pointInPolygon,
  pointInPolygonSet,
  signedArea,
} from '../../app/src/core/plan';
import { createBoardingBridges } from '../../app/src/scene/blocks/airfield/boarding-bridges';
import type { RoadLampNetwork } from '../../app/src/scene/blocks/lights/road-lamps';
import type { DrivingSurface } from '../../app/src/scene/blocks/roads/surfaces';
import { checkGates } from '../airports/gate-check';
import { roundPoint } from '../lib/plan';
import { REPOSITORY } from '../lib/sources';
import { assertLandmarksHaveModels } from './landmark-sites';
import { isOnRiver } from './rivers';

const read = (path: string) => readFileSync(join(REPOSITORY, 'build', path), 'utf8');
const text = read('packages/RCSS/airport.json');
const data: SongshanData = JSON.parse(text);
const { sites }: { sites: LandmarkSite[] } = JSON.parse(read('static/data/taipei-landmark-sites.json'));
const model = buildSongshan(data, { landmarkSites: sites });

/**
 * With `traverseVisible`, an object counts only if it and its ancestors up to the root are
 * visible. The default visits hidden objects too.
 */
function partsOf(
  root: Object3D,
  isWanted: (part: Object3D) => unknown,
  visit: 'traverse' | 'traverseVisible' = 'traverse',
) {
  const parts: Object3D[] = [];
  root[visit]((part) => isWanted(part) && parts.push(part));
  return parts;
}
/**
 * A missing object counts as 0 corners, so a lost name fails its minimum below instead of stopping
 * the whole module with a TypeError.
 */
const cornersOf = (name: string) =>
  (model.root.getObjectByName(name) as Mesh | undefined)?.geometry.attributes.position.count ?? 0;

/** All heights of a building's vertices above its lowest one, rounded to centimetres. */
function heightsIn(name: string): Set<number> {
  // Adds only the part's world height to the local y of its vertices. The result is right as long
  // as the parts are neither tilted nor scaled.
  const heights = partsOf(model.root.getObjectByName(name)!, (part) => part instanceof Mesh).flatMap((part) => {
    const { position } = (part as Mesh).geometry.attributes;
    const { y } = part.getWorldPosition(new Vector3());
    return Array.from({ length: position.count }, (_, i) => y + position.getY(i));
  });
  // `reduce` copes with any number of vertices, whereas spreading a very long array into
  // `Math.min` can exceed the limit on arguments.
  const ground = heights.reduce((lowest, y) => Math.min(lowest, y));
  // Rounding removes floating-point noise, so that callers can look up an exact height: 30.6604 m
  // above the ground becomes 30.66.
  return new Set(heights.map((y) => Math.round(100 * (y - ground)) / 100));
}

test('the station is aligned with its plazas, the hotel faces south, and every landmark is selectable once', () => {
  const frameOf = (name: string) => model.root.getObjectByName(name)!.children[0].userData.frame;
  // Two digits allow a difference of less than 0.005 radians, about 0.3°.
  expect(frameOf('臺北車站').angle).toBeCloseTo(taipeiStationPlazas.frame.angle, 2);
  // A cosine below -0.8 means that the frame is turned to within about 37° of a half turn.
  expect(Math.cos(frameOf('臺北圓山大飯店').angle)).toBeLessThan(-0.8);
  expect(new Set(model.cityLandmarkFeatures!.map(({ id }) => id)).size).toBe(33 + 8);
  expect(model.cityLandmarkFeatures!.find(({ id }) => id === 'TAIPEI101')!.height).toBe(508);
});

test.each(sites)('$name stands on level ground', ({ rings }) => {
  // Samples the terrain at the corners of all outlines of a site, so the limit of 0.5 m applies
  // across the whole landmark and not to each outline.
  const heights = rings.flat().map(([x, z]) => model.terrainHeight!(x, z));
  expect(Math.max(...heights) - Math.min(...heights)).toBeLessThan(0.5);
});

describe('the scene contains objects from every record', () => {
  const plazas = model.root.getObjectByName('Taipei station plazas · mapped paving and covered walks')!;
  const trees = model.root.getObjectsByProperty('name', 'City park trees') as InstancedMesh[];
  const lamps = (model.contextReviewLights![0] as RoadLampNetwork).lamps;
  const streets: DrivingSurface[] = model.groups.roads.userData.drivingSurfaces;
  // A ramp joins two levels: its profile has one point just above 8 m and another below 0.11 m.
  // Surfaces without a profile give undefined and are filtered out.
  const isRamp = ({ profile }: DrivingSurface) =>
    profile?.elevations.some((y) => y > 8 && y < 8.1) && profile.elevations.some((y) => y < 0.11);

  // Each row has a label, a count and the least acceptable count, so richer data still passes. The
  // counts are taken while the tests are collected, before any test changes the model. Yes-or-no
  // checks become 1 or 0 through `Number`. The row for sites requires all of them to pass: a plain
  // box has just two vertex heights, its bottom and its top, so more than two show that a building
  // has some detail.
  test.each([
    ['river bridges', model.root.getObjectByName('臺北跨河橋梁')!.userData.bridges.length, 20],
    ['squares', civicSquares.filter(({ name }) => model.root.getObjectByName(name)!.children.length > 0).length, 3],
    ['ramps', streets.filter(isRamp).length, 100],
    ['median lamps', lamps.length, 1000],
    ['lamps in the western median of Dunhua', lamps.filter(({ sourceRoad }) => sourceRoad === 'dunhua-0').length, 15],
    ['lamps in its eastern median', lamps.filter(({ sourceRoad }) => sourceRoad === 'dunhua-1').length, 15],
    ['viaducts for the lamps to avoid', data.roadLightingTracks?.length ?? 0, 2],
    ['trees', trees.reduce((sum, { count }) => sum + count, 0), 1000],
    ['path lamps', cornersOf('Dadaocheng warm path lamps'), 20],
    ['corners of the rivers', cornersOf('Mapped Keelung and Tamsui river surfaces'), 500],
    ['corners of the ground', cornersOf('Mapped ground of Taipei'), 500],
    ['blocks', model.root.getObjectByName('Mapped surrounding white buildings')!.userData.buildingCount, 15_000],
    ['metres of the northern mountains', model.terrainHeight!(100, -11_200), 800],
    ['metres of the hill of the Grand Hotel', model.terrainHeight!(-2647, -1080), 10],
    [
      'slabs of Shinkong',
      shinkongSlabs.parts.filter(({ top }) => heightsIn('新光人壽保險摩天大樓').has(top)).length,
      13,
    ],
    ["the fins on the mall's roof glass", Number(heightsIn('台北101購物中心').has(30.66)), 1],
    ['surfaces of the station plazas', plazas.children.filter((part) => part instanceof Mesh).length, 8],
    ['their trees', plazas.userData.treePositions.length, 3],
    ['their lamps', plazas.userData.lampPositions.length, 5],
    ['sites', sites.filter(({ name }) => heightsIn(name).size > 2).length, sites.length],
  ])('%s', (_, count, min) => {
    expect(count).toBeGreaterThanOrEqual(min);
  });

  test('every feature has a mesh, and every stand a floodlight', () => {
    // Collects the features without a mesh instead of counting them, so that a failure prints
    // which ones are empty.
    const empty = data.features.filter(
      ({ id }) => partsOf(model.features.get(id)!, (part) => part instanceof Mesh).length === 0,
    );
    expect(empty).toEqual([]);
    const pools = model.root.getObjectByName('Songshan apron high-mast fixtures')!.userData.apronFloodlightPools;
    expect(pools).toHaveLength(data.features.filter(({ kind }) => kind === 'stand').length);
  });

  test("the Wenhu line's tunnel has a cutting and an open entrance in the hill", () => {
    const { portals } = JSON.parse(read('packages/RCSS/metro-network.json'));
    const hills = partsOf(model.root, ({ userData }) => userData.terrainSource);
    expect(portals).toHaveLength(2);
    for (const {
      position: [x, y, z],
    } of portals) {
      // The ray starts 90 m before the portal and runs 100 m along +z, so it ends 10 m behind the
      // portal.
      const ahead = (lift: number) =>
        new Raycaster(new Vector3(x, y + lift, z - 90), new Vector3(0, 0, 1), 0, 100).intersectObjects(hills);
      // At the portal's height and 4 m above it the way must be free, which proves both the
      // cutting and the opening. At 8 m the ray must meet the hill once, so there is ground above
      // the entrance.
      expect([ahead(0).length, ahead(4).length, ahead(8).length]).toEqual([0, 0, 1]);
    }
  });

  test('all landmarks have the expected number of outlines, and all rings are valid', () => {
    const modelled = sites.filter(({ status }) => status !== 'background-exterior');
    // Compares arrays, so the sites must also come in the same order as the list of modelled
    // landmarks.
    expect(modelled.map(({ id }) => id)).toEqual(MODELLED_LANDMARKS);
    expect(
      modelled
        .filter(({ rings }) => rings.length > 1)
        .map(({ id, rings }) => `${id} ${rings.length}`)
        .join(', '),
    ).toBe(
      'ximen-red-house 2, taipei-dome 3, city-hall 3, civic-square 3, twtc-one 2, songshan-cultural 9, presidential-office 2, ' +
        'fubon-a25 2, far-eastern 3, sky-tower 2, cathay-landmark 2, wanhua-station 2, songshan-station 3',
    );
    expect(modelled.filter(({ holes }) => holes.length).map(({ holes }) => holes.length)).toEqual([2, 3, 2]);
    const rings = sites.flatMap(({ rings, holes, tiers = [] }) => [
      ...rings,
      ...holes,
      ...tiers.map(({ ring }) => ring),
    ]);
    // A valid ring has a positive signed area, which fixes its direction, and no repeated point.
    // Points are compared as strings such as "1,2", because a Set would treat two equal arrays as
    // different. A ring that repeats its first point at the end fails too.
    expect(rings.filter((ring) => signedArea(ring) <= 0 || new Set(ring.map(String)).size < ring.length)).toEqual([]);
    expect(sites.flatMap(({ sourceIds }) => sourceIds).join('')).toMatch(/^\d+$/);
    expect(data.city_landmarks).toHaveLength(5);
    expect(data.context.filter(({ id }) => id === '25202548')).toHaveLength(1);
  });
});

test("the airport's data is below 10 MB, and no building stands in a river or a landmark", () => {
  // Counts UTF-8 bytes rather than characters, since a Chinese character usually takes three
  // bytes.
  expect(Buffer.byteLength(text)).toBeLessThan(10e6);
  const replaced = new Set(sites.flatMap(({ sourceIds }) => sourceIds));
  const taken = [...sites.flatMap(({ rings }) => rings), ...data.city_landmarks!.map(({ points }) => points!)];
  // Buildings that a landmark replaces may stand inside its outline, so their ids are skipped. Ids
  // are compared as strings. For the others only the centre is tested, so a building may still
  // overlap an edge.
  const misplaced = data.context.filter(
    ({ id, center }) =>
      !replaced.has(String(id)) &&
      (pointInPolygonSet(data.waterSurface!, ...center) || taken.some((ring) => pointInPolygon(ring, ...center))),
  );
  expect(misplaced).toEqual([]);
});

test.each(taipeiRiverBridges)(
  '$name spans its river, and streets reach both its ends',
  ({ points, water, width, existing }) => {
    // Samples the line across the water from 10% to 90%, leaving out its ends on the banks. Two of
    // the five points must be on a mapped river.
    const shares = [0.1, 0.3, 0.5, 0.7, 0.9];
    expect(shares.filter((share) => isOnRiver(roundPoint(lerpPlanPoint(...water, share)))).length).toBeGreaterThan(1);
    const streetsAt = (place: PlanPoint, reach: number) =>
      data.roads.filter((road) => nearestPointOnPolyline(road.points, place).distance < reach);
    for (const end of [points[0], points.at(-1)!]) {
      // The reach is half the bridge's width plus 3 m, so 13 m for a width of 20 m. If the bridge
      // is not marked as existing, roads that are bridges themselves do not count as its
      // connection.
      expect(streetsAt(end, width / 2 + 3).filter(({ bridge }) => existing || !bridge)).not.toEqual([]);
    }
    // Moves the middle of the water line onto the bridge's axis. A road marked as a bridge must be
    // there if the bridge exists, and must not be there otherwise.
    const middle = nearestPointOnPolyline(points, midpoint(...water)).point;
    expect(streetsAt(middle, width / 2).some(({ bridge }) => bridge)).toBe(existing);
  },
);

test('the data step fails for a landmark without a model, and for a taxiway too close to a mast', () => {
  expect(() => assertLandmarksHaveModels([{ id: 'new-tower', name: '新塔', status: 'architect-design' }])).toThrow(
    'new-tower',
  );
  // The lane passes the mast at [-440, 245] at a distance of 258 - 245 = 13 m. Half its width is
  // only 11.5 m, so the fault comes from the wing and not from the pavement.
  const lane = {
    id: 'T',
    ref: 'N9',
    width: 23,
    points: [
      [-500, 258],
      [-400, 258],
    ] as [number, number][],
  };
  // The unchanged data must give no faults, so the fault below can come only from the lane.
  expect(checkGates(data, []).faults).toEqual([]);
  expect(checkGates({ ...data, taxiways: [lane] }, []).faults).toEqual(['N9: a wing reaches the mast at -440,245']);
});

test('all lights are off by day and on at night', () => {
  const shining = ({ root }: SongshanModel) =>
    partsOf(root, (part) => part instanceof Points || part instanceof Light, 'traverseVisible');
  // A function and not a list, because the intensities have to be read again after the switch to
  // night.
  const glowing = () =>
    partsOf(
      model.root,
      (part) => part instanceof Mesh && (part.userData.domesticMosaic || part.material === model.materials.gold),
    ).map((part) => ((part as Mesh).material as MeshStandardMaterial).emissiveIntensity);
  expect(shining(model)).toEqual([]);
  expect(new Set(glowing())).toEqual(new Set([0]));

  const pathLamps = model.root.getObjectByName('Dadaocheng warm path lamps')!;
  // This changes the shared model, and `night(false)` below restores it for the tests that follow.
  model.night(true);
  expect(pathLamps.visible).toBe(true);
  // The airport's, and the station's.
  expect(shining(model).filter((part) => part instanceof Light)).toHaveLength(5 + 4);
  // The sets ignore how many meshes there are: at night these two intensities must both occur, and
  // no other.
  expect(new Set(glowing())).toEqual(new Set([0.45, 1.6]));

  const bridgeLights = partsOf(model.root.getObjectByName('臺北跨河橋梁')!, (part) => part instanceof Points);
  expect(bridgeLights.map(({ visible }) => visible)).toEqual([true, true]);
  model.night(false);
  expect(bridgeLights.map(({ visible }) => visible)).toEqual([false, false]);
});

test('moving boarding bridges replace the static cabins and last segments', () => {
  const { gates } = model.groups;
  // Counts visible tagged objects that have a mesh as a direct child, so an emptied group no
  // longer counts as drawn.
  const drawn = (tag: string) =>
    partsOf(
      gates,
      (part) => part.userData[tag] && part.children.some((child) => child instanceof Mesh),
      'traverseVisible',
    ).length;
  const count = data.bridges.length;
  // Before the change, every bridge draws one cabin and two segments. Afterwards the static cabin
  // and one of the segments are gone.
  expect([drawn('boardingBridgeStaticCabin'), drawn('boardingSegment')]).toEqual([count, 2 * count]);
  // This alters the gates of the shared model permanently, so tests that need the static parts
  // must run earlier.
  createBoardingBridges({ data, group: gates, getAircraft: () => [] });
  expect([drawn('boardingBridgeStaticCabin'), drawn('boardingSegment')]).toEqual([0, count]);
});

test('the scene is flat without terrain data, and cannot be built without a forecourt', () => {
  // Roads and buildings are emptied because neither matters here. The point is the one in the
  // northern mountains that lies at least 800 m high with the terrain data.
  const { terrainElevation: _, ...level } = { ...data, roads: [], context: [] };
  expect(buildSongshan(level).terrainHeight!(100, -11_200)).toBe(0);
  const { forecourt: __, ...bare } = level;
  expect(() => buildSongshan(bare)).toThrow('請重新載入');
});

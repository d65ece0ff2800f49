import { taoyuanSportsParkFeatures } from '../../app/src/airports/taoyuan/surroundings/sports-park';
import { boundsOf, type PlanBounds, pointInPolygon } from '../../app/src/core/plan';
import type { ContextBuilding } from '../../app/src/scene/blocks/buildings/classes';
import { readGrounds } from '../airports/grounds';
import { type MappedBuilding, measureBuildings } from '../airports/mapped-buildings';
import {
  readAddresses,
  readCityBuildings,
  readCityLand,
  readCityTracks,
  readCityWaterAreas,
  readCityWaterLines,
} from '../lib/city-map';
import { isWithin, TAOYUAN_CORE } from '../lib/core-bounds';
import { readCoastOutlines } from '../lib/island-map';
import { once } from '../lib/once';
import { taoyuanMetroNetwork } from '../rail/scene/taoyuan';
import { findBlockingBuildings, isThroughRoad } from './built-over';
import { describeBuildings } from './context-buildings';
import { planHouses } from './houses';
import { createLandUseLookup, toLandPatch } from './land-use';
import { createMetroOverlapTest } from './metro-room';
import type { Obstacle } from './obstacles';
import { readCityRoadLines } from './roads';

/** The area of Taoyuan's surroundings. */
export const TAOYUAN_BOUNDS: PlanBounds = [-9000, 9000, -6000, 8500];

const ICAO = 'RCTP';
const FLOOR_M = 3.3;
const RAIL_CLEARANCE_M = 7;

export type City = { mapped: readonly MappedBuilding[]; buildings: ContextBuilding[] };

/**
 * Returns all buildings outside the airport's boundary: the mapped ones, and estimated houses where the map has only
 * house numbers.
 */
export const buildCity = once((): City => {
  const grounds = readGrounds(ICAO);
  const isOnMetro = createMetroOverlapTest(taoyuanMetroNetwork().tracks);
  const roads = readCityRoadLines(ICAO).filter(({ road }) => road.level !== 'tunnel');
  const allMapped = readTaoyuanBuildings();
  const throughRoads = roads.filter(({ road, kind }) => !road.level && isThroughRoad(kind));
  const builtOver = findBlockingBuildings(allMapped, throughRoads);
  const mapped = allMapped.filter(
    (building) =>
      !pointInPolygon(grounds, ...building.center) && !isOnMetro(building.points) && !builtOver.has(building),
  );
  const landUseAt = createLandUseLookup(readCityLand(ICAO).map(toLandPatch));
  const houses = planHouses({
    addresses: readAddresses(ICAO).filter(({ point }) => isWithin(point, TAOYUAN_BOUNDS)),
    streets: roads.filter(({ road }) => !road.level && road.kind !== 'motorway').map(({ points }) => points),
    obstacles: [
      { points: grounds, clearance: 15, closed: true },
      ...taoyuanSportsParkFeatures.map(({ points }) => ({ points, clearance: 2, closed: true })),
      ...mapped.map(({ points }) => ({ points, clearance: 1, closed: true })),
      ...roads.map(({ points, width }) => ({ points, clearance: width / 2 + 0.3, closed: false })),
      ...readRailways(),
      ...readWaters(),
    ],
    landUseAt,
  });
  const inBounds = houses.filter(
    ({ points }) => points.every((point) => isWithin(point, TAOYUAN_BOUNDS)) && !isOnMetro(points),
  );
  return { mapped, buildings: [...describeBuildings(ICAO, mapped, landUseAt), ...inBounds] };
});

/** Returns the mapped buildings within the surroundings, with their OpenStreetMap ids. */
export function readTaoyuanBuildings(): MappedBuilding[] {
  const pieces = new Map<string, number>();
  const shapes = readCityBuildings(ICAO).flatMap(
    ({ id, name, points, height, levels: mappedFloors = 0, floors: highestAddressFloor = 0 }) => {
      if (!id) return [];
      const piece = pieces.get(id) ?? 0;
      pieces.set(id, piece + 1);
      // An address on the first floor says nothing about the floors above it.
      const floors = mappedFloors || (highestAddressFloor > 1 ? highestAddressFloor : 0);
      return [{ id: piece ? `${id}:${piece}` : id, name, points, height: height ?? floors * FLOOR_M }];
    },
  );
  return measureBuildings(shapes).filter(({ center }) => isWithin(center, TAOYUAN_BOUNDS));
}

/**
 * Returns the context buildings that are stored in the airport's own data: those outside the airport's boundary, but
 * within the rectangle `TAOYUAN_CORE`.
 */
export function taoyuanContext(): ContextBuilding[] {
  return buildCity().buildings.filter(({ center }) => isWithin(center, TAOYUAN_CORE));
}

function readRailways(): Obstacle[] {
  return readCityTracks(ICAO)
    .filter(({ kind, level }) => ['rail', 'subway', 'monorail'].includes(kind) && level !== 'tunnel')
    .map(({ points }) => ({ points, clearance: RAIL_CLEARANCE_M, closed: false }));
}

function readWaters(): Obstacle[] {
  const ponds = readCityWaterAreas(ICAO)
    .filter(({ kind }) => kind !== 'sea')
    .map(({ points }) => ({ points, clearance: 3, closed: true }));
  const streams = readCityWaterLines(ICAO)
    .filter(({ level }) => !level)
    .map(({ kind, points }) => ({ points, clearance: kind === 'river' ? 10 : 4, closed: false }));
  // The coast is a single ring around the whole island, so only its edges near the airport are used.
  const coast = readCoastOutlines(ICAO).flatMap((ring) =>
    ring.flatMap((point, index) => {
      const points = [ring.at(index - 1)!, point];
      return isNear(boundsOf(points)) ? [{ points, clearance: 12, closed: false }] : [];
    }),
  );
  return [...ponds, ...streams, ...coast];
}

function isNear([minX, maxX, minZ, maxZ]: readonly number[]): boolean {
  const [left, right, top, bottom] = TAOYUAN_BOUNDS;
  return minX < right && maxX > left && minZ < bottom && maxZ > top;
}

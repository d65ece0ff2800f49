import type { ContextBuilding } from '../../app/src/scene/blocks/buildings/classes';
import { readGrounds } from '../airports/grounds';
import { type MappedBuilding, readBuildings } from '../airports/mapped-buildings';
import { readNearWaterAreas, readNearWaterLines } from '../lib/airport-map';
import { readCityTracks } from '../lib/city-map';
import { isWithin, type PlanRectangle, TAOYUAN_CORE } from '../lib/core-bounds';
import { readCoastOutlines } from '../lib/island-map';
import { insideRing } from '../lib/plan';
import { describeBuildings } from './context-buildings';
import { placeHouses } from './houses';
import { boxOf, createLandLookup, readLand } from './land-use';
import type { Obstacle } from './obstacles';
import { readRoadLines } from './roads';

/** How far the surroundings of Taoyuan airport are mapped. */
export const TAOYUAN_BOUNDS: PlanRectangle = [-9000, 9000, -6000, 8500];

const ICAO = 'RCTP';
const RAIL_CLEARANCE_M = 7;

export type City = { mapped: readonly MappedBuilding[]; buildings: ContextBuilding[] };

/** Everything built outside the airport's grounds: what the map knows and houses by rule where it knows only streets. */
export function buildCity(): City {
  const grounds = readGrounds(ICAO);
  const mapped = readBuildings(ICAO).filter(
    ({ center }) => !insideRing(center, grounds) && isWithin(center, TAOYUAN_BOUNDS),
  );
  const roads = readRoadLines(ICAO);
  const houses = placeHouses({
    streets: roads.filter(({ road }) => !road.level).map(({ points, width, kind }) => ({ points, width, kind })),
    obstacles: [
      { points: grounds, clearance: 15, closed: true },
      ...mapped.map(({ points }) => ({ points, clearance: 2, closed: true })),
      ...roads
        .filter(({ road }) => road.level !== 'tunnel')
        .map(({ points, width }) => ({ points, clearance: width / 2 + 1, closed: false })),
      ...readRailways(),
      ...readWaters(),
    ],
    landAt: createLandLookup(readLand(ICAO)),
  });
  const inBounds = houses.filter(({ points }) => points.every((point) => isWithin(point, TAOYUAN_BOUNDS)));
  return { mapped, buildings: [...describeBuildings(ICAO, mapped), ...inBounds] };
}

/** The buildings that the airport's own data brings along: those on its ground rectangle, outside the fence. */
export function taoyuanContext(): ContextBuilding[] {
  return buildCity().buildings.filter(({ center }) => isWithin(center, TAOYUAN_CORE));
}

function readRailways(): Obstacle[] {
  return readCityTracks(ICAO)
    .filter(({ kind, level }) => ['rail', 'subway', 'monorail'].includes(kind) && level !== 'tunnel')
    .map(({ points }) => ({ points, clearance: RAIL_CLEARANCE_M, closed: false }));
}

function readWaters(): Obstacle[] {
  const ponds = readNearWaterAreas(ICAO).map(({ points }) => ({ points, clearance: 3, closed: true }));
  const streams = readNearWaterLines(ICAO)
    .filter(({ level }) => !level)
    .map(({ kind, points }) => ({ points, clearance: kind === 'river' ? 10 : 4, closed: false }));
  // The whole island is one outline: only its stretches near the airport can stand in the way.
  const coast = readCoastOutlines(ICAO).flatMap((ring) =>
    ring.flatMap((point, index) => {
      const points = [ring.at(index - 1)!, point];
      return isNear(boxOf(points)) ? [{ points, clearance: 12, closed: false }] : [];
    }),
  );
  return [...ponds, ...streams, ...coast];
}

function isNear([minX, maxX, minZ, maxZ]: readonly number[]): boolean {
  const [left, right, top, bottom] = TAOYUAN_BOUNDS;
  return minX < right && maxX > left && minZ < bottom && maxZ > top;
}

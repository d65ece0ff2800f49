import type { ContextBuilding } from '../../app/src/scene/blocks/buildings/classes';
import { readGrounds } from '../airports/grounds';
import { type MappedBuilding, readBuildings } from '../airports/mapped-buildings';
import { projectorOf } from '../frames';
import { isWithin, type PlanRectangle, TAOYUAN_CORE } from '../lib/core-bounds';
import { insideRing, roundPoint } from '../lib/plan';
import { readMap } from '../lib/sources';
import { describeBuildings } from './context-buildings';
import { placeHouses } from './houses';
import { boxOf, createLandLookup, readLand } from './land-use';
import { linesOf, polygonsOf } from './map-shapes';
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
    streets: roads.filter(({ road }) => !road.brunnel).map(({ points, width, kind }) => ({ points, width, kind })),
    obstacles: [
      { points: grounds, clearance: 15, closed: true },
      ...mapped.map(({ points }) => ({ points, clearance: 2, closed: true })),
      ...roads
        .filter(({ road }) => road.brunnel !== 'tunnel')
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
  const project = projectorOf(ICAO);
  return readMap<{ class: string; brunnel?: string }>('osm/rctp-roads.geojson.gz').flatMap(
    ({ properties, geometry }) =>
      ['rail', 'subway', 'monorail'].includes(properties.class) && properties.brunnel !== 'tunnel'
        ? linesOf(geometry).map((line) => ({ points: line.map(project), clearance: RAIL_CLEARANCE_M, closed: false }))
        : [],
  );
}

function readWaters(): Obstacle[] {
  const project = projectorOf(ICAO);
  const inland = readMap<{ class: string; brunnel?: string }>('osm/rctp-water.geojson.gz').flatMap(
    ({ properties, geometry }) => [
      ...polygonsOf(geometry).map(([outline]) => ({ points: outline.map(project), clearance: 3, closed: true })),
      ...(properties.brunnel ? [] : linesOf(geometry)).map((line) => ({
        points: line.map(project),
        clearance: properties.class === 'river' ? 10 : 4,
        closed: false,
      })),
    ],
  );
  // The whole island is one outline: only its stretches near the airport can stand in the way.
  const coast = readMap('island/land-osm.geojson.gz').flatMap(({ geometry }) =>
    polygonsOf(geometry).flatMap(([outline]) => {
      const ring = outline.map((position) => roundPoint(project(position)));
      return ring.slice(1).flatMap((point, index) => {
        const points = [ring[index], point];
        return isNear(boxOf(points)) ? [{ points, clearance: 12, closed: false }] : [];
      });
    }),
  );
  return [...inland, ...coast];
}

function isNear([minX, maxX, minZ, maxZ]: readonly number[]): boolean {
  const [left, right, top, bottom] = TAOYUAN_BOUNDS;
  return minX < right && maxX > left && minZ < bottom && maxZ > top;
}

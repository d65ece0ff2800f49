import { AIRPORT_FACTS } from '../../../airports/facts';
import {
  boundsOf,
  distance,
  distanceToSegment,
  type PlanPoint,
  type Polyline,
  shareAtNearestPoint,
} from '../../../core/plan';
import type { AirportSceneData } from '../../contracts/scene-data';
import { type RoadSurface, type SceneModel, terrainHeightAt } from '../../contracts/scene-model';
import { highestGroundUnderRoad } from './courses';
import { heightOnRamp, measureFromBridges } from './ramps';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from './surfaces';

const CELL_M = 80;
const CELL_KEY_FACTOR = 2 ** 20; // more than the number of cells in a row of any map
const MAX_AIRPORT_DISTANCE_M = 1500; // `near` finds only roads this close to one of the points in `centers`
const MAX_ROADSIDE_M = 12; // a point this close to a road's edge still has the height of the road
const INDEX_MARGIN_M = 15; // the index finds a road up to this far from its edges; must exceed `MAX_ROADSIDE_M`

/** One segment of a road, from `a` to `b`. `endIndex` is the index of `b` in `road.points`. */
type IndexedSegment = { road: RoadSegment; endIndex: number; a: PlanPoint; b: PlanPoint; halfWidth: number };

/** Returns the roads of the city or the surroundings, or the airport's own where there are none. */
function getCityOrAirportRoads(
  { city, surroundings }: SceneModel,
  { meta, roads: airportRoads }: AirportSceneData,
): RoadSegment[] {
  const hasOnlyAirportRoads = AIRPORT_FACTS[meta.icao].roads.ownRoads === 'only';
  const cityData = (city?.data ?? surroundings?.data) as { roads?: RoadSegment[] } | undefined;
  const cityRoads = hasOnlyAirportRoads ? undefined : cityData?.roads;
  return cityRoads ?? airportRoads;
}

/** Returns the mapped roads that are drawn in the scene. */
export function getDrawnRoads(model: SceneModel, data: AirportSceneData): RoadSegment[] {
  const { meta, roads: airportRoads } = data;
  const roads = getCityOrAirportRoads(model, data);
  const drawsBoth = AIRPORT_FACTS[meta.icao].roads.ownRoads === 'beside';
  return drawsBoth && roads !== airportRoads ? [...roads, ...airportRoads] : roads;
}

export const isInTunnel = ({ tunnel }: RoadSegment): boolean => tunnel === true || tunnel === 'yes';

/** Returns functions that compute the heights of mapped roads. The data have a height for only a few of them. */
export function createRoadSurfaceSampler(
  model: SceneModel,
  data: AirportSceneData,
  { centers = [[0, 0]] }: { centers?: Polyline } = {},
): RoadSurface {
  const roadFacts = AIRPORT_FACTS[data.meta.icao].roads;
  const roads = getCityOrAirportRoads(model, data);
  const getDistanceFromBridge = measureFromBridges(roads.filter((road) => !isInTunnel(road) && !road.buried));
  /** Roads that lie at height 0 unless the map says otherwise. */
  const levelRoads = new Set(roadFacts.ownRoads === 'beside' ? data.roads : []);
  const getTerrainHeight = (x: number, z: number) => terrainHeightAt(model, x, z);

  /** Returns the road's height between `points[endIndex - 1]` (`t` = 0) and `points[endIndex]` (`t` = 1). */
  function heightOnRoad(road: RoadSegment, endIndex: number, t: number): number {
    const { points, elevations, height, bridge, width = DEFAULT_ROAD_WIDTH_M } = road;
    const hasMappedHeight = elevations || Number.isFinite(height);
    if (hasMappedHeight) {
      const startHeight = elevations?.[endIndex - 1] ?? height ?? 0;
      const endHeight = elevations?.[endIndex] ?? height ?? 0;
      return startHeight + (endHeight - startHeight) * t;
    }
    if (levelRoads.has(road)) return 0;
    const [start, end] = [points[endIndex - 1], points[endIndex]];
    const x = start[0] + (end[0] - start[0]) * t;
    const z = start[1] + (end[1] - start[1]) * t;
    const ground = highestGroundUnderRoad(getTerrainHeight, x, z, width);
    return ground + (bridge ? roadFacts.bridgeHeight : getRampHeight(start, end, t));
  }

  /**
   * Returns a road's height above the ground at the share `t` of the way from `start` to `end`. Roads rise towards
   * bridges, and elsewhere lie on the ground.
   */
  function getRampHeight(start: PlanPoint, end: PlanPoint, t: number): number {
    const startDistance = getDistanceFromBridge(start);
    const endDistance = getDistanceFromBridge(end);
    if (roadFacts.rampsFallEvenly) {
      const length = distance(start, end);
      const bridgeDistance = Math.min(startDistance + length * t, endDistance + length * (1 - t));
      return heightOnRamp(bridgeDistance, roadFacts);
    }
    // A segment is straight. So if the ramp ends in the middle of it, the segment is less steep than the ramp.
    const startHeight = heightOnRamp(startDistance, roadFacts);
    const endHeight = heightOnRamp(endDistance, roadFacts);
    return startHeight + (endHeight - startHeight) * t;
  }

  const cells = indexSegments(getDrawnRoads(model, data), centers);

  function heightNear(x: number, z: number): number {
    let nearest: IndexedSegment | undefined;
    let minDistance = Infinity;
    for (const segment of cells.get(getCellKey(x, z)) ?? NONE) {
      const distance = distanceToSegment(segment.a, segment.b, x, z);
      if (distance > segment.halfWidth + MAX_ROADSIDE_M || distance >= minDistance) continue;
      minDistance = distance;
      nearest = segment;
    }
    if (!nearest) return getTerrainHeight(x, z);
    return heightOnRoad(nearest.road, nearest.endIndex, shareAtNearestPoint(nearest.a, nearest.b, x, z));
  }

  return { roads, at: heightOnRoad, near: heightNear };
}

/** Returns the road segments near the airport, grouped by the grid cells that they pass. */
function indexSegments(
  roads: readonly RoadSegment[],
  airportPoints: Polyline,
): ReadonlyMap<number, readonly IndexedSegment[]> {
  const cells = new Map<number, IndexedSegment[]>();
  const isNearAirport = (point: PlanPoint) =>
    airportPoints.some((airportPoint) => distance(point, airportPoint) <= MAX_AIRPORT_DISTANCE_M);
  for (const road of roads) {
    if (isInTunnel(road) || road.buried || road.covered) continue;
    const halfWidth = (road.width ?? DEFAULT_ROAD_WIDTH_M) / 2;
    for (let endIndex = 1; endIndex < road.points.length; endIndex++) {
      const [a, b] = [road.points[endIndex - 1], road.points[endIndex]];
      const isEmpty = a[0] === b[0] && a[1] === b[1];
      if (isEmpty || (!isNearAirport(a) && !isNearAirport(b))) continue;
      for (const key of getCellsAround(a, b, halfWidth + INDEX_MARGIN_M)) {
        const cell = cells.get(key);
        if (cell) cell.push({ road, endIndex, a, b, halfWidth });
        else cells.set(key, [{ road, endIndex, a, b, halfWidth }]);
      }
    }
  }
  return cells;
}

const NONE: readonly IndexedSegment[] = [];
const getCellKey = (x: number, z: number): number => Math.floor(x / CELL_M) * CELL_KEY_FACTOR + Math.floor(z / CELL_M);

function* getCellsAround(a: PlanPoint, b: PlanPoint, margin: number): Iterable<number> {
  const [minX, maxX, minZ, maxZ] = boundsOf([a, b], margin);
  for (let column = Math.floor(minX / CELL_M); column <= Math.floor(maxX / CELL_M); column++) {
    for (let row = Math.floor(minZ / CELL_M); row <= Math.floor(maxZ / CELL_M); row++)
      yield column * CELL_KEY_FACTOR + row;
  }
}

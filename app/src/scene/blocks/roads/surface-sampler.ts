import { AIRPORT_FACTS } from '../../../airports/facts';
import {
  boundsOf,
  distance,
  distanceToSegment,
  type PlanPoint,
  type Polyline,
  projectOntoSegment,
} from '../../../core/plan';
import type { AirportSceneData } from '../../contracts/scene-data';
import { type RoadSurface, type SceneModel, terrainHeightAt } from '../../contracts/scene-model';
import { highestGroundUnderRoad } from './courses';
import { heightOnRamp, measureFromBridges } from './ramps';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from './surfaces';

const CELL_M = 80;
const CELL_KEY_FACTOR = 2 ** 20; // more than the number of cells in a row of any map
const MAX_CENTER_DISTANCE_M = 1500;
const MAX_ROADSIDE_M = 12;
const INDEX_MARGIN_M = 15; // slightly more than `MAX_ROADSIDE_M`

type IndexedSegment = { road: RoadSegment; i: number; a: PlanPoint; b: PlanPoint; reach: number };

/** Returns the roads of the city or the surroundings, or the airport's own where there are none. */
function getSurroundingRoads({ city, surroundings }: SceneModel, { meta, roads }: AirportSceneData): RoadSegment[] {
  if (AIRPORT_FACTS[meta.icao].roads.ownRoads === 'only') return roads;
  const surroundingData = (city?.data ?? surroundings?.data) as { roads?: RoadSegment[] } | undefined;
  return surroundingData?.roads ?? roads;
}

export function getMappedRoads(model: SceneModel, data: AirportSceneData): RoadSegment[] {
  const roads = getSurroundingRoads(model, data);
  const addsOwnRoads = AIRPORT_FACTS[data.meta.icao].roads.ownRoads === 'beside' && roads !== data.roads;
  return addsOwnRoads ? [...roads, ...data.roads] : roads;
}

export const isInTunnel = ({ tunnel }: RoadSegment): boolean => tunnel === true || tunnel === 'yes';

/** Returns functions that compute the heights of mapped roads. The data have a height for only a few of them. */
export function createRoadSurfaceSampler(
  model: SceneModel,
  data: AirportSceneData,
  { centers = [[0, 0]] }: { centers?: Polyline } = {},
): RoadSurface {
  const ramp = AIRPORT_FACTS[data.meta.icao].roads;
  const roads = getSurroundingRoads(model, data);
  const getBridgeDistance = measureFromBridges(roads.filter((road) => !isInTunnel(road) && !road.buried));
  const getRampHeight = (point: PlanPoint) => heightOnRamp(getBridgeDistance(point), ramp);
  const ownRoads = new Set(ramp.ownRoads === 'beside' ? data.roads : []);
  const getTerrainHeight = (x: number, z: number) => terrainHeightAt(model, x, z);

  function heightOnRoad(road: RoadSegment, i: number, t: number): number {
    const { points, elevations, height, bridge, width = DEFAULT_ROAD_WIDTH_M } = road;
    const hasMappedHeight = elevations || Number.isFinite(height) || ownRoads.has(road);
    if (hasMappedHeight) {
      const startHeight = elevations?.[i - 1] ?? height ?? 0;
      return startHeight + ((elevations?.[i] ?? height ?? 0) - startHeight) * t;
    }
    const [a, b] = [points[i - 1], points[i]];
    const ground = highestGroundUnderRoad(getTerrainHeight, a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t, width);
    if (bridge) return ground + ramp.bridge;
    if (ramp.rampsFallEvenly) {
      const length = distance(a, b);
      const bridgeDistance = Math.min(getBridgeDistance(a) + length * t, getBridgeDistance(b) + length * (1 - t));
      return ground + heightOnRamp(bridgeDistance, ramp);
    }
    const startRampHeight = getRampHeight(a);
    return ground + startRampHeight + (getRampHeight(b) - startRampHeight) * t;
  }

  const cells = indexSegments(getMappedRoads(model, data), centers);

  function heightNear(x: number, z: number): number {
    let nearest: IndexedSegment | undefined;
    let minDistance = Infinity;
    for (const segment of cells.get(getCellKey(x, z)) ?? NONE) {
      const distance = distanceToSegment(segment.a, segment.b, x, z);
      if (distance > segment.reach + MAX_ROADSIDE_M || distance >= minDistance) continue;
      minDistance = distance;
      nearest = segment;
    }
    if (!nearest) return getTerrainHeight(x, z);
    return heightOnRoad(nearest.road, nearest.i, projectOntoSegment(nearest.a, nearest.b, x, z));
  }

  return { roads, at: heightOnRoad, near: heightNear };
}

function indexSegments(
  roads: readonly RoadSegment[],
  centers: Polyline,
): ReadonlyMap<number, readonly IndexedSegment[]> {
  const cells = new Map<number, IndexedSegment[]>();
  const isNear = (point: PlanPoint) => centers.some((center) => distance(point, center) <= MAX_CENTER_DISTANCE_M);
  for (const road of roads) {
    if (isInTunnel(road) || road.buried || road.covered) continue;
    const reach = (road.width ?? DEFAULT_ROAD_WIDTH_M) / 2;
    for (let i = 1; i < road.points.length; i++) {
      const [a, b] = [road.points[i - 1], road.points[i]];
      if ((a[0] === b[0] && a[1] === b[1]) || (!isNear(a) && !isNear(b))) continue;
      for (const key of getCellsAround(a, b, reach + INDEX_MARGIN_M)) {
        const cell = cells.get(key);
        if (cell) cell.push({ road, i, a, b, reach });
        else cells.set(key, [{ road, i, a, b, reach }]);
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

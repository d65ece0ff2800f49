import { AIRPORT_FACTS } from '../../../airports/facts';
import { distance, distanceToSegment, type PlanPoint, type Polyline, projectOntoSegment } from '../../../core/plan';
import type { AirportSceneData } from '../../contracts/scene-data';
import { type RoadSurface, type SceneModel, terrainHeightAt } from '../../contracts/scene-model';
import { groundUnderRoad } from './courses';
import { liftOnRamp, measureFromBridges } from './ramps';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from './surfaces';

const CELL_M = 80;
const CELL_ROW = 2 ** 20; // more cells than any map is wide
const NEAR_CENTER_M = 1500;
const BESIDE_ROAD_M = 12;
const INDEX_MARGIN_M = 15; // a little more than a road is found from

type IndexedSegment = { road: RoadSegment; i: number; a: PlanPoint; b: PlanPoint; reach: number };

/** The mapped roads around an airport: those of its city or surroundings where it has them, else its own. */
function mappedRoads({ city, surroundings }: SceneModel, { meta, roads }: AirportSceneData): RoadSegment[] {
  const around = (city?.data ?? surroundings?.data) as { roads?: RoadSegment[] } | undefined;
  return (AIRPORT_FACTS[meta.icao].roads.own === 'only' ? undefined : around?.roads) ?? roads;
}

export function allMappedRoads(model: SceneModel, data: AirportSceneData): RoadSegment[] {
  const roads = mappedRoads(model, data);
  const isBeside = AIRPORT_FACTS[data.meta.icao].roads.own === 'beside' && roads !== data.roads;
  return isBeside ? [...roads, ...data.roads] : roads;
}

export const isInTunnel = ({ tunnel }: RoadSegment): boolean => tunnel === true || tunnel === 'yes';

/** Tells the height of mapped roads, which mostly have none of their own. */
export function createRoadSurfaceSampler(
  model: SceneModel,
  data: AirportSceneData,
  { centers = [[0, 0]] }: { centers?: Polyline } = {},
): RoadSurface {
  const ramp = AIRPORT_FACTS[data.meta.icao].roads;
  const roads = mappedRoads(model, data);
  const fromBridge = measureFromBridges(roads.filter((road) => !isInTunnel(road) && !road.buried));
  const liftAt = (point: PlanPoint) => liftOnRamp(fromBridge(point), ramp);
  const drawnAsGiven = new Set(ramp.own === 'beside' ? data.roads : []);
  const ground = (x: number, z: number) => terrainHeightAt(model, x, z);

  function at(road: RoadSegment, i: number, t: number): number {
    const { points, elevations, height, bridge, width = DEFAULT_ROAD_WIDTH_M } = road;
    if (elevations || Number.isFinite(height) || drawnAsGiven.has(road)) {
      const from = elevations?.[i - 1] ?? height ?? 0;
      return from + ((elevations?.[i] ?? height ?? 0) - from) * t;
    }
    const [a, b] = [points[i - 1], points[i]];
    const base = groundUnderRoad(ground, a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t, width);
    if (bridge) return base + ramp.bridge;
    if (ramp.rampsFallEvenly) {
      const length = distance(a, b);
      return base + liftOnRamp(Math.min(fromBridge(a) + length * t, fromBridge(b) + length * (1 - t)), ramp);
    }
    const from = liftAt(a);
    return base + from + (liftAt(b) - from) * t;
  }

  const cells = indexSegments(allMappedRoads(model, data), centers);

  function near(x: number, z: number): number {
    let nearest: IndexedSegment | undefined;
    let shortest = Infinity;
    for (const segment of cells.get(cellAt(x, z)) ?? NONE) {
      const distance = distanceToSegment(segment.a, segment.b, x, z);
      if (distance > segment.reach + BESIDE_ROAD_M || distance >= shortest) continue;
      shortest = distance;
      nearest = segment;
    }
    if (!nearest) return ground(x, z);
    return at(nearest.road, nearest.i, projectOntoSegment(nearest.a, nearest.b, x, z));
  }

  return { roads, at, near };
}

function indexSegments(
  roads: readonly RoadSegment[],
  centers: Polyline,
): ReadonlyMap<number, readonly IndexedSegment[]> {
  const cells = new Map<number, IndexedSegment[]>();
  const isNear = (point: PlanPoint) => centers.some((center) => distance(point, center) <= NEAR_CENTER_M);
  for (const road of roads) {
    if (isInTunnel(road) || road.buried || road.covered) continue;
    const reach = (road.width ?? DEFAULT_ROAD_WIDTH_M) / 2;
    for (let i = 1; i < road.points.length; i++) {
      const [a, b] = [road.points[i - 1], road.points[i]];
      if ((a[0] === b[0] && a[1] === b[1]) || (!isNear(a) && !isNear(b))) continue;
      for (const key of cellsAround(a, b, reach + INDEX_MARGIN_M)) {
        const cell = cells.get(key);
        if (cell) cell.push({ road, i, a, b, reach });
        else cells.set(key, [{ road, i, a, b, reach }]);
      }
    }
  }
  return cells;
}

const NONE: readonly IndexedSegment[] = [];
const cellAt = (x: number, z: number): number => Math.floor(x / CELL_M) * CELL_ROW + Math.floor(z / CELL_M);

function* cellsAround(a: PlanPoint, b: PlanPoint, margin: number): Iterable<number> {
  const [minX, maxX] = [Math.min(a[0], b[0]) - margin, Math.max(a[0], b[0]) + margin];
  const [minZ, maxZ] = [Math.min(a[1], b[1]) - margin, Math.max(a[1], b[1]) + margin];
  for (let column = Math.floor(minX / CELL_M); column <= Math.floor(maxX / CELL_M); column++) {
    for (let row = Math.floor(minZ / CELL_M); row <= Math.floor(maxZ / CELL_M); row++) yield column * CELL_ROW + row;
  }
}

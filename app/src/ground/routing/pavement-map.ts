import type { PlanBox } from '../../aircraft/placement/footprints';
import { distanceToSegment, pointInPolygon } from '../../scene/blocks/geometry/plan-functions';
import { type PlanPoint, type Polyline, ribbonCorners } from '../../scene/blocks/geometry/surface-geometry';
import type { RoadSegment } from '../../scene/blocks/roads/surfaces';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { isCrew, type ServiceVehicleKind, serviceSizeOf } from '../vehicles/kinds';
import { boxOverlapsPolygon, boxPoint, type OrientedBox, reachAlong } from './boxes';
import { boundsMeet, boundsOf, createPlanCells } from './plan-cells';

/** Where ground vehicles and crews may be. No question allocates. */
export type PavementMap = {
  /** False without aprons: then every point outside the buildings passes. */
  available: boolean;
  point(point: PlanPoint): boolean;
  /** The outline of an actor. */
  pose(point: PlanPoint, yaw: number, kind: ServiceVehicleKind, margin?: number): boolean;
  /** A box with all that is inside it. */
  rectangle(box: OrientedBox): boolean;
};

export type PavementData = Partial<Pick<AirportSceneData, 'aprons' | 'features' | 'roads' | 'stands'>> & {
  meta?: Pick<AirportSceneData['meta'], 'icao'>;
};

type Area = { ring: Polyline; holes: readonly Polyline[]; bounds: PlanBox };
type Strip = { a: PlanPoint; b: PlanPoint; half: number };
type Cell = {
  middle: PlanPoint;
  /** An apron covers all of it. */
  paved: boolean;
  aprons: Area[];
  buildings: Area[];
  roads: Strip[];
  seams: Strip[];
};

const CELL_M = 32;
const CELL_REACH_M = CELL_M * Math.SQRT1_2;
const SEAM_HALF_M = 0.01; // so that the common edge of two aprons is paved
const STAND_LINE_M = 23;
const SAMPLE_M = 2;
const LEVEL_M = 0.1;
export const USUAL_ROAD_M = 4;
const BUILDINGS = new Set(['terminal', 'concourse', 'hangar', 'facility', 'building']);

/** The pieces of service roads that lie open and level on the ground. */
export function levelServiceSegments(
  roads: readonly RoadSegment[] = [],
): { road: RoadSegment; a: PlanPoint; b: PlanPoint }[] {
  const isLevel = (height = 0) => Math.abs(height) <= LEVEL_M;
  return roads.flatMap((road) => {
    const { highway, bridge, buried, covered, tunnel, height, points, elevations } = road;
    if (highway !== 'service' || bridge || buried || covered || tunnel === true || tunnel === 'yes') return [];
    if (!isLevel(height)) return [];
    return points
      .slice(1)
      .flatMap((b, index) =>
        isLevel(elevations?.[index]) && isLevel(elevations?.[index + 1]) ? [{ road, a: points[index], b }] : [],
      );
  });
}

export function createPavementMap(data: PavementData): PavementMap {
  const cells = createPlanCells(
    CELL_M,
    (x, z): Cell => ({ middle: [x, z], paved: false, aprons: [], buildings: [], roads: [], seams: [] }),
  );
  const cellsAlong = ({ a, b, half }: Strip) =>
    cells
      .under(boundsOf([a, b], half))
      .filter(({ middle }) => distanceToSegment(a, b, ...middle) <= CELL_REACH_M + half);

  /** Only the cells that an edge passes need the polygon: the others lie wholly on it or off it. */
  function addApron(ring: Polyline, holes: readonly Polyline[] = []): void {
    const area = { ring, holes, bounds: boundsOf(ring) };
    const crossed = new Set<Cell>();
    for (const edges of [ring, ...holes]) {
      for (const [index, a] of edges.entries()) {
        const seam = { a, b: edges[(index + 1) % edges.length], half: SEAM_HALF_M };
        for (const cell of cellsAlong(seam)) {
          cell.seams.push(seam);
          crossed.add(cell);
        }
      }
    }
    for (const cell of cells.under(area.bounds)) {
      if (crossed.has(cell)) cell.aprons.push(area);
      else cell.paved ||= contains(area, ...cell.middle);
    }
  }

  for (const { points, holes } of data.aprons ?? []) addApron(points, holes);
  if (data.meta?.icao === 'RCTP')
    for (const { points } of data.stands ?? []) for (const quad of stripQuads(points)) addApron(quad);
  for (const { kind, points } of data.features ?? []) {
    if (!BUILDINGS.has(kind) || !points || points.length <= 2) continue;
    const building = { ring: points, holes: [], bounds: boundsOf(points) };
    for (const cell of cells.under(building.bounds)) cell.buildings.push(building);
  }
  for (const { road, a, b } of levelServiceSegments(data.roads)) {
    const strip = { a, b, half: (road.width ?? USUAL_ROAD_M) / 2 };
    for (const cell of cellsAlong(strip)) cell.roads.push(strip);
  }
  const available = Boolean(data.aprons?.length);

  function isPaved(x: number, z: number): boolean {
    const cell = cells.at(x, z);
    if (!cell) return !available;
    if (anyContains(cell.buildings, x, z)) return false;
    if (cell.paved || !available) return true;
    return anyContains(cell.aprons, x, z) || anyCovers(cell.roads, x, z) || anyCovers(cell.seams, x, z);
  }

  function pose(point: PlanPoint, yaw: number, kind: ServiceVehicleKind, margin = 0): boolean {
    if (isCrew(kind)) return isPaved(point[0], point[1]);
    if (margin > 0 && !pose(point, yaw, kind)) return false;
    const size = serviceSizeOf(kind);
    const front = size.front + margin;
    const cos = Math.cos(yaw);
    const sin = Math.sin(yaw);
    const sideX = (size.half + margin) * sin;
    const sideZ = (size.half + margin) * cos;
    for (let along = size.rear - margin; ; along = Math.min(front, along + SAMPLE_M)) {
      const x = point[0] + along * cos;
      const z = point[1] - along * sin;
      if (!isPaved(x + sideX, z + sideZ) || !isPaved(x - sideX, z - sideZ)) return false;
      if (along >= front) return true;
    }
  }

  const sample: [number, number] = [0, 0];
  function rectangle(box: OrientedBox): boolean {
    const { center } = box;
    const reachX = reachAlong(box, 1, 0);
    const reachZ = reachAlong(box, 0, 1);
    for (let row = cells.indexOf(center[1] - reachZ); row <= cells.indexOf(center[1] + reachZ); row++) {
      for (let column = cells.indexOf(center[0] - reachX); column <= cells.indexOf(center[0] + reachX); column++) {
        const cell = cells.get(column, row);
        if (!cell) continue;
        for (const { bounds, ring } of cell.buildings) {
          if (boundsMeet(bounds, center[0], center[1], reachX, reachZ) && outlineEnters(ring, box)) return false;
        }
      }
    }
    // A box wholly inside a building fails here.
    const steps = Math.max(1, Math.ceil(box.half[0]));
    for (let step = 0; step <= steps; step++) {
      for (let side = -1; side <= 1; side++) {
        boxPoint(box, (2 * step) / steps - 1, side, sample);
        if (!isPaved(sample[0], sample[1])) return false;
      }
    }
    return true;
  }

  return { available, point: (point) => isPaved(point[0], point[1]), pose, rectangle };
}

/** Taoyuan's stand lines are drawn as strips of concrete with mitred corners. */
function stripQuads(line: Polyline): PlanPoint[][] {
  const corners = ribbonCorners(line, STAND_LINE_M, 0);
  const corner = (index: number): PlanPoint => [corners[index * 3], corners[index * 3 + 2]];
  const pairs = corners.length / 6;
  return Array.from({ length: Math.max(0, pairs - 1) }, (_, pair) => [0, 1, 3, 2].map((at) => corner(2 * pair + at)));
}

function contains({ ring, holes, bounds }: Area, x: number, z: number): boolean {
  if (!boundsMeet(bounds, x, z) || !pointInPolygon(ring, x, z)) return false;
  for (let index = 0; index < holes.length; index++) if (pointInPolygon(holes[index], x, z)) return false;
  return true;
}

function anyContains(areas: readonly Area[], x: number, z: number): boolean {
  for (let index = 0; index < areas.length; index++) if (contains(areas[index], x, z)) return true;
  return false;
}

function anyCovers(strips: readonly Strip[], x: number, z: number): boolean {
  for (const { a, b, half } of strips) if (distanceToSegment(a, b, x, z) <= half) return true;
  return false;
}

const edge: PlanPoint[] = [
  [0, 0],
  [0, 0],
];

/** Whether a wall of the outline crosses the box or ends in it. */
function outlineEnters(ring: Polyline, box: OrientedBox): boolean {
  for (let i = 0, j = ring.length - 1; i < ring.length; j = i++) {
    edge[0] = ring[j];
    edge[1] = ring[i];
    if (boxOverlapsPolygon(box, edge)) return true;
  }
  return false;
}

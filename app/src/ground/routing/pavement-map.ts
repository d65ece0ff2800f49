import { AIRPORT_FACTS } from '../../airports/facts';
import {
  boundsOf,
  distanceToSegment,
  edgesOf,
  offsetPolyline,
  type PlanPoint,
  type Polyline,
  pointInPolygonSet,
  projectOntoSegment,
  segmentsOf,
} from '../../core/plan';
import { type SlicedBuild, withoutPauses } from '../../scene/blocks/geometry/sliced-build';
import type { RoadSegment } from '../../scene/blocks/roads/surfaces';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import { isCrew, type ServiceVehicleKind, serviceSizeOf } from '../vehicles/kinds';
import { boxOverlapsPolygon, boxPoint, type OrientedBox } from './boxes';
import { createPlanCells } from './plan-cells';

/** Tells which ground is paved and free of buildings. The methods allocate nothing. */
export type PavementMap = {
  /** False if the airport's data has no aprons. All ground outside the buildings then counts as paved. */
  available: boolean;
  point(point: PlanPoint): boolean;
  /** Whether the ground is paved under a vehicle or person. */
  pose(point: PlanPoint, yaw: number, kind: ServiceVehicleKind, margin?: number): boolean;
  /** Whether a whole box is paved. */
  rectangle(box: OrientedBox): boolean;
  /** Whether no wall of a building passes through a box. */
  isClearOfWalls(box: OrientedBox): boolean;
};

type PavementData = Partial<Pick<AirportSceneData, 'aprons' | 'features' | 'roads' | 'stands'>> & {
  meta?: Pick<AirportSceneData['meta'], 'icao'>;
};

type Strip = { a: PlanPoint; b: PlanPoint; half: number };
/**
 * The part of a polygon that lies in one cell: its edges there, and whether the polygon contains the cell's
 * `referencePoint`. To find out whether another point of the cell is inside, the edges between the two points are
 * counted: if their number is odd, only one of the points is inside.
 */
type AreaInCell = { edges: Strip[]; isReferencePointInside: boolean };
type Cell = {
  /** A point in the middle of the cell that lies on no edge. */
  referencePoint: PlanPoint;
  /** Whether an apron covers the whole cell. */
  isFullyPaved: boolean;
  aprons: AreaInCell[];
  buildings: AreaInCell[];
  roads: Strip[];
  /** The edges of the aprons, as narrow paved strips. They close the tiny gaps between neighbouring aprons. */
  seams: Strip[];
};

const CELL_M = 32;
// Offset of the reference point from the middle of its cell. Such irregular numbers make sure that the point does not
// lie exactly on the edge of an apron or building.
const REFERENCE_POINT_OFFSET_M = [Math.PI / 100, Math.E / 100];
const CELL_REACH_M = CELL_M * Math.SQRT1_2 + 0.1;
const EDGE_HALF_WIDTH_M = 0.01; // half the width of the strip along an apron's edge that counts as paved
const STAND_LINE_M = 23;
const SAMPLE_M = 2;
const LEVEL_M = 0.1;
export const USUAL_ROAD_M = 4;
const BUILDINGS = new Set(['terminal', 'concourse', 'hangar', 'facility', 'building']);
/**
 * Features that may be raised above the ground. They are obstacles only if they begin below `clearFromM`, so that a bus
 * does not fit under them.
 */
const RAISED = { kinds: new Set(['observation', 'connector', 'tower']), clearFromM: 3.7 };

/** Returns the segments of service roads that lie on the ground, and are not covered. */
export function levelServiceSegments(
  roads: readonly RoadSegment[] = [],
): { road: RoadSegment; a: PlanPoint; b: PlanPoint }[] {
  const segments = [];
  for (const road of roads) {
    if (!isUncoveredServiceRoad(road) || !isLevel(road.height)) continue;
    const { points, elevations = [] } = road;
    for (const [index, [a, b]] of segmentsOf(points).entries()) {
      if (isLevel(elevations[index]) && isLevel(elevations[index + 1])) segments.push({ road, a, b });
    }
  }
  return segments;
}

const isUncoveredServiceRoad = ({ highway, bridge, buried, covered, tunnel }: RoadSegment): boolean =>
  highway === 'service' && !bridge && !buried && !covered && tunnel !== true && tunnel !== 'yes';

const isLevel = (height = 0): boolean => Math.abs(height) <= LEVEL_M;

export const createPavementMap = withoutPauses(createPavementMapInSlices);

const maps = new WeakMap<PavementData, PavementMap>();

/** Returns the pavement map of an airport. The map is built in the first call. */
export function pavementMapOf(data: PavementData): PavementMap {
  const existingMap = maps.get(data);
  if (existingMap) return existingMap;
  const map = createPavementMap(data);
  maps.set(data, map);
  return map;
}

/** Builds the pavement map in advance, so that `pavementMapOf` returns at once. */
export function* preparePavementInSlices(data: PavementData): SlicedBuild<void> {
  if (!maps.has(data)) maps.set(data, yield* createPavementMapInSlices(data));
}

/** Builds the map in time slices, because it takes longer than a frame at a large airport. */
export function* createPavementMapInSlices(data: PavementData): SlicedBuild<PavementMap> {
  const cells = createPlanCells(CELL_M, (x, z): Cell => {
    const referencePoint = [x + REFERENCE_POINT_OFFSET_M[0], z + REFERENCE_POINT_OFFSET_M[1]] as const;
    return { referencePoint, isFullyPaved: false, aprons: [], buildings: [], roads: [], seams: [] };
  });
  const cellsAlong = ({ a, b, half }: Strip) =>
    cells
      .overlapping(boundsOf([a, b], half))
      .filter(({ referencePoint }) => distanceToSegment(a, b, ...referencePoint) <= CELL_REACH_M + half);

  function groupEdgesByCell(rings: readonly Polyline[]): Map<Cell, Strip[]> {
    const edgesByCell = new Map<Cell, Strip[]>();
    for (const [a, b] of rings.flatMap(edgesOf)) {
      const edge = { a, b, half: EDGE_HALF_WIDTH_M };
      for (const cell of cellsAlong(edge)) {
        const edges = edgesByCell.get(cell);
        if (edges) edges.push(edge);
        else edgesByCell.set(cell, [edge]);
      }
    }
    return edgesByCell;
  }

  /** Splits a polygon into cells. A point must then only be tested against the few edges in its cell. */
  function splitIntoCells(rings: readonly Polyline[]): [Cell, AreaInCell][] {
    const edgesByCell = groupEdgesByCell(rings);
    const areas: [Cell, AreaInCell][] = [];
    for (const cell of cells.overlapping(boundsOf(rings[0], EDGE_HALF_WIDTH_M))) {
      const edges = edgesByCell.get(cell) ?? [];
      const isReferencePointInside = pointInPolygonSet([rings], ...cell.referencePoint);
      if (isReferencePointInside || edges.length > 0) areas.push([cell, { edges, isReferencePointInside }]);
    }
    return areas;
  }

  function addApron(ring: Polyline, holes: readonly Polyline[] = []): void {
    for (const [cell, area] of splitIntoCells([ring, ...holes])) {
      const coversWholeCell = area.edges.length === 0;
      if (coversWholeCell) cell.isFullyPaved = true;
      cell.aprons.push(area);
      cell.seams.push(...area.edges); // any edge may have a neighbouring apron behind a tiny gap
    }
  }

  for (const { points, holes } of data.aprons ?? []) yield addApron(points, holes);
  if (data.meta && AIRPORT_FACTS[data.meta.icao].hasPavedGuides)
    for (const { points } of data.stands ?? []) {
      for (const quad of quadsAlongStandLine(points)) addApron(quad);
      yield;
    }
  for (const outline of (data.features ?? []).flatMap(outlinesOnGround)) {
    for (const [cell, area] of splitIntoCells([outline])) cell.buildings.push(area);
    yield;
  }
  for (const { road, a, b } of levelServiceSegments(data.roads)) {
    const strip = { a, b, half: (road.width ?? USUAL_ROAD_M) / 2 };
    for (const cell of cellsAlong(strip)) cell.roads.push(strip);
  }
  const hasMappedAprons = Boolean(data.aprons?.length);

  function isPaved(point: PlanPoint): boolean {
    const cell = cells.at(point[0], point[1]);
    if (!cell) return !hasMappedAprons;
    if (isInAnyArea(cell.buildings, cell.referencePoint, point)) return false;
    if (cell.isFullyPaved || !hasMappedAprons) return true;
    return (
      isInAnyArea(cell.aprons, cell.referencePoint, point) ||
      isOnAnyStrip(cell.roads, point) ||
      isOnAnyStrip(cell.seams, point)
    );
  }

  const sample: [number, number] = [0, 0];
  /**
   * Whether the point (x, z) is paved. Reuses an array, because this function is called a thousand times in a frame.
   */
  function isPavedAt(x: number, z: number): boolean {
    sample[0] = x;
    sample[1] = z;
    return isPaved(sample);
  }

  function isPosePaved(point: PlanPoint, yaw: number, kind: ServiceVehicleKind, margin = 0): boolean {
    const size = serviceSizeOf(kind);
    if (isCrew(kind)) return isSquarePaved(point, size.half);
    // With a margin, the two tested lines lie beside the vehicle. Both could be paved although the ground under the
    // vehicle is not, so the vehicle's own sides are tested first.
    if (!areSidesPaved(point, yaw, size, 0)) return false;
    return margin === 0 || areSidesPaved(point, yaw, size, margin);
  }

  /** Whether the ground is paved at the four corners of the square on which a person stands. */
  function isSquarePaved([x, z]: PlanPoint, half: number): boolean {
    return (
      isPavedAt(x - half, z - half) &&
      isPavedAt(x + half, z - half) &&
      isPavedAt(x - half, z + half) &&
      isPavedAt(x + half, z + half)
    );
  }

  /** Whether the ground is paved along both sides of a vehicle, at the distance `margin`. */
  function areSidesPaved(
    point: PlanPoint,
    yaw: number,
    size: ReturnType<typeof serviceSizeOf>,
    margin: number,
  ): boolean {
    const front = size.front + margin;
    const cos = Math.cos(yaw);
    const sin = Math.sin(yaw);
    const sideX = (size.half + margin) * sin;
    const sideZ = (size.half + margin) * cos;
    for (let along = size.rear - margin; along < front; along += SAMPLE_M) {
      if (!isPavedOnBothSides(point[0] + along * cos, point[1] - along * sin, sideX, sideZ)) return false;
    }
    return isPavedOnBothSides(point[0] + front * cos, point[1] - front * sin, sideX, sideZ);
  }

  function isPavedOnBothSides(x: number, z: number, sideX: number, sideZ: number): boolean {
    return isPavedAt(x + sideX, z + sideZ) && isPavedAt(x - sideX, z - sideZ);
  }

  function isClearOfWalls(box: OrientedBox): boolean {
    for (const { buildings } of cells.under(box)) {
      for (const { edges } of buildings) if (hasWallInside(edges, box)) return false;
    }
    return true;
  }

  function isBoxPaved(box: OrientedBox): boolean {
    if (!isClearOfWalls(box)) return false;
    // Also tests points inside the box, because a box that is completely inside a building touches no wall.
    const steps = Math.max(1, Math.ceil(box.half[0]));
    for (let step = 0; step <= steps; step++) {
      for (let side = -1; side <= 1; side++) {
        boxPoint(box, (2 * step) / steps - 1, side, sample);
        if (!isPaved(sample)) return false;
      }
    }
    return true;
  }

  return { available: hasMappedAprons, point: isPaved, pose: isPosePaved, rectangle: isBoxPaved, isClearOfWalls };
}

/** Returns the outlines of a building and of its parts, as far as they are on the ground. */
function outlinesOnGround({ kind, points, base_height, parts = [] }: SceneFeature): Polyline[] {
  const isLow = (base = 0) => base < RAISED.clearFromM;
  const reachesGround = BUILDINGS.has(kind) || (RAISED.kinds.has(kind) && isLow(base_height));
  if (!reachesGround) return [];
  const blocks = parts.filter((part) => isLow(part.base_height)).map((part) => part.points);
  return [points ?? [], ...blocks].filter((outline) => outline.length > 2);
}

/**
 * Returns the concrete strip along the line that leads to a stand, as quads with mitred corners. Only Taoyuan airport
 * has such strips beside its mapped aprons.
 */
function quadsAlongStandLine(line: Polyline): PlanPoint[][] {
  const rightEdge = offsetPolyline(line, STAND_LINE_M / 2);
  const leftEdge = offsetPolyline(line, -STAND_LINE_M / 2);
  return rightEdge
    .slice(1)
    .map((nextRight, index) => [rightEdge[index], leftEdge[index], leftEdge[index + 1], nextRight]);
}

/**
 * Whether a point is inside one of the polygons. Starts with the answer for the cell's reference point, and changes it
 * for every edge between the two points.
 */
function isInAnyArea(areas: readonly AreaInCell[], referencePoint: PlanPoint, point: PlanPoint): boolean {
  for (let area = 0; area < areas.length; area++) {
    const { edges, isReferencePointInside } = areas[area];
    let isInside = isReferencePointInside;
    for (let edge = 0; edge < edges.length; edge++) {
      if (segmentsCross(point, referencePoint, edges[edge].a, edges[edge].b)) isInside = !isInside;
    }
    if (isInside) return true;
  }
  return false;
}

/** Whether the line from `a` to `b` crosses the line from `c` to `d`. */
const segmentsCross = (a: PlanPoint, b: PlanPoint, c: PlanPoint, d: PlanPoint): boolean =>
  turnsRight(a, b, c) !== turnsRight(a, b, d) && turnsRight(a, c, d) !== turnsRight(b, c, d);

/** Whether a path from `a` over `b` to `c` turns to the right at `b`. */
const turnsRight = (a: PlanPoint, b: PlanPoint, c: PlanPoint): boolean =>
  (b[0] - a[0]) * (c[1] - a[1]) > (b[1] - a[1]) * (c[0] - a[0]);

function isOnAnyStrip(strips: readonly Strip[], point: PlanPoint): boolean {
  const x = point[0];
  const z = point[1];
  for (let index = 0; index < strips.length; index++) {
    const { a, b, half } = strips[index];
    const share = projectOntoSegment(a, b, x, z);
    const dx = a[0] + (b[0] - a[0]) * share - x;
    const dz = a[1] + (b[1] - a[1]) * share - z;
    if (dx ** 2 + dz ** 2 <= half * half) return true;
  }
  return false;
}

const wall: PlanPoint[] = [];

/** Whether a wall crosses the box or ends in it. */
function hasWallInside(walls: readonly Strip[], box: OrientedBox): boolean {
  for (const { a, b } of walls) {
    wall[0] = a;
    wall[1] = b;
    if (boxOverlapsPolygon(box, wall)) return true;
  }
  return false;
}

import { AIRPORT_FACTS } from '../../airports/facts';
import {
  boundsOf,
  distanceToSegment,
  edgesOf,
  offsetPolyline,
  type PlanPoint,
  type Polyline,
  pointInPolygonSet,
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

type Strip = { from: PlanPoint; to: PlanPoint; halfWidth: number };
/**
 * The part of a polygon that lies in one cell: its edges there, and whether the polygon contains the cell's `center`.
 * To find out whether another point of the cell is inside, the edges between this point and the centre are counted: if
 * their number is odd, only one of the two is inside.
 */
type AreaInCell = { edges: Strip[]; isCenterInside: boolean };
type Cell = {
  /** A point near the middle of the cell. It does not lie on the edge of an apron or building. */
  center: PlanPoint;
  /** Whether an apron covers the whole cell. */
  isFullyPaved: boolean;
  aprons: AreaInCell[];
  buildings: AreaInCell[];
  roads: Strip[];
  /** The edges of the aprons, as narrow paved strips. They close the tiny gaps between neighbouring aprons. */
  seams: Strip[];
};

const CELL_M = 32;
// Offset of a cell's `center` from its exact middle. Such irregular numbers make sure that the point does not lie
// exactly on the edge of an apron or building.
const CENTER_OFFSET_M = [Math.PI / 100, Math.E / 100];
const HALF_CELL_DIAGONAL_M = CELL_M * Math.SQRT1_2 + 0.1; // 0.1 m more, because of this offset
const EDGE_HALF_WIDTH_M = 0.01; // points this close to an apron's edge count as paved, also outside the apron
const STAND_LINE_M = 23;
const SAMPLE_M = 2;
const MAX_GROUND_HEIGHT_M = 0.1; // roads up to this height above or below 0 lie on the ground
/** Positions across a box at which the ground is tested, in half widths to the right of its middle. */
const LEFT_MIDDLE_RIGHT = [-1, 0, 1];
export const USUAL_ROAD_M = 4;
const BUILDINGS_ON_GROUND = new Set(['terminal', 'concourse', 'hangar', 'facility', 'building']);
/** Features that may be raised so high that vehicles fit under them. */
const BUILDINGS_MAYBE_RAISED = new Set(['observation', 'connector', 'tower']);
const BUS_HEIGHT_M = 3.7;

type ServiceRoadSegment = { road: RoadSegment; from: PlanPoint; to: PlanPoint };

/** Returns the segments of service roads that lie on the ground, and are not covered. */
export function serviceRoadSegmentsOnGround(roads: readonly RoadSegment[] = []): ServiceRoadSegment[] {
  const segments: ServiceRoadSegment[] = [];
  for (const road of roads) {
    if (!isUncoveredServiceRoad(road) || !isOnGround(road.height)) continue;
    const { points, elevations = [] } = road;
    for (const [index, [from, to]] of segmentsOf(points).entries()) {
      const areEndsOnGround = isOnGround(elevations[index]) && isOnGround(elevations[index + 1]);
      if (areEndsOnGround) segments.push({ road, from, to });
    }
  }
  return segments;
}

const isUncoveredServiceRoad = ({ highway, bridge, buried, covered, tunnel }: RoadSegment): boolean =>
  highway === 'service' && !bridge && !buried && !covered && tunnel !== true && tunnel !== 'yes';

const isOnGround = (height = 0): boolean => Math.abs(height) <= MAX_GROUND_HEIGHT_M;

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
  const cells = createPlanCells(CELL_M, (middleX, middleZ): Cell => {
    const center = [middleX + CENTER_OFFSET_M[0], middleZ + CENTER_OFFSET_M[1]] as const;
    return { center, isFullyPaved: false, aprons: [], buildings: [], roads: [], seams: [] };
  });

  /** Returns the cells that a strip touches, and possibly some that lie right beside it. */
  function cellsTouchedBy({ from, to, halfWidth }: Strip): Cell[] {
    const nearbyCells = cells.overlapping(boundsOf([from, to], halfWidth));
    const maxDistance = HALF_CELL_DIAGONAL_M + halfWidth;
    return nearbyCells.filter(({ center }) => distanceToSegment(from, to, ...center) <= maxDistance);
  }

  function groupEdgesByCell(rings: readonly Polyline[]): Map<Cell, Strip[]> {
    const edgesByCell = new Map<Cell, Strip[]>();
    for (const [from, to] of rings.flatMap(edgesOf)) {
      const edge = { from, to, halfWidth: EDGE_HALF_WIDTH_M };
      for (const cell of cellsTouchedBy(edge)) {
        const edges = edgesByCell.get(cell);
        if (edges) edges.push(edge);
        else edgesByCell.set(cell, [edge]);
      }
    }
    return edgesByCell;
  }

  /** Splits a polygon into cells. A point must then only be tested against the few edges in its cell. */
  function splitIntoCells(outline: Polyline, holes: readonly Polyline[] = []): { cell: Cell; area: AreaInCell }[] {
    const rings = [outline, ...holes];
    const edgesByCell = groupEdgesByCell(rings);
    const parts: { cell: Cell; area: AreaInCell }[] = [];
    for (const cell of cells.overlapping(boundsOf(outline, EDGE_HALF_WIDTH_M))) {
      const edges = edgesByCell.get(cell) ?? [];
      const isCenterInside = pointInPolygonSet([rings], ...cell.center);
      const isPolygonInCell = isCenterInside || edges.length > 0;
      if (isPolygonInCell) parts.push({ cell, area: { edges, isCenterInside } });
    }
    return parts;
  }

  function addApron(outline: Polyline, holes?: readonly Polyline[]): void {
    for (const { cell, area } of splitIntoCells(outline, holes)) {
      const { edges: apronEdges } = area;
      const coversWholeCell = apronEdges.length === 0;
      if (coversWholeCell) cell.isFullyPaved = true;
      cell.aprons.push(area);
      cell.seams.push(...apronEdges); // there may be a tiny gap to another apron along any edge
    }
  }

  for (const { points, holes } of data.aprons ?? []) yield addApron(points, holes);
  const hasPavedStandLines = data.meta !== undefined && AIRPORT_FACTS[data.meta.icao].hasPavedGuides;
  if (hasPavedStandLines) {
    for (const { points } of data.stands ?? []) {
      for (const quad of quadsAlongStandLine(points)) addApron(quad);
      yield;
    }
  }
  for (const outline of (data.features ?? []).flatMap(outlinesOnGround)) {
    for (const { cell, area } of splitIntoCells(outline)) cell.buildings.push(area);
    yield;
  }
  for (const { road, from, to } of serviceRoadSegmentsOnGround(data.roads)) {
    const strip = { from, to, halfWidth: (road.width ?? USUAL_ROAD_M) / 2 };
    for (const cell of cellsTouchedBy(strip)) cell.roads.push(strip);
  }
  const hasMappedAprons = Boolean(data.aprons?.length);

  function isPaved(point: PlanPoint): boolean {
    const cell = cells.at(point[0], point[1]);
    const isInBuilding = cell !== undefined && isInAnyArea(cell.buildings, cell.center, point);
    if (isInBuilding) return false;
    if (!hasMappedAprons) return true;
    if (!cell) return false;
    return (
      cell.isFullyPaved ||
      isInAnyArea(cell.aprons, cell.center, point) ||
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
    // Only points on the two sides are tested, so the test with the margin does not cover the vehicle itself.
    const isPavedUnderVehicle = areSidesPaved(point, yaw, size, 0);
    if (!isPavedUnderVehicle) return false;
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
    // The right side of the vehicle lies `dx` and `dz` metres from its middle, and the left side as far the other way.
    const dx = (size.half + margin) * sin;
    const dz = (size.half + margin) * cos;
    for (let metresAhead = size.rear - margin; metresAhead < front; metresAhead += SAMPLE_M) {
      if (!isPavedOnBothSides(point[0] + metresAhead * cos, point[1] - metresAhead * sin, dx, dz)) return false;
    }
    return isPavedOnBothSides(point[0] + front * cos, point[1] - front * sin, dx, dz);
  }

  function isPavedOnBothSides(x: number, z: number, dx: number, dz: number): boolean {
    return isPavedAt(x + dx, z + dz) && isPavedAt(x - dx, z - dz);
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
    const [halfLength] = box.half;
    const steps = Math.max(1, Math.ceil(halfLength)); // from the rear to the front, at most 2 m each
    for (let step = 0; step <= steps; step++) {
      const halfLengthsAhead = (2 * step) / steps - 1; // −1 at the rear, 1 at the front
      for (const halfWidthsRight of LEFT_MIDDLE_RIGHT) {
        boxPoint(box, halfLengthsAhead, halfWidthsRight, sample);
        if (!isPaved(sample)) return false;
      }
    }
    return true;
  }

  return { available: hasMappedAprons, point: isPaved, pose: isPosePaved, rectangle: isBoxPaved, isClearOfWalls };
}

/**
 * Returns the outlines of a building and of its parts, without those that are high enough for a bus to pass under them.
 * Returns none for other features.
 */
function outlinesOnGround({ kind, points, base_height, parts = [] }: SceneFeature): Polyline[] {
  const isObstacle = BUILDINGS_ON_GROUND.has(kind) || (BUILDINGS_MAYBE_RAISED.has(kind) && isTooLowForBus(base_height));
  if (!isObstacle) return [];
  const partsOnGround = parts.filter((part) => isTooLowForBus(part.base_height));
  const outlines = [points ?? [], ...partsOnGround.map((part) => part.points)];
  return outlines.filter((outline) => outline.length > 2);
}

/** Whether a bus does not fit under a building that begins at this height. */
const isTooLowForBus = (baseHeight = 0): boolean => baseHeight < BUS_HEIGHT_M;

/**
 * Returns the concrete strip along the line that leads to a stand, as quads with mitred corners. Only Taoyuan airport
 * has such strips beside its mapped aprons.
 */
function quadsAlongStandLine(line: Polyline): PlanPoint[][] {
  const rightEdge = offsetPolyline(line, STAND_LINE_M / 2);
  const leftEdge = offsetPolyline(line, -STAND_LINE_M / 2);
  const quads: PlanPoint[][] = [];
  for (let index = 1; index < rightEdge.length; index++) {
    quads.push([rightEdge[index - 1], leftEdge[index - 1], leftEdge[index], rightEdge[index]]);
  }
  return quads;
}

/**
 * Whether a point is inside one of the polygons. Starts with the answer for the centre of the cell, and changes it for
 * every edge between the centre and the point.
 */
function isInAnyArea(areas: readonly AreaInCell[], cellCenter: PlanPoint, point: PlanPoint): boolean {
  for (let area = 0; area < areas.length; area++) {
    const { edges, isCenterInside } = areas[area];
    let isInside = isCenterInside;
    for (let edge = 0; edge < edges.length; edge++) {
      const { from, to } = edges[edge];
      if (segmentsCross(point, cellCenter, from, to)) isInside = !isInside;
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
    const { from, to, halfWidth } = strips[index];
    if (distanceToSegment(from, to, x, z) <= halfWidth) return true;
  }
  return false;
}

const wall: PlanPoint[] = [];

/** Whether a wall crosses the box or ends in it. */
function hasWallInside(walls: readonly Strip[], box: OrientedBox): boolean {
  for (const { from, to } of walls) {
    wall[0] = from;
    wall[1] = to;
    if (boxOverlapsPolygon(box, wall)) return true;
  }
  return false;
}

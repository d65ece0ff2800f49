import type Flatbush from 'flatbush';
import { offsetPoint, type PlanPoint, type Polyline, pointInPolygon } from '../../app/src/core/plan';
import { indexRings } from './land-use';

/** The rectangular site of a house. `along` is the unit vector of its width. */
export type Lot = { center: PlanPoint; along: PlanPoint; width: number; depth: number };

export function lotCorners({ center, along, width, depth }: Lot): Polyline {
  const [aside, back] = [width / 2, depth / 2];
  return [
    offsetPoint(center, along, -aside, -back),
    offsetPoint(center, along, aside, -back),
    offsetPoint(center, along, aside, back),
    offsetPoint(center, along, -aside, back),
  ];
}

/**
 * A line, or the outline of an area if `closed`. Lots stay outside the area, and at least `clearance` metres from the
 * line.
 */
export type Obstacle = { points: Polyline; clearance: number; closed: boolean };

/**
 * The bounding box of some consecutive segments of an obstacle, from `first` up to but not including `end`. It saves
 * testing a long coast segment by segment.
 */
type SegmentGroup = { first: number; end: number; minX: number; minZ: number; maxX: number; maxZ: number };
type GroupedObstacle = Obstacle & { segmentGroups: readonly SegmentGroup[] };

const SEGMENTS_PER_GROUP = 16;

function groupSegments(obstacle: Obstacle): GroupedObstacle {
  const { points, closed } = obstacle;
  const segmentGroups: SegmentGroup[] = [];
  const last = closed ? points.length : points.length - 1;
  for (let first = 0; first < last; first += SEGMENTS_PER_GROUP) {
    const end = Math.min(first + SEGMENTS_PER_GROUP, last);
    const group = { first, end, minX: Infinity, minZ: Infinity, maxX: -Infinity, maxZ: -Infinity };
    for (let index = first; index <= end; index++) {
      const [x, z] = points[index % points.length];
      group.minX = Math.min(group.minX, x);
      group.minZ = Math.min(group.minZ, z);
      group.maxX = Math.max(group.maxX, x);
      group.maxZ = Math.max(group.maxZ, z);
    }
    segmentGroups.push(group);
  }
  return { ...obstacle, segmentGroups };
}

export function createObstacleMap(obstacles: readonly Obstacle[]) {
  const outlines = obstacles.map(groupSegments);
  const index: Flatbush = indexRings(obstacles.map(({ points }) => points));
  const largestClearance = obstacles.reduce((max, { clearance }) => Math.max(max, clearance), 0);
  return {
    isFree(lot: Lot): boolean {
      const [x, z] = lot.center;
      const reach = Math.hypot(lot.width, lot.depth) / 2 + largestClearance;
      return index
        .search(x - reach, z - reach, x + reach, z + reach)
        .every((candidate) => !touches(lot, outlines[candidate]));
    },
  };
}

/** Collects occupied lots in the cells of a grid. */
export function createOccupiedLots(clearance: number) {
  const cell = 60;
  const cells = new Map<string, GroupedObstacle[]>();
  function* cellsOf({ center: [x, z], width, depth }: Lot) {
    const reach = Math.hypot(width, depth) / 2 + clearance;
    for (let column = Math.floor((x - reach) / cell); column <= Math.floor((x + reach) / cell); column++) {
      for (let row = Math.floor((z - reach) / cell); row <= Math.floor((z + reach) / cell); row++)
        yield `${column},${row}`;
    }
  }
  return {
    isFree(lot: Lot): boolean {
      for (const key of cellsOf(lot)) {
        if (cells.get(key)?.some((occupied) => touches(lot, occupied))) return false;
      }
      return true;
    },
    add(lot: Lot): void {
      const obstacle = groupSegments({ points: lotCorners(lot), clearance, closed: true });
      for (const key of cellsOf(lot)) {
        const list = cells.get(key);
        if (list) list.push(obstacle);
        else cells.set(key, [obstacle]);
      }
    },
  };
}

function touches(lot: Lot, { points, clearance, closed, segmentGroups }: GroupedObstacle): boolean {
  const halfWidth = lot.width / 2 + clearance;
  const halfDepth = lot.depth / 2 + clearance;
  const reach = Math.hypot(halfWidth, halfDepth) + ROUNDING_M;
  const [x, z] = lot.center;
  const [ux, uz] = lot.along;
  /** Converts a point to the lot's own frame: metres from its centre, along its width and along its depth. */
  const toLotFrame = ([pointX, pointZ]: PlanPoint): PlanPoint => [
    (pointX - x) * ux + (pointZ - z) * uz,
    (pointZ - z) * ux - (pointX - x) * uz,
  ];
  for (const { first, end, minX, minZ, maxX, maxZ } of segmentGroups) {
    const isOutOfReach = minX > x + reach || maxX < x - reach || minZ > z + reach || maxZ < z - reach;
    if (isOutOfReach) continue;
    for (let index = first; index < end; index++) {
      const [fromX, fromZ] = toLotFrame(points[index]);
      const [toX, toZ] = toLotFrame(points[(index + 1) % points.length]);
      if (crossesBox(fromX, fromZ, toX - fromX, toZ - fromZ, halfWidth, halfDepth)) return true;
    }
  }
  return closed && pointInPolygon(points, x, z);
}

const ROUNDING_M = 1e-3;

/** Whether the segment from (x, z) to (x + dx, z + dz) crosses a box around the origin. */
function crossesBox(x: number, z: number, dx: number, dz: number, halfWidth: number, halfDepth: number): boolean {
  const isParallelToZ = Math.abs(dx) < 1e-9;
  const isParallelToX = Math.abs(dz) < 1e-9;
  if ((isParallelToZ && Math.abs(x) > halfWidth) || (isParallelToX && Math.abs(z) > halfDepth)) return false;
  let enter = 0;
  let leave = 1;
  if (!isParallelToZ) {
    const one = (-halfWidth - x) / dx;
    const other = (halfWidth - x) / dx;
    enter = Math.max(enter, Math.min(one, other));
    leave = Math.min(leave, Math.max(one, other));
  }
  if (!isParallelToX) {
    const one = (-halfDepth - z) / dz;
    const other = (halfDepth - z) / dz;
    enter = Math.max(enter, Math.min(one, other));
    leave = Math.min(leave, Math.max(one, other));
  }
  return enter <= leave;
}

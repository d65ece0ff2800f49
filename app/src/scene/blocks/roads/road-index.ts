import {
  distance,
  distanceToSegment,
  lerpPlanPoint,
  type PlanPoint,
  type Polyline,
  shareAtNearestPoint,
} from '../../../core/plan';
import type { SlicedBuild } from '../geometry/sliced-build';
import type { RoadSegment } from './surfaces';

type Road = { points: Polyline; buried?: boolean };

/** A road as it is drawn: its centre line, with the height of the pavement at each point. */
export type RoadLine<Kind extends Road = RoadSegment> = {
  road: Kind;
  points: Polyline;
  heights: readonly number[];
  width: number;
};

/** A straight segment of a road, with the heights of its ends. */
export type RoadSpan<Kind extends Road = RoadSegment> = {
  road: Kind;
  a: PlanPoint;
  b: PlanPoint;
  ya: number;
  yb: number;
  width: number;
  /**
   * Whether another mapped road continues this one at end `a`. If not, the space just beyond the end counts as part of
   * the road, too.
   */
  continuesAtA?: boolean;
  continuesAtB?: boolean;
};

export type RoadIndex<Kind extends Road = RoadSegment> = {
  /** Returns the spans that may cover a point. */
  spansAt(x: number, z: number): readonly RoadSpan<Kind>[];
  /** Returns the spans that may lie within `margin` of a line. */
  spansNear(a: PlanPoint, b: PlanPoint, margin: number): Set<RoadSpan<Kind>>;
  /**
   * Whether a road other than `road` covers this point, or has its edge within `margin` (at most 1.5 m) of it. Counts
   * only roads less than `apartM` above or below `y`.
   */
  touchesOtherRoad(road: Kind | undefined, x: number, z: number, y: number, margin: number, apartM?: number): boolean;
  /** Whether another road passes here more than a metre below `y`. Buried roads do not count. */
  isAboveOtherRoad(road: Kind, x: number, z: number, y: number): boolean;
};

/** Roads with a smaller height difference count as one surface. */
export const MAX_LEVEL_GAP_M = 0.45;
const MIN_DROP_M = 1;
const BELOW_MARGIN_M = 1.5;
const MAX_MARGIN_M = 2; // maximum distance from a road's edge at which the index still finds the road
const CELL_M = 48;
const LINES_PER_STEP = 64;
const ENDS_PER_STEP = 512;
const MAX_JOIN_GAP_M = 0.5;
const MIN_STRAIGHT_COSINE = 0.9; // cosine of the largest angle between two segments that count as one road

/** Creates an index that finds the roads at a point, with their heights. */
export function* indexRoadsInSlices<Kind extends Road>(lines: Iterable<RoadLine<Kind>>): SlicedBuild<RoadIndex<Kind>> {
  const none: readonly RoadSpan<Kind>[] = [];
  const cells = new Map<number, RoadSpan<Kind>[]>();
  const getSpansAt = (x: number, z: number) =>
    cells.get(cellKey(Math.floor(x / CELL_M), Math.floor(z / CELL_M))) ?? none;
  const ends: RoadSpan<Kind>[] = [];
  let done = 0;
  for (const { road, points, heights, width } of lines) {
    if (done++ % LINES_PER_STEP === 0) yield;
    const last = points.length - 1;
    for (let i = 1; i <= last; i++) {
      const [a, b] = [points[i - 1], points[i]];
      const span: RoadSpan<Kind> = { road, a, b, ya: heights[i - 1], yb: heights[i], width };
      if (i === 1 || i === last) ends.push(span);
      visitCellsNearLine(a, b, width / 2 + MAX_MARGIN_M, (key) => {
        const cell = cells.get(key);
        if (cell) cell.push(span);
        else cells.set(key, [span]);
      });
    }
  }
  for (const [checked, span] of ends.entries()) {
    if (checked % ENDS_PER_STEP === 0) yield;
    const { points } = span.road;
    span.continuesAtA = isSamePoint(span.a, points[0]) && hasContinuation(span, 0, getSpansAt(span.a[0], span.a[1]));
    span.continuesAtB =
      isSamePoint(span.b, points[points.length - 1]) && hasContinuation(span, 1, getSpansAt(span.b[0], span.b[1]));
  }

  return {
    spansAt: getSpansAt,
    spansNear(a, b, margin) {
      const found = new Set<RoadSpan<Kind>>();
      visitCellsNearLine(a, b, margin, (key) => {
        for (const span of cells.get(key) ?? none) found.add(span);
      });
      return found;
    },
    touchesOtherRoad(road, x, z, y, margin, apartM = MAX_LEVEL_GAP_M) {
      for (const span of getSpansAt(x, z)) {
        if (span.road === road) continue;
        const t = shareAtNearestPoint(span.a, span.b, x, z);
        if ((span.continuesAtA && t === 0) || (span.continuesAtB && t === 1)) continue;
        if (Math.abs(y - heightOnSpan(span, t)) < apartM && isWithinRoadWidthAt(span, t, x, z, margin)) return true;
      }
      return false;
    },
    isAboveOtherRoad(road, x, z, y) {
      for (const span of getSpansAt(x, z)) {
        if (span.road === road || span.road.buried) continue;
        const t = shareAtNearestPoint(span.a, span.b, x, z);
        if (heightOnSpan(span, t) < y - MIN_DROP_M && isWithinRoadWidthAt(span, t, x, z, BELOW_MARGIN_M)) return true;
      }
      return false;
    },
  };
}

export const heightOnSpan = ({ ya, yb }: RoadSpan<Road>, t: number): number => ya + (yb - ya) * t;

/**
 * Whether the point (x, z) lies on a span, or within `margin` of its edge. `t` is the span's position, 0 to 1, that is
 * nearest to the point.
 */
export function isWithinRoadWidthAt(
  { a, b, width }: RoadSpan<Road>,
  t: number,
  x: number,
  z: number,
  margin: number,
): boolean {
  const reach = width / 2 + margin;
  const dx = a[0] + (b[0] - a[0]) * t - x;
  const dz = a[1] + (b[1] - a[1]) * t - z;
  return reach > 0 && dx * dx + dz * dz < reach * reach;
}

export const isEndOfRoad = ({ points }: Road, place: PlanPoint): boolean =>
  isSamePoint(points[0], place) || isSamePoint(points[points.length - 1], place);

const isSamePoint = (a: PlanPoint, b: PlanPoint): boolean => a[0] === b[0] && a[1] === b[1];

/**
 * Whether the street goes on as another road at one end of `span`: at `a` (`t` is 0) or at `b` (`t` is 1). The other
 * road either passes there, or begins there and leads straight on. The second case is common, because the map splits
 * streets into several roads.
 */
function hasContinuation<Kind extends Road>(
  span: RoadSpan<Kind>,
  t: 0 | 1,
  nearbySpans: readonly RoadSpan<Kind>[],
): boolean {
  const end = t === 0 ? span.a : span.b;
  const endHeight = heightOnSpan(span, t);
  return nearbySpans.some((other) => {
    if (other.road === span.road) return false;
    const otherT = shareAtNearestPoint(other.a, other.b, ...end);
    const isJoined =
      distance(lerpPlanPoint(other.a, other.b, otherT), end) < MAX_JOIN_GAP_M &&
      Math.abs(heightOnSpan(other, otherT) - endHeight) < MAX_LEVEL_GAP_M;
    if (!isJoined) return false;
    const otherRoadEndsHere =
      (otherT === 0 && isEndOfRoad(other.road, other.a)) || (otherT === 1 && isEndOfRoad(other.road, other.b));
    const passesThrough = !otherRoadEndsHere;
    return passesThrough || isStraightJoin(getDirectionFrom(span, t), getDirectionFrom(other, otherT));
  });
}

/** Whether two roads form a nearly straight line. Both directions are unit vectors that point away from the join. */
function isStraightJoin(awayFromJoin: PlanPoint, otherAwayFromJoin: PlanPoint): boolean {
  const cosine = awayFromJoin[0] * otherAwayFromJoin[0] + awayFromJoin[1] * otherAwayFromJoin[1];
  return cosine < -MIN_STRAIGHT_COSINE; // −1 if the directions are opposite
}

/** Returns the unit vector from one end of a span towards its other end. `end` is 0 for `a` and 1 for `b`. */
function getDirectionFrom({ a, b }: RoadSpan<Road>, end: number): PlanPoint {
  const [from, to] = end === 0 ? [a, b] : [b, a];
  const length = distance(from, to) || 1;
  return [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
}

function cellKey(column: number, row: number): number {
  return (column + 0x800) * 0x1000 + row + 0x800; // small integers are faster Map keys
}

/** Visits the cells within `margin` of a line. */
function visitCellsNearLine(a: PlanPoint, b: PlanPoint, margin: number, visit: (key: number) => void): void {
  const firstColumn = Math.floor((Math.min(a[0], b[0]) - margin) / CELL_M);
  const lastColumn = Math.floor((Math.max(a[0], b[0]) + margin) / CELL_M);
  const firstRow = Math.floor((Math.min(a[1], b[1]) - margin) / CELL_M);
  const lastRow = Math.floor((Math.max(a[1], b[1]) + margin) / CELL_M);
  const isDiagonal = lastColumn > firstColumn + 1 && lastRow > firstRow + 1;
  const reach = CELL_M * Math.SQRT1_2 + margin;
  for (let column = firstColumn; column <= lastColumn; column++) {
    for (let row = firstRow; row <= lastRow; row++) {
      // skips cells that lie in the bounding box of a long diagonal road, but away from the road itself
      if (isDiagonal && distanceToSegment(a, b, (column + 0.5) * CELL_M, (row + 0.5) * CELL_M) > reach) continue;
      visit(cellKey(column, row));
    }
  }
}

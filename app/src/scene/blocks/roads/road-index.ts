import { distance, distanceToSegment, type PlanPoint, type Polyline, projectOntoSegment } from '../../../core/plan';
import type { SlicedBuild } from '../geometry/sliced-build';
import type { RoadSegment } from './surfaces';

type Road = { points: Polyline; buried?: boolean };

/** A road as it is drawn: its middle line with the height of the pavement at each point. */
export type RoadLine<Kind extends Road = RoadSegment> = {
  road: Kind;
  points: Polyline;
  heights: readonly number[];
  width: number;
};

/** One straight piece of a road with the heights of its ends. */
export type RoadSpan<Kind extends Road = RoadSegment> = {
  road: Kind;
  a: PlanPoint;
  b: PlanPoint;
  ya: number;
  yb: number;
  width: number;
  /** The road only seems to end here: it goes on, by another piece of it or on another road. */
  isCutA?: boolean;
  isCutB?: boolean;
};

export type RoadIndex<Kind extends Road = RoadSegment> = {
  /** The spans that may lie at a place. */
  at(x: number, z: number): readonly RoadSpan<Kind>[];
  /** Those that may lie within `margin` of a line. */
  along(a: PlanPoint, b: PlanPoint, margin: number): Set<RoadSpan<Kind>>;
  /**
   * Whether a road, other than `road`, lies here less than `apartM` above or below `y`, or has its edge within `margin`
   * (at most 1.5 m).
   */
  isOnOther(road: Kind | undefined, x: number, z: number, y: number, margin: number, apartM?: number): boolean;
  /** Whether another road runs here in the open, more than a metre lower than `y`. */
  isOverOther(road: Kind, x: number, z: number, y: number): boolean;
};

/** Roads whose heights differ less are one surface. */
export const SAME_LEVEL_M = 0.45;
const LOWER_M = 1;
const MARGIN_M = 1.5;
const REACH_M = 2; // as far beyond a road's edge as any question reaches
const CELL_M = 48;
const LINES_PER_STEP = 64;
const ENDS_PER_STEP = 512;
const SAME_PLACE_M = 0.5;
const STRAIGHT_ON = 0.9; // cosine of the sharpest bend between two pieces of one road

/** Tells which roads lie at a place, and how high. */
export function* indexRoadsInSlices<Kind extends Road>(lines: Iterable<RoadLine<Kind>>): SlicedBuild<RoadIndex<Kind>> {
  const none: readonly RoadSpan<Kind>[] = [];
  const cells = new Map<number, RoadSpan<Kind>[]>();
  const at = (x: number, z: number) => cells.get(cellKey(Math.floor(x / CELL_M), Math.floor(z / CELL_M))) ?? none;
  const ends: RoadSpan<Kind>[] = [];
  let done = 0;
  for (const { road, points, heights, width } of lines) {
    if (done++ % LINES_PER_STEP === 0) yield;
    const last = points.length - 1;
    for (let i = 1; i <= last; i++) {
      const [a, b] = [points[i - 1], points[i]];
      const span: RoadSpan<Kind> = { road, a, b, ya: heights[i - 1], yb: heights[i], width };
      if (i === 1 || i === last) ends.push(span);
      visitCells(a, b, width / 2 + REACH_M, (key) => {
        const cell = cells.get(key);
        if (cell) cell.push(span);
        else cells.set(key, [span]);
      });
    }
  }
  for (const [checked, span] of ends.entries()) {
    if (checked % ENDS_PER_STEP === 0) yield;
    const { points } = span.road;
    span.isCutA = isSame(span.a, points[0]) && leadsOn(span, 0, at(span.a[0], span.a[1]));
    span.isCutB = isSame(span.b, points[points.length - 1]) && leadsOn(span, 1, at(span.b[0], span.b[1]));
  }

  return {
    at,
    along(a, b, margin) {
      const found = new Set<RoadSpan<Kind>>();
      visitCells(a, b, margin, (key) => {
        for (const span of cells.get(key) ?? none) found.add(span);
      });
      return found;
    },
    isOnOther(road, x, z, y, margin, apartM = SAME_LEVEL_M) {
      for (const span of at(x, z)) {
        if (span.road === road) continue;
        const t = projectOntoSegment(span.a, span.b, x, z);
        if ((span.isCutA && t === 0) || (span.isCutB && t === 1)) continue;
        if (Math.abs(y - heightOn(span, t)) < apartM && isWithin(span, t, x, z, margin)) return true;
      }
      return false;
    },
    isOverOther(road, x, z, y) {
      for (const span of at(x, z)) {
        if (span.road === road || span.road.buried) continue;
        const t = projectOntoSegment(span.a, span.b, x, z);
        if (heightOn(span, t) < y - LOWER_M && isWithin(span, t, x, z, MARGIN_M)) return true;
      }
      return false;
    },
  };
}

export const heightOn = ({ ya, yb }: RoadSpan<Road>, t: number): number => ya + (yb - ya) * t;

/** `t` is the place on the span that is nearest to the point. */
export function isWithin({ a, b, width }: RoadSpan<Road>, t: number, x: number, z: number, margin: number): boolean {
  const reach = width / 2 + margin;
  const dx = a[0] + (b[0] - a[0]) * t - x;
  const dz = a[1] + (b[1] - a[1]) * t - z;
  return reach > 0 && dx * dx + dz * dz < reach * reach;
}

export const endsAt = ({ points }: Road, place: PlanPoint): boolean =>
  isSame(points[0], place) || isSame(points[points.length - 1], place);

const isSame = (a: PlanPoint, b: PlanPoint): boolean => a[0] === b[0] && a[1] === b[1];

/**
 * Whether a road goes on where its points end, at share `t` of its last span: on another road that passes there, or on
 * the next piece of itself, since the map cuts roads into pieces. Lines, parapets and walls of the others then run on,
 * while a road that really ends takes up some room round its end.
 */
function leadsOn<Kind extends Road>(span: RoadSpan<Kind>, t: 0 | 1, near: readonly RoadSpan<Kind>[]): boolean {
  const [x, z] = t === 0 ? span.a : span.b;
  const y = heightOn(span, t);
  for (const other of near) {
    if (other.road === span.road) continue;
    const place = projectOntoSegment(other.a, other.b, x, z);
    if (!isWithin(other, place, x, z, SAME_PLACE_M - other.width / 2)) continue;
    if (Math.abs(heightOn(other, place) - y) >= SAME_LEVEL_M) continue;
    const endsHere = (place === 0 && endsAt(other.road, other.a)) || (place === 1 && endsAt(other.road, other.b));
    if (!endsHere) return true;
    const way = wayFrom(span, t);
    const otherWay = wayFrom(other, place);
    if (way[0] * otherWay[0] + way[1] * otherWay[1] < -STRAIGHT_ON) return true;
  }
  return false;
}

/** The direction that leads into a span from one of its ends. */
function wayFrom({ a, b }: RoadSpan<Road>, end: number): PlanPoint {
  const length = (distance(a, b) || 1) * (end === 0 ? 1 : -1);
  return [(b[0] - a[0]) / length, (b[1] - a[1]) / length];
}

function cellKey(column: number, row: number): number {
  return (column + 0x800) * 0x1000 + row + 0x800; // small whole numbers make quick keys
}

/** The cells that lie within `margin` of a line. */
function visitCells(a: PlanPoint, b: PlanPoint, margin: number, visit: (key: number) => void): void {
  const firstColumn = Math.floor((Math.min(a[0], b[0]) - margin) / CELL_M);
  const lastColumn = Math.floor((Math.max(a[0], b[0]) + margin) / CELL_M);
  const firstRow = Math.floor((Math.min(a[1], b[1]) - margin) / CELL_M);
  const lastRow = Math.floor((Math.max(a[1], b[1]) + margin) / CELL_M);
  const isLong = lastColumn > firstColumn + 1 && lastRow > firstRow + 1;
  const reach = CELL_M * Math.SQRT1_2 + margin;
  for (let column = firstColumn; column <= lastColumn; column++) {
    for (let row = firstRow; row <= lastRow; row++) {
      // a long slanting road would enter every cell of a wide field
      if (isLong && distanceToSegment(a, b, (column + 0.5) * CELL_M, (row + 0.5) * CELL_M) > reach) continue;
      visit(cellKey(column, row));
    }
  }
}

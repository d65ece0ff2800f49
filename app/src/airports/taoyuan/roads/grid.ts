import { distance, distanceToSegment, nearestOnSegment, type PlanPoint } from '../../../core/plan';
import type { BuildSteps } from '../../../scene/blocks/geometry/build-steps';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import { roadElevations, roadWidth } from './lines';
import { freeSunkenIntervals, type Interval, type RoadSpan, SAME_LEVEL_M, SUNKEN_BELOW_M } from './underpasses';

const ROADS_PER_STEP = 250;
const CELL_M = 48;
const MARGIN_M = 1.5; // as far beyond a road's edge as any question reaches
const ROOF_OVERHANG_M = 1.2; // how much wider than its road an underground roof is
const PARALLEL = 0.98;
const SAME_PLACE_M = 0.5;
const STRAIGHT_ON = 0.9; // cosine of the sharpest bend between two pieces of one road
const NONE: readonly RoadSpan[] = [];

/** Tells which roads lie at a place. Points are plan points, `y` is the height of the asking road there. */
export type RoadGrid = {
  coveredByOtherRoad(road: RoadSegment, x: number, z: number, y: number): boolean;
  /** Beside a road that traffic may change to; `way` is the unit direction of the asking road. */
  onLaneChangeNeighbour(road: RoadSegment, x: number, z: number, y: number, way: PlanPoint): boolean;
  roadPassesBelow(road: RoadSegment, x: number, z: number, y: number): boolean;
  /** The stretches of a line along an underground road over which no open cutting runs. */
  clearOfSunkenCrossings(road: RoadSegment, a: PlanPoint, b: PlanPoint): Interval[];
  /** The pieces of other roads that may meet a line beside this one. */
  joiningSpansAlong(road: RoadSegment, a: PlanPoint, b: PlanPoint): Iterable<RoadSpan>;
};

export function* createRoadGridSteps(roads: readonly RoadSegment[]): BuildSteps<RoadGrid> {
  const cells = new Map<number, RoadSpan[]>();
  const spansAt = (x: number, z: number) => cells.get(cellKey(Math.floor(x / CELL_M), Math.floor(z / CELL_M))) ?? NONE;
  const ends: RoadSpan[] = [];
  for (const [done, road] of roads.entries()) {
    if (done % ROADS_PER_STEP === 0) yield;
    if (road.pavementOnly) continue;
    const width = roadWidth(road);
    const heights = roadElevations(road);
    const last = road.points.length - 1;
    for (let i = 1; i <= last; i++) {
      const [a, b] = [road.points[i - 1], road.points[i]];
      const span: RoadSpan = { road, a, b, ya: heights[i - 1], yb: heights[i], width };
      if (i === 1 || i === last) ends.push(span);
      const enter = (key: number) => {
        const cell = cells.get(key);
        if (cell) cell.push(span);
        else cells.set(key, [span]);
      };
      visitCells(a, b, width / 2 + MARGIN_M, enter);
    }
  }
  yield;
  for (const span of ends) {
    const { points } = span.road;
    span.isCutA = span.a === points[0] && leadsOn(span, 0, spansAt(span.a[0], span.a[1]));
    span.isCutB = span.b === points[points.length - 1] && leadsOn(span, 1, spansAt(span.b[0], span.b[1]));
  }

  function coveredByOtherRoad(road: RoadSegment, x: number, z: number, y: number): boolean {
    for (const span of spansAt(x, z)) {
      if (span.road === road) continue;
      const t = nearestOnSegment(span.a, span.b, x, z);
      if ((span.isCutA && t === 0) || (span.isCutB && t === 1)) continue;
      if (Math.abs(y - heightAt(span, t)) < SAME_LEVEL_M && isWithin(span, t, x, z, 0.25)) return true;
    }
    return false;
  }

  function onLaneChangeNeighbour(road: RoadSegment, x: number, z: number, y: number, way: PlanPoint): boolean {
    for (const span of spansAt(x, z)) {
      if (!road.laneChangeNeighbors?.includes(String(span.road.id))) continue;
      const [dx, dz] = [span.b[0] - span.a[0], span.b[1] - span.a[1]];
      if (Math.abs(dx * way[0] + dz * way[1]) <= PARALLEL * Math.hypot(dx, dz)) continue;
      const t = nearestOnSegment(span.a, span.b, x, z);
      if (Math.abs(y - heightAt(span, t)) < 0.08 && isWithin(span, t, x, z, 0.3)) return true;
    }
    return false;
  }

  function roadPassesBelow(road: RoadSegment, x: number, z: number, y: number): boolean {
    for (const span of spansAt(x, z)) {
      if (span.road === road || span.road.buried) continue;
      const t = nearestOnSegment(span.a, span.b, x, z);
      if (heightAt(span, t) < y - 1 && isWithin(span, t, x, z, 1.5)) return true;
    }
    return false;
  }

  function spansAlong(a: PlanPoint, b: PlanPoint, margin: number): Set<RoadSpan> {
    const found = new Set<RoadSpan>();
    visitCells(a, b, margin, (key) => {
      for (const span of cells.get(key) ?? NONE) found.add(span);
    });
    return found;
  }

  function clearOfSunkenCrossings(road: RoadSegment, a: PlanPoint, b: PlanPoint): Interval[] {
    const roofWidth = roadWidth(road) + ROOF_OVERHANG_M;
    const crossings: RoadSpan[] = [];
    for (const span of spansAlong(a, b, roofWidth / 2 + MARGIN_M)) {
      if (span.road === road || span.road.buried || Math.min(span.ya, span.yb) >= SUNKEN_BELOW_M) continue;
      if ((span.isCutA && endsAt(road, span.a)) || (span.isCutB && endsAt(road, span.b))) continue; // its own way out
      crossings.push({ ...span, width: span.width + roofWidth, ya: -1, yb: -1 });
    }
    return freeSunkenIntervals(a, b, -1, -1, crossings);
  }

  const joiningSpansAlong = (road: RoadSegment, a: PlanPoint, b: PlanPoint) =>
    [...spansAlong(a, b, 0)].filter((span) => span.road !== road);

  return { coveredByOtherRoad, onLaneChangeNeighbour, roadPassesBelow, clearOfSunkenCrossings, joiningSpansAlong };
}

/**
 * Whether a road goes on where its points end, at share `t` of its last span: on another road that passes there, or on
 * the next piece of itself, since the map cuts roads into pieces. Lines, parapets and walls of the others then run on,
 * while a road that really ends takes up some room round its end.
 */
function leadsOn(span: RoadSpan, t: 0 | 1, near: readonly RoadSpan[]): boolean {
  const [x, z] = t === 0 ? span.a : span.b;
  const y = heightAt(span, t);
  for (const other of near) {
    if (other.road === span.road) continue;
    const place = nearestOnSegment(other.a, other.b, x, z);
    if (!isWithin(other, place, x, z, SAME_PLACE_M - other.width / 2)) continue;
    if (Math.abs(heightAt(other, place) - y) >= SAME_LEVEL_M) continue;
    const endsHere = (place === 0 && endsAt(other.road, other.a)) || (place === 1 && endsAt(other.road, other.b));
    if (!endsHere) return true;
    const way = wayFrom(span, t);
    const otherWay = wayFrom(other, place);
    if (way[0] * otherWay[0] + way[1] * otherWay[1] < -STRAIGHT_ON) return true;
  }
  return false;
}

/** The direction that leads into a span from one of its ends. */
function wayFrom({ a, b }: RoadSpan, end: number): PlanPoint {
  const length = (distance(a, b) || 1) * (end === 0 ? 1 : -1);
  return [(b[0] - a[0]) / length, (b[1] - a[1]) / length];
}

function endsAt({ points }: RoadSegment, place: PlanPoint): boolean {
  const first = points[0];
  const last = points[points.length - 1];
  return (first[0] === place[0] && first[1] === place[1]) || (last[0] === place[0] && last[1] === place[1]);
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

function heightAt(span: RoadSpan, t: number): number {
  return span.ya + (span.yb - span.ya) * t;
}

/** `t` is the place on the span that is nearest to the point. */
function isWithin({ a, b, width }: RoadSpan, t: number, x: number, z: number, margin: number): boolean {
  const reach = width / 2 + margin;
  const dx = a[0] + (b[0] - a[0]) * t - x;
  const dz = a[1] + (b[1] - a[1]) * t - z;
  return dx * dx + dz * dz < reach * reach;
}

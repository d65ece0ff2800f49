import { MathUtils } from 'three';
import { distance, lerpPlanPoint, midpoint, offsetPolyline, type PlanPoint, type Polyline } from '../../../core/plan';
import type { FlatStrips, StripSides } from './flat-strips';
import type { RoadGrid } from './grid';
import type { RoadCourse } from './lines';
import type { Interval } from './underpasses';

const EDGE_LINE = { width: 0.12, fromEdge: 0.35, above: 0.095, longestPiece: 2, longestUncut: 12 };
const DASH = { width: 0.13, above: 0.1, length: 4, every: 12 };
const MIN_DASH_M = 0.01;
const SIDES = [-1, 1] as const;

/** White lines along both edges, but not across the mouths of other roads. */
export function paintEdgeLines({ road, elevations, line }: RoadCourse, grid: RoadGrid, paint: FlatStrips): void {
  if (road.service === 'parking_aisle') return;
  for (const side of SIDES) {
    const edge = line(side / 2, -side * EDGE_LINE.fromEdge);
    const sides = paintedSides(line, side / 2, -side * EDGE_LINE.fromEdge, EDGE_LINE.width);
    for (let i = 1; i < edge.length; i++) {
      const [a, b] = [edge[i - 1], edge[i]];
      const [ya, yb] = [elevations[i - 1], elevations[i]];
      const isFree = (t: number) =>
        !grid.coveredByOtherRoad(road, ...lerpPlanPoint(a, b, t), MathUtils.lerp(ya, yb, t));
      for (const [from, to] of freeEdge(distance(a, b), isFree)) {
        paint.add(sides, i, from, to, ya + EDGE_LINE.above, yb + EDGE_LINE.above);
      }
    }
  }
}

const WHOLE: readonly Interval[] = [[0, 1]];

function freeEdge(length: number, isFree: (share: number) => boolean): readonly Interval[] {
  // three looks are enough for a short piece; a whole junction fits between them on a long one
  if (length <= EDGE_LINE.longestUncut && isFree(0.1) && isFree(0.5) && isFree(0.9)) return WHOLE;
  return freeStretches(Math.max(1, Math.ceil(length / EDGE_LINE.longestPiece)), isFree);
}

/** Equal pieces of a line whose middles are free; neighbours come as one stretch. */
export function freeStretches(pieces: number, isFree: (share: number) => boolean): Interval[] {
  const stretches: Interval[] = [];
  let start = -1;
  for (let k = 0; k <= pieces; k++) {
    const free = k < pieces && isFree((k + 0.5) / pieces);
    if (free && start < 0) start = k;
    if (free || start < 0) continue;
    stretches.push([start / pieces, k / pieces]);
    start = -1;
  }
  return stretches;
}

/** Dashes between the lanes. Where lanes merge, the map says itself where they run. */
export function paintLaneDividers(
  { road, elevations, distances, line }: RoadCourse,
  grid: RoadGrid,
  paint: FlatStrips,
) {
  const merging = (road.laneMerge as { dividers?: Polyline[] } | undefined)?.dividers;
  if (merging) {
    for (const divider of merging) paintDashedLine(divider, paint);
    return;
  }
  const lanes = road.lanes ?? 1;
  if (road.service === 'parking_aisle') return;
  for (let lane = 1; lane < lanes; lane++) {
    const sides = paintedSides(line, lane / lanes - 0.5, 0, DASH.width);
    paintDashes(sides, distances, elevations, paint, (x, z, y) => !grid.coveredByOtherRoad(road, x, z, y));
  }
}

/** A dashed edge where traffic may change to the road beside this one. */
export function paintLaneChanges(course: RoadCourse, grid: RoadGrid, paint: FlatStrips): void {
  const { road, points, elevations, distances, line } = course;
  if (!road.laneChangeNeighbors?.length) return;
  for (const side of SIDES) {
    const sides = paintedSides(line, side / 2, 0, DASH.width);
    paintDashes(sides, distances, elevations, paint, (x, z, y, i) => {
      const length = distances[i] - distances[i - 1];
      const way: PlanPoint = [(points[i][0] - points[i - 1][0]) / length, (points[i][1] - points[i - 1][1]) / length];
      return grid.onLaneChangeNeighbour(road, x, z, y, way);
    });
  }
}

function paintedSides(line: RoadCourse['line'], share: number, metres: number, width: number): StripSides {
  return { left: line(share, metres + width / 2), right: line(share, metres - width / 2) };
}

/** The pattern runs on across the bends; `distances` are measured along the road, not along the line. */
function paintDashes(
  sides: StripSides,
  distances: readonly number[],
  elevations: readonly number[],
  paint: FlatStrips,
  isWanted: (x: number, z: number, y: number, i: number) => boolean,
): void {
  const { left, right } = sides;
  for (let i = 1; i < left.length; i++) {
    const [ya, yb] = [elevations[i - 1], elevations[i]];
    for (const [from, to] of dashesBetween(distances[i - 1], distances[i])) {
      const t = (from + to) / 2;
      const middle = midpoint(lerpPlanPoint(left[i - 1], left[i], t), lerpPlanPoint(right[i - 1], right[i], t));
      if (!isWanted(...middle, MathUtils.lerp(ya, yb, t), i)) continue;
      paint.add(sides, i, from, to, ya + DASH.above, yb + DASH.above);
    }
  }
}

function paintDashedLine(line: Polyline, paint: FlatStrips): void {
  const sides = { left: offsetPolyline(line, DASH.width / 2), right: offsetPolyline(line, -DASH.width / 2) };
  let run = 0;
  for (let i = 1; i < sides.left.length; i++) {
    const next = run + distance(line[i - 1], line[i]);
    for (const [from, to] of dashesBetween(run, next)) paint.add(sides, i, from, to, DASH.above, DASH.above);
    run = next;
  }
}

/** The dashes on a piece of road that runs from one distance to another, as shares of the piece. */
function dashesBetween(start: number, end: number): Interval[] {
  const dashes: Interval[] = [];
  for (let at = Math.floor(start / DASH.every) * DASH.every; at < end; at += DASH.every) {
    const [from, to] = [Math.max(at, start), Math.min(at + DASH.length, end)];
    if (to - from > MIN_DASH_M) dashes.push([(from - start) / (end - start), (to - start) / (end - start)]);
  }
  return dashes;
}

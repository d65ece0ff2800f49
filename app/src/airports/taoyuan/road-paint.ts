import type { Polyline } from '../../scene/blocks/surface-geometry';
import type { RoadGrid } from './road-grid';
import { between, pointBetween, type RoadCourse } from './road-lines';
import type { Interval } from './underpasses';

const EDGE_LINE = { width: 0.12, fromEdge: 0.35, above: 0.095, longestPiece: 2 };
const DASH = { width: 0.13, above: 0.1, length: 4, every: 12 };
const SHORTEST_DASH_M = 0.01;

/** A flat strip of paint between two points of a line: its ends as shares of the way from point i − 1 to point i. */
type PaintStrip = (line: Polyline, i: number, from: number, to: number, ya: number, yb: number, width: number) => void;
export type RoadPainter = { strip: PaintStrip };

/** White lines along both edges, but not across the mouths of other roads. */
export function paintEdgeLines({ road, elevations, line }: RoadCourse, grid: RoadGrid, { strip }: RoadPainter): void {
  if (road.service === 'parking_aisle') return;
  for (const side of [-1, 1]) {
    const edge = line(side / 2, -side * EDGE_LINE.fromEdge);
    for (let i = 1; i < edge.length; i++) {
      const [a, b] = [edge[i - 1], edge[i]];
      const [ya, yb] = [elevations[i - 1], elevations[i]];
      const isFree = (t: number) =>
        !grid.coveredByOtherRoad(road, between(a[0], b[0], t), between(a[1], b[1], t), between(ya, yb, t));
      const paint = (from: number, to: number) =>
        strip(edge, i, from, to, ya + EDGE_LINE.above, yb + EDGE_LINE.above, EDGE_LINE.width);
      if (isFree(0.1) && isFree(0.5) && isFree(0.9)) {
        paint(0, 1);
        continue;
      }
      const pieces = Math.max(1, Math.ceil(Math.hypot(b[0] - a[0], b[1] - a[1]) / EDGE_LINE.longestPiece));
      for (const [from, to] of freeStretches(pieces, isFree)) paint(from, to);
    }
  }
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
export function paintLaneDividers(course: RoadCourse, grid: RoadGrid, painter: RoadPainter): void {
  const { road, elevations, distances, line } = course;
  const dividers = mergeDividers(road.laneMerge);
  if (dividers) {
    for (const divider of dividers) paintDashedLine(divider, painter);
    return;
  }
  const lanes = road.lanes ?? 1;
  if (road.service === 'parking_aisle') return;
  for (let lane = 1; lane < lanes; lane++) {
    const divider = line(lane / lanes - 0.5);
    paintDashes(divider, distances, elevations, painter, (x, z, y) => !grid.coveredByOtherRoad(road, x, z, y));
  }
}

/** A dashed edge where traffic may change to the road beside this one. */
export function paintLaneChanges(
  { road, points, elevations, distances, line }: RoadCourse,
  grid: RoadGrid,
  painter: RoadPainter,
): void {
  if (!road.laneChangeNeighbors?.length) return;
  for (const side of [-0.5, 0.5]) {
    paintDashes(line(side), distances, elevations, painter, (x, z, y, i) => {
      const length = distances[i] - distances[i - 1];
      const [dx, dz] = [points[i][0] - points[i - 1][0], points[i][1] - points[i - 1][1]];
      return grid.onLaneChangeNeighbour(road, x, z, y, [dx / length, dz / length]);
    });
  }
}

/** The pattern runs on across the bends; `distances` are measured along the road, not along the line. */
function paintDashes(
  line: Polyline,
  distances: readonly number[],
  elevations: readonly number[],
  { strip }: RoadPainter,
  isWanted: (x: number, z: number, y: number, i: number) => boolean,
): void {
  for (let i = 1; i < line.length; i++) {
    const [a, b] = [line[i - 1], line[i]];
    const [ya, yb] = [elevations[i - 1], elevations[i]];
    for (const [from, to] of dashesBetween(distances[i - 1], distances[i])) {
      const middle = (from + to) / 2;
      const [x, z] = pointBetween(a, b, middle);
      if (!isWanted(x, z, between(ya, yb, middle), i)) continue;
      strip(line, i, from, to, ya + DASH.above, yb + DASH.above, DASH.width);
    }
  }
}

function paintDashedLine(line: Polyline, { strip }: RoadPainter): void {
  let run = 0;
  for (let i = 1; i < line.length; i++) {
    const next = run + Math.hypot(line[i][0] - line[i - 1][0], line[i][1] - line[i - 1][1]);
    for (const [from, to] of dashesBetween(run, next)) strip(line, i, from, to, DASH.above, DASH.above, DASH.width);
    run = next;
  }
}

/** The dashes on a piece of road that runs from one distance to another, as shares of the piece. */
export function dashesBetween(start: number, end: number): Interval[] {
  const dashes: Interval[] = [];
  for (let at = Math.floor(start / DASH.every) * DASH.every; at < end; at += DASH.every) {
    const [from, to] = [Math.max(at, start), Math.min(at + DASH.length, end)];
    if (to - from > SHORTEST_DASH_M) dashes.push([(from - start) / (end - start), (to - start) / (end - start)]);
  }
  return dashes;
}

function mergeDividers(laneMerge: unknown): Polyline[] | undefined {
  return (laneMerge as { dividers?: Polyline[] } | undefined)?.dividers;
}

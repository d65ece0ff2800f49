import { MathUtils } from 'three';
import { distance, lerpPlanPoint, midpoint, offsetPolyline, type PlanPoint, type Polyline } from '../../../core/plan';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { FlatStrips, StripSides } from './flat-strips';
import type { RoadGrid } from './grid';
import type { RoadGeometry } from './lines';
import type { Interval } from './underpasses';

const EDGE_LINE = { width: 0.12, fromEdge: 0.35, above: 0.095, maxPiece: 2, maxUncut: 12 };
const DASH = { width: 0.13, above: 0.1, length: 4, every: 12 };
const MIN_DASH_M = 0.01;

/** Paints white lines along both edges, with gaps where other roads join. */
export function paintEdgeLines(course: RoadGeometry, grid: RoadGrid, paint: FlatStrips): void {
  if (course.road.service === 'parking_aisle') return;
  for (const roadSide of BOTH_SIDES) paintEdgeLine(course, roadSide, grid, paint);
}

function paintEdgeLine(
  { road, elevations, offsetLine }: RoadGeometry,
  roadSide: -1 | 1,
  grid: RoadGrid,
  paint: FlatStrips,
): void {
  const fromEdge = -roadSide * EDGE_LINE.fromEdge;
  const middleOfLine = offsetLine(roadSide / 2, fromEdge);
  const lineEdges = computeLineEdges(offsetLine, roadSide / 2, fromEdge, EDGE_LINE.width);
  for (let i = 1; i < middleOfLine.length; i++) {
    const [start, end] = [middleOfLine[i - 1], middleOfLine[i]];
    const [startY, endY] = [elevations[i - 1], elevations[i]];
    const isFree = (share: number) =>
      !grid.coveredByOtherRoad(road, ...lerpPlanPoint(start, end, share), MathUtils.lerp(startY, endY, share));
    const lineHeights = { startY: startY + EDGE_LINE.above, endY: endY + EDGE_LINE.above };
    for (const [fromShare, toShare] of findFreeIntervals(distance(start, end), isFree)) {
      paint.addPiece(lineEdges, { segment: i, fromShare, toShare, ...lineHeights });
    }
  }
}

const WHOLE: readonly Interval[] = [[0, 1]];

function findFreeIntervals(length: number, isFree: (share: number) => boolean): readonly Interval[] {
  // three samples are enough for a short segment; on a long one, a whole junction could lie between them
  if (length <= EDGE_LINE.maxUncut && isFree(0.1) && isFree(0.5) && isFree(0.9)) return WHOLE;
  return joinFreePieces(Math.max(1, Math.ceil(length / EDGE_LINE.maxPiece)), isFree);
}

/** Divides a line into equal pieces and returns those whose middle is free. Adjacent pieces are joined. */
export function joinFreePieces(pieceCount: number, isFree: (share: number) => boolean): Interval[] {
  const intervals: Interval[] = [];
  let firstFreePiece: number | undefined;
  for (let piece = 0; piece <= pieceCount; piece++) {
    const isPieceFree = piece < pieceCount && isFree((piece + 0.5) / pieceCount);
    if (isPieceFree) {
      firstFreePiece ??= piece;
    } else if (firstFreePiece !== undefined) {
      intervals.push([firstFreePiece / pieceCount, piece / pieceCount]);
      firstFreePiece = undefined;
    }
  }
  return intervals;
}

/** Paints dashed lines between the lanes. Where lanes merge, the map data contains these lines. */
export function paintLaneDividers(
  { road, elevations, distances, offsetLine }: RoadGeometry,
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
    const lineEdges = computeLineEdges(offsetLine, lane / lanes - 0.5, 0, DASH.width);
    paintDashes(lineEdges, distances, elevations, paint, (x, z, y) => !grid.coveredByOtherRoad(road, x, z, y));
  }
}

/** Paints a dashed line along each edge where traffic may change to the adjacent road. */
export function paintLaneChangeLines(course: RoadGeometry, grid: RoadGrid, paint: FlatStrips): void {
  const { road, points, elevations, distances, offsetLine } = course;
  if (!road.laneChangeNeighbors?.length) return;
  for (const roadSide of BOTH_SIDES) {
    const lineEdges = computeLineEdges(offsetLine, roadSide / 2, 0, DASH.width);
    paintDashes(lineEdges, distances, elevations, paint, (x, z, y, i) => {
      const length = distances[i] - distances[i - 1];
      const direction: PlanPoint = [
        (points[i][0] - points[i - 1][0]) / length,
        (points[i][1] - points[i - 1][1]) / length,
      ];
      return grid.onLaneChangeNeighbour(road, x, z, y, direction);
    });
  }
}

function computeLineEdges(
  offsetLine: RoadGeometry['offsetLine'],
  widthShare: number,
  extraMetres: number,
  lineWidth: number,
): StripSides {
  return {
    right: offsetLine(widthShare, extraMetres + lineWidth / 2),
    left: offsetLine(widthShare, extraMetres - lineWidth / 2),
  };
}

/**
 * Paints dashes along a road. The pattern continues around bends, because `distances` are measured along the road's
 * centre line.
 */
function paintDashes(
  lineEdges: StripSides,
  distances: readonly number[],
  elevations: readonly number[],
  paint: FlatStrips,
  shouldPaint: (x: number, z: number, y: number, i: number) => boolean,
): void {
  const { left, right } = lineEdges;
  for (let i = 1; i < left.length; i++) {
    const [startY, endY] = [elevations[i - 1], elevations[i]];
    const dashHeights = { startY: startY + DASH.above, endY: endY + DASH.above };
    for (const [fromShare, toShare] of planDashes(distances[i - 1], distances[i])) {
      const share = (fromShare + toShare) / 2;
      const middle = midpoint(lerpPlanPoint(left[i - 1], left[i], share), lerpPlanPoint(right[i - 1], right[i], share));
      if (!shouldPaint(...middle, MathUtils.lerp(startY, endY, share), i)) continue;
      paint.addPiece(lineEdges, { segment: i, fromShare, toShare, ...dashHeights });
    }
  }
}

function paintDashedLine(line: Polyline, paint: FlatStrips): void {
  const sides = { right: offsetPolyline(line, DASH.width / 2), left: offsetPolyline(line, -DASH.width / 2) };
  let startM = 0;
  for (let i = 1; i < sides.left.length; i++) {
    const endM = startM + distance(line[i - 1], line[i]);
    for (const [fromShare, toShare] of planDashes(startM, endM))
      paint.addPiece(sides, { segment: i, fromShare, toShare, startY: DASH.above, endY: DASH.above });
    startM = endM;
  }
}

/** Returns the dashes between two distances along the road, as shares of that stretch. */
function planDashes(start: number, end: number): Interval[] {
  const dashes: Interval[] = [];
  for (let at = Math.floor(start / DASH.every) * DASH.every; at < end; at += DASH.every) {
    const [from, to] = [Math.max(at, start), Math.min(at + DASH.length, end)];
    if (to - from > MIN_DASH_M) dashes.push([(from - start) / (end - start), (to - start) / (end - start)]);
  }
  return dashes;
}

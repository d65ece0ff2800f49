/*
 * Turns road geometry into painted strips, which all go into one `FlatStrips` collector. Each kind
 * of line is handled in the same way: `computeLineEdges` gives its two sides, the segments are
 * divided into intervals, and the grid decides which of them are painted. Edge lines are cut into
 * pieces where another road covers them, while a dash along a road is painted whole or not at all.
 * Dividers from the map data skip the grid and lie at a fixed height. Intervals are shares of a
 * segment's length, from 0 to 1.
 */
import { MathUtils } from 'three';
import { distance, lerpPlanPoint, midpoint, offsetPolyline, type PlanPoint, type Polyline } from '../../../core/plan';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { FlatStrips, StripSides } from './flat-strips';
import type { RoadGrid } from './grid';
import type { RoadGeometry } from './lines';
import type { Interval } from './underpasses';

/**
 * `above` counts from the road's elevation and not from its drawn surface, which is raised as
 * well. It must exceed that rise, or the surface hides the paint.
 */
const EDGE_LINE = { width: 0.12, fromEdge: 0.35, above: 0.095, pieceLength: 2, maxLengthInOnePiece: 12 };
const DASH = { width: 0.13, above: 0.1, length: 4, every: 12 };
const MIN_DASH_M = 0.01;

/** Paints white lines along both edges, with gaps where other roads join. */
export function paintEdgeLines(geometry: RoadGeometry, grid: RoadGrid, paint: FlatStrips): void {
  if (geometry.road.service === 'parking_aisle') return;
  for (const roadSide of BOTH_SIDES) paintEdgeLine(geometry, roadSide, grid, paint);
}

function paintEdgeLine(
  { road, elevations, offsetLine }: RoadGeometry,
  roadSide: -1 | 1,
  grid: RoadGrid,
  paint: FlatStrips,
): void {
  // Points inwards on both sides. On a road 8 m wide, the right line runs at 4 − 0.35 = 3.65 m
  // from the middle and the left one at −3.65 m.
  const fromEdge = -roadSide * EDGE_LINE.fromEdge;
  const middleOfLine = offsetLine(roadSide / 2, fromEdge);
  // Computed once for the whole line, because `addPiece` shares corners between segments only if
  // it gets the same `sides` object again.
  const lineEdges = computeLineEdges(offsetLine, roadSide / 2, fromEdge, EDGE_LINE.width);
  for (let i = 1; i < middleOfLine.length; i++) {
    const [start, end] = [middleOfLine[i - 1], middleOfLine[i]];
    const [startY, endY] = [elevations[i - 1], elevations[i]];
    // The grid compares heights of roads, so this is the road's own height, without the paint's
    // `above`.
    const isUncovered = (share: number) =>
      !grid.coveredByOtherRoad(road, ...lerpPlanPoint(start, end, share), MathUtils.lerp(startY, endY, share));
    const lineHeights = { segmentStartY: startY + EDGE_LINE.above, segmentEndY: endY + EDGE_LINE.above };
    for (const [fromShare, toShare] of findUncoveredIntervals(distance(start, end), isUncovered)) {
      paint.addPiece(lineEdges, { segment: i, fromShare, toShare, ...lineHeights });
    }
  }
}

const WHOLE_LENGTH: readonly Interval[] = [[0, 1]];

/** Returns the parts of a segment that no other road covers, as shares of its length. */
function findUncoveredIntervals(length: number, isUncovered: (share: number) => boolean): readonly Interval[] {
  // three samples are enough for a short segment; on a long one, a whole junction could lie between them
  const isShort = length <= EDGE_LINE.maxLengthInOnePiece;
  // On 12 m, the samples lie at 1.2, 6 and 10.8 m. If one of them is covered, the segment is
  // divided into pieces like a long one.
  if (isShort && [0.1, 0.5, 0.9].every(isUncovered)) return WHOLE_LENGTH;
  return joinFreePieces(Math.max(1, Math.ceil(length / EDGE_LINE.pieceLength)), isUncovered);
}

/** Divides a line into equal pieces and returns those whose middle is free. Adjacent pieces are joined. */
export function joinFreePieces(pieceCount: number, isFree: (share: number) => boolean): Interval[] {
  // With 5 pieces of which only the third is covered, the result is [0, 0.4] and [0.6, 1]. A free
  // line begins at exactly 0 and ends at exactly 1, which `addPiece` needs to join it to the next
  // segment.
  const intervals: Interval[] = [];
  let firstFreePiece: number | undefined;
  // Runs one step past the last piece, to close an interval that reaches the end of the line.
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
  const mappedDividers = (road.laneMerge as { dividers?: Polyline[] } | undefined)?.dividers;
  // Even an empty list replaces the computed dividers.
  if (mappedDividers) {
    for (const divider of mappedDividers) paintDashedLine(divider, paint);
    return;
  }
  const lanes = road.lanes ?? 1;
  if (road.service === 'parking_aisle') return;
  for (let lane = 1; lane < lanes; lane++) {
    // Shares count from the middle of the road. Three lanes give −1/6 and 1/6, which is 1.5 m to
    // either side on a road 9 m wide.
    const lineEdges = computeLineEdges(offsetLine, lane / lanes - 0.5, 0, DASH.width);
    paintDashes(lineEdges, distances, elevations, paint, (x, z, y) => !grid.coveredByOtherRoad(road, x, z, y));
  }
}

/** Paints a dashed line along each edge where traffic may change to the adjacent road. */
export function paintLaneChangeLines(geometry: RoadGeometry, grid: RoadGrid, paint: FlatStrips): void {
  const { road, points, elevations, distances, offsetLine } = geometry;
  if (!road.laneChangeNeighbors?.length) return;
  const hasAdjacentRoadAt = (x: number, z: number, y: number, segment: number) => {
    const [start, end] = [points[segment - 1], points[segment]];
    const length = distances[segment] - distances[segment - 1];
    // Must have length 1, because the grid compares its product with another road's segment to
    // that segment's length. `computeRoadGeometry` leaves out repeated points, which would make
    // the length 0.
    const direction: PlanPoint = [(end[0] - start[0]) / length, (end[1] - start[1]) / length];
    return grid.onLaneChangeNeighbour(road, x, z, y, direction);
  };
  for (const roadSide of BOTH_SIDES) {
    const lineEdges = computeLineEdges(offsetLine, roadSide / 2, 0, DASH.width);
    paintDashes(lineEdges, distances, elevations, paint, hasAdjacentRoadAt);
  }
}

function computeLineEdges(
  offsetLine: RoadGeometry['offsetLine'],
  roadWidthShare: number,
  metresFurtherRight: number,
  lineWidth: number,
): StripSides {
  return {
    right: offsetLine(roadWidthShare, metresFurtherRight + lineWidth / 2),
    left: offsetLine(roadWidthShare, metresFurtherRight - lineWidth / 2),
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
  shouldPaint: (x: number, z: number, y: number, segment: number) => boolean,
): void {
  const { left, right } = lineEdges;
  for (let i = 1; i < left.length; i++) {
    const [startY, endY] = [elevations[i - 1], elevations[i]];
    const dashHeights = { segmentStartY: startY + DASH.above, segmentEndY: endY + DASH.above };
    for (const [fromShare, toShare] of planDashShares(distances[i - 1], distances[i])) {
      const share = (fromShare + toShare) / 2;
      // The sample lies halfway between the two sides and halfway along the dash. If a bend
      // divides a dash, each part is tested on its own.
      const middle = midpoint(lerpPlanPoint(left[i - 1], left[i], share), lerpPlanPoint(right[i - 1], right[i], share));
      if (!shouldPaint(...middle, MathUtils.lerp(startY, endY, share), i)) continue;
      paint.addPiece(lineEdges, { segment: i, fromShare, toShare, ...dashHeights });
    }
  }
}

/**
 * The line has no heights of its own, so its dashes lie at `DASH.above` throughout. The pattern
 * starts with a dash at the line's first point.
 */
function paintDashedLine(line: Polyline, paint: FlatStrips): void {
  const sides = { right: offsetPolyline(line, DASH.width / 2), left: offsetPolyline(line, -DASH.width / 2) };
  let startM = 0;
  for (let i = 1; i < sides.left.length; i++) {
    const endM = startM + distance(line[i - 1], line[i]);
    for (const [fromShare, toShare] of planDashShares(startM, endM))
      paint.addPiece(sides, { segment: i, fromShare, toShare, segmentStartY: DASH.above, segmentEndY: DASH.above });
    startM = endM;
  }
}

/** Returns the dashes between two distances along the road, as shares of that stretch. */
function planDashShares(startM: number, endM: number): Interval[] {
  // From 50 to 75 m, the dashes start at 48, 60 and 72. Cut to the stretch, they are 50 to 52, 60
  // to 64 and 72 to 75, which gives the shares [0, 0.08], [0.4, 0.56] and [0.88, 1]. The next
  // stretch continues the last one from 75 to 76.
  const stretchM = endM - startM;
  const dashes: Interval[] = [];
  for (let dashM = Math.floor(startM / DASH.every) * DASH.every; dashM < endM; dashM += DASH.every) {
    const [fromM, toM] = [Math.max(dashM, startM), Math.min(dashM + DASH.length, endM)];
    // Also drops a dash that ends before the stretch begins, where the difference is negative. A
    // stretch without length gets no dashes, so there is no division by 0.
    if (toM - fromM > MIN_DASH_M) dashes.push([(fromM - startM) / stretchM, (toM - startM) / stretchM]);
  }
  return dashes;
}

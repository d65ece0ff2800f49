import type { BufferGeometry } from 'three';
import { distance, lerpPlanPoint, type PlanPoint, type Polyline, ribbonCorners } from '../../../core/plan';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { markBends } from '../../../scene/blocks/roads/courses';
import type { BasinHeight } from './basin-terrain';
import { ROAD_STEP_M } from './road-network';
import { SAME_POINT_M } from './round-corners';

/** A line divided into short segments, with the height of each point. */
export type DrapedLine = { points: Polyline; elevations: number[] };
export type DrapedRibbon = DrapedLine & { geometry: BufferGeometry };
/** Metres above the terrain: one number for the whole line, or one for each point. */
type Elevation = number | readonly number[];

const CLEARANCE_M = 0.06;
const ALWAYS_CHECKED_SHARES = [0.25, 0.5, 0.75];

/** Builds a strip that is level across and clears the terrain everywhere. */
export function drapeRibbonOnTerrain(
  points: Polyline,
  width: number,
  elevation: Elevation,
  height: BasinHeight,
): DrapedRibbon {
  const line = drapeLine(points, width, elevation, height);
  return { ...line, geometry: buildRibbonGeometry(line.points, width, line.elevations) };
}

/** Computes the centre line of a strip that is level across and clears the terrain everywhere. */
export function drapeLine(line: Polyline, width: number, elevation: Elevation, height: BasinHeight): DrapedLine {
  const { points, elevations: lifts } = divideIntoSteps(line, elevation);
  const corners = ribbonCorners(points, width, 0); // for each point: x, y and z of the right corner, then of the left
  const elevations = points.map(([x, z], i) => {
    const [right, left] = [i * 6, i * 6 + 3];
    const rightGround = height(corners[right], corners[right + 2]);
    const leftGround = height(corners[left], corners[left + 2]);
    return Math.max(rightGround, leftGround, height(x, z)) + lifts[i] + CLEARANCE_M;
  });
  for (let i = 0; i + 1 < points.length; i++) {
    let missingHeight = 0;
    for (const corner of [i * 6, i * 6 + 3]) {
      const nextCorner = corner + 6; // on the same side of the strip
      const [x, z] = [corners[corner], corners[corner + 2]];
      const [dx, dz] = [corners[nextCorner] - x, corners[nextCorner + 2] - z];
      for (const share of listSharesToCheck(x, z, dx, dz, height.grid)) {
        const ground = height(x + dx * share, z + dz * share);
        const minY = ground + lifts[i] + (lifts[i + 1] - lifts[i]) * share + CLEARANCE_M;
        const stripY = elevations[i] + (elevations[i + 1] - elevations[i]) * share;
        missingHeight = Math.max(missingHeight, minY - stripY);
      }
    }
    elevations[i] += missingHeight;
    elevations[i + 1] += missingHeight;
  }
  return { points, elevations };
}

/** Divides a line into pieces of at most `ROAD_STEP_M`, and interpolates the elevation between its points. */
function divideIntoSteps(line: Polyline, elevation: Elevation): DrapedLine {
  const elevationOf = (i: number) => (typeof elevation === 'number' ? elevation : elevation[i]);
  const points: PlanPoint[] = [];
  const elevations: number[] = [];
  for (let i = 1; i < line.length; i++) {
    const length = distance(line[i - 1], line[i]);
    if (length <= SAME_POINT_M) continue;
    const pieces = Math.ceil(length / ROAD_STEP_M - 1e-9);
    for (let piece = 0; piece < pieces; piece++) {
      points.push(piece === 0 ? line[i - 1] : lerpPlanPoint(line[i - 1], line[i], piece / pieces));
      elevations.push(elevationOf(i - 1) + ((elevationOf(i) - elevationOf(i - 1)) * piece) / pieces);
    }
  }
  points.push(line[line.length - 1]);
  elevations.push(elevationOf(line.length - 1));
  return { points, elevations };
}

/**
 * Returns where the height of an edge is compared with the terrain, as shares of the edge's length: three fixed ones,
 * and wherever the edge crosses a line or diagonal of the terrain's grid. The edge runs from (x, z) by (dx, dz).
 */
function listSharesToCheck(x: number, z: number, dx: number, dz: number, grid: BasinHeight['grid']): number[] {
  const shares = [...ALWAYS_CHECKED_SHARES];
  if (!grid) return shares;
  const [startColumn, columnChange] = [(x - grid.left) / grid.step, dx / grid.step];
  const [startRow, rowChange] = [(z - grid.top) / grid.step, dz / grid.step];
  const [startDiagonal, diagonalChange] = [startColumn + startRow, columnChange + rowChange];
  addGridCrossings(shares, startColumn, columnChange);
  addGridCrossings(shares, startRow, rowChange);
  addGridCrossings(shares, startDiagonal, diagonalChange);
  return shares;
}

/**
 * Adds the shares of an edge's length at which it crosses grid lines of one direction. The edge begins at `start` and
 * runs by `change`, both counted in cells of the grid.
 */
function addGridCrossings(shares: number[], start: number, change: number): void {
  const [min, max] = change < 0 ? [start + change, start] : [start, start + change];
  for (let gridLine = Math.floor(min) + 1; gridLine < max; gridLine++) shares.push((gridLine - start) / change);
}

/**
 * How far a line may move when points are removed from it, metres. `height` must be smaller than `CLEARANCE_M`, or the
 * line would sink into the ground.
 */
const MAX_DEVIATION_M = { plan: 0.12, height: 0.03 };

/** Removes points that make no visible difference: a straight street on level ground keeps only its ends. */
export function thinDrapedLine({ points, elevations }: DrapedLine, height: BasinHeight): DrapedLine {
  const isOnHill = ([x, z]: PlanPoint) => height(x, z) > 0;
  const isKept = new Uint8Array(points.length);
  let lastKept = points[0];
  for (const [i, point] of points.entries()) {
    const isEnd = i === 0 || i === points.length - 1;
    // On hills the segments stay short, because the ground beside the line has bumps that the line lacks.
    const isNeededOnHill = !isEnd && isOnHill(point) && distance(lastKept, points[i + 1]) > ROAD_STEP_M;
    if (isEnd || isNeededOnHill) {
      isKept[i] = 1;
      lastKept = point;
    }
  }
  markBends([points], elevations, isKept, MAX_DEVIATION_M);
  return { points: points.filter((_, i) => isKept[i]), elevations: elevations.filter((_, i) => isKept[i]) };
}

import type { BufferGeometry } from 'three';
import { distance, lerpPlanPoint, type PlanPoint, type Polyline, ribbonCorners } from '../../../core/plan';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { markBends } from '../../../scene/blocks/roads/courses';
import type { TerrainHeight } from './basin-terrain';
import { ROAD_STEP_M } from './road-network';
import { SAME_POINT_M } from './round-corners';

/** A line that follows the terrain. `elevations` has the height of each point in the scene. */
export type DrapedLine = { points: Polyline; elevations: number[] };
export type DrapedRibbon = DrapedLine & { geometry: BufferGeometry };
/** Metres above the terrain: one number for the whole line, or one for each point. */
type Lift = number | readonly number[];

const CLEARANCE_M = 0.06;
const ALWAYS_CHECKED_SHARES = [0.25, 0.5, 0.75];

/** Builds a strip that is level across and clears the terrain everywhere. */
export function drapeRibbonOnTerrain(
  points: Polyline,
  width: number,
  lift: Lift,
  heightAt: TerrainHeight,
): DrapedRibbon {
  const line = drapeLine(points, width, lift, heightAt);
  return { ...line, geometry: buildRibbonGeometry(line.points, width, line.elevations) };
}

/** Computes the centre line of a strip that is level across and clears the terrain everywhere. */
export function drapeLine(line: Polyline, width: number, lift: Lift, heightAt: TerrainHeight): DrapedLine {
  const { points, lifts } = divideIntoSteps(line, lift);
  const corners = ribbonCorners(points, width, 0); // for each point: x, y and z of the right corner, then of the left
  const elevations = points.map(([x, z], i) => {
    const [right, left] = [i * 6, i * 6 + 3];
    const rightGround = heightAt(corners[right], corners[right + 2]);
    const leftGround = heightAt(corners[left], corners[left + 2]);
    return Math.max(rightGround, leftGround, heightAt(x, z)) + lifts[i] + CLEARANCE_M;
  });
  for (let i = 0; i + 1 < points.length; i++) {
    let missingHeight = 0;
    for (const corner of [i * 6, i * 6 + 3]) {
      const nextCorner = corner + 6; // on the same side of the strip
      const [x, z] = [corners[corner], corners[corner + 2]];
      const [dx, dz] = [corners[nextCorner] - x, corners[nextCorner + 2] - z];
      const sharesToCheck = [...ALWAYS_CHECKED_SHARES, ...findGridCrossings(x, z, dx, dz, heightAt.grid)];
      for (const share of sharesToCheck) {
        const ground = heightAt(x + dx * share, z + dz * share);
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

/** Divides a line into pieces of at most `ROAD_STEP_M`, and interpolates the lift between its points. */
function divideIntoSteps(line: Polyline, lift: Lift): { points: Polyline; lifts: number[] } {
  const liftOf = (i: number) => (typeof lift === 'number' ? lift : lift[i]);
  const points: PlanPoint[] = [];
  const lifts: number[] = [];
  for (let i = 1; i < line.length; i++) {
    const length = distance(line[i - 1], line[i]);
    if (length <= SAME_POINT_M) continue;
    const pieces = Math.ceil(length / ROAD_STEP_M - 1e-9);
    for (let piece = 0; piece < pieces; piece++) {
      points.push(piece === 0 ? line[i - 1] : lerpPlanPoint(line[i - 1], line[i], piece / pieces));
      lifts.push(liftOf(i - 1) + ((liftOf(i) - liftOf(i - 1)) * piece) / pieces);
    }
  }
  points.push(line[line.length - 1]);
  lifts.push(liftOf(line.length - 1));
  return { points, lifts };
}

/**
 * Returns where an edge crosses the lines and diagonals of the terrain's grid, as shares of the edge's length. Between
 * them the terrain is flat. The edge runs from (x, z) to (x + dx, z + dz).
 */
function findGridCrossings(x: number, z: number, dx: number, dz: number, grid: TerrainHeight['grid']): number[] {
  const shares: number[] = [];
  if (!grid) return shares;
  const [startColumn, columnChange] = [(x - grid.left) / grid.step, dx / grid.step];
  const [startRow, rowChange] = [(z - grid.top) / grid.step, dz / grid.step];
  const [startDiagonal, diagonalChange] = [startColumn + startRow, columnChange + rowChange];
  addCrossings(shares, startColumn, columnChange);
  addCrossings(shares, startRow, rowChange);
  addCrossings(shares, startDiagonal, diagonalChange);
  return shares;
}

/**
 * Finds where an edge crosses the grid's columns, rows or diagonals, and appends each crossing to `shares`: 0 is the
 * start of the edge, 1 its end. `start` is the edge's start in a coordinate that grows by 1 from one of these lines to
 * the next, and `change` is how much the coordinate changes along the edge.
 */
function addCrossings(shares: number[], start: number, change: number): void {
  const [min, max] = change < 0 ? [start + change, start] : [start, start + change];
  for (let gridLine = Math.floor(min) + 1; gridLine < max; gridLine++) shares.push((gridLine - start) / change);
}

/**
 * How far a line may move when points are removed from it, metres. `height` must be smaller than `CLEARANCE_M`, or the
 * line would sink into the ground.
 */
const MAX_DEVIATION_M = { plan: 0.12, height: 0.03 };

/** Removes points that make no visible difference: a straight street on level ground keeps only its ends. */
export function removeNeedlessPoints({ points, elevations }: DrapedLine, heightAt: TerrainHeight): DrapedLine {
  const isOnHill = ([x, z]: PlanPoint) => heightAt(x, z) > 0;
  const isKept = new Uint8Array(points.length);
  let lastKept = points[0];
  for (const [i, point] of points.entries()) {
    const isEnd = i === 0 || i === points.length - 1;
    // On hills, straight stretches keep some points, too, because the ground beside the line may be bumpy.
    const isNeededOnHill = !isEnd && isOnHill(point) && distance(lastKept, points[i + 1]) > ROAD_STEP_M;
    if (isEnd || isNeededOnHill) {
      isKept[i] = 1;
      lastKept = point;
    }
  }
  markBends([points], elevations, isKept, MAX_DEVIATION_M);
  return { points: points.filter((_, i) => isKept[i]), elevations: elevations.filter((_, i) => isKept[i]) };
}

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
  const corners = ribbonCorners(points, width, 0); // x, y and z of the right corner, then of the left one
  const elevations = points.map(([x, z], i) => {
    const at = i * 6;
    const rightGround = height(corners[at], corners[at + 2]);
    const leftGround = height(corners[at + 3], corners[at + 5]);
    return Math.max(rightGround, leftGround, height(x, z)) + lifts[i] + CLEARANCE_M;
  });
  const checkedShares: number[] = [];
  for (let i = 0; i + 1 < points.length; i++) {
    let missingHeight = 0;
    for (const at of [i * 6, i * 6 + 3]) {
      const [x, z] = [corners[at], corners[at + 2]];
      const [dx, dz] = [corners[at + 6] - x, corners[at + 8] - z];
      collectTerrainCheckShares(checkedShares, x, z, dx, dz, height.grid);
      for (const share of checkedShares) {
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
 * Collects the positions along an edge (0 to 1) where its height is compared with the terrain: three fixed ones, and
 * wherever the edge crosses a line or diagonal of the terrain's grid.
 */
function collectTerrainCheckShares(
  shares: number[],
  x: number,
  z: number,
  dx: number,
  dz: number,
  grid: BasinHeight['grid'],
) {
  shares.length = 0;
  shares.push(...ALWAYS_CHECKED_SHARES);
  if (!grid) return;
  const [startColumn, columnChange] = [(x - grid.left) / grid.step, dx / grid.step];
  const [startRow, rowChange] = [(z - grid.top) / grid.step, dz / grid.step];
  const [startDiagonal, diagonalChange] = [startColumn + startRow, columnChange + rowChange];
  addGridCrossings(shares, startColumn, columnChange);
  addGridCrossings(shares, startRow, rowChange);
  addGridCrossings(shares, startDiagonal, diagonalChange);
}

/** Adds the shares at which a value passes a whole number while it changes evenly from `start` by `change`. */
function addGridCrossings(shares: number[], start: number, change: number): void {
  const [min, max] = change < 0 ? [start + change, start] : [start, start + change];
  for (let gridLine = Math.floor(min) + 1; gridLine < max; gridLine++) shares.push((gridLine - start) / change);
}

/**
 * Maximum deviation of the thinned line from the draped one, metres. The height may deviate by less than `CLEARANCE_M`,
 * so that the line stays above the ground.
 */
const MAX_DEVIATION_M = { plan: 0.12, height: 0.03 };

/** Removes points that make no visible difference: a straight street on level ground keeps only its ends. */
export function thinDrapedLine({ points, elevations }: DrapedLine, height: BasinHeight): DrapedLine {
  // On a slope the segments stay short, because the ground beside the line has bumps that the line lacks.
  let lastKept = points[0];
  const kept = Uint8Array.from(points, (point, i) => {
    const next = points[i + 1];
    const isKept = i === 0 || !next || (height(point[0], point[1]) > 0 && distance(lastKept, next) > ROAD_STEP_M);
    if (isKept) lastKept = point;
    return Number(isKept);
  });
  markBends([points], elevations, kept, MAX_DEVIATION_M);
  return { points: points.filter((_, i) => kept[i]), elevations: elevations.filter((_, i) => kept[i]) };
}

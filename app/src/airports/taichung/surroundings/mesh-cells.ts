import type { PlanBounds } from '../../../core/plan';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { ElevationGrid } from './data';

export type MeshCells = ReturnType<typeof createMeshCells<ElevationGrid>>;
type Lattice = Pick<ElevationGrid, 'columns' | 'rows' | 'step' | 'bounds'>;
/** The lines that divide a cell of the grid, and the heights where they cross, row by row. */
type DividedCell = { xs: number[]; zs: number[]; heights: number[] };

/**
 * Divides a grid into cells around a hole, which another mesh fills. Cells are cut along the hole's border. Those that
 * touch it are divided into `piecesAtHoleBorder` × `piecesAtHoleBorder` parts, so that both meshes have the same
 * corners there.
 */
export function createMeshCells<Grid extends Lattice>(
  grid: Grid,
  hole: PlanBounds,
  piecesAtHoleBorder: number,
  cornerHeight: GroundHeight,
) {
  const { columns, rows, step, bounds } = grid;
  const [holeX, holeZ] = [hole.slice(0, 2), hole.slice(2)];
  const cellCache = new Array<DividedCell | undefined>(columns * rows);

  // A cell reaches from `cellStart` to `cellStart + step` along an axis.
  const cellContainsBorder = (cellStart: number, borders: number[]) =>
    borders.some((border) => border >= cellStart && border <= cellStart + step);
  const cellReachesHole = (cellStart: number, [holeStart, holeEnd]: number[]) =>
    cellStart <= holeEnd && cellStart + step >= holeStart;
  /**
   * Returns the positions that divide a cell, sorted: the ends of `pieces` equal pieces, and all borders in the cell.
   */
  function listCutPositions(cellStart: number, pieces: number, borders: number[]): number[] {
    const positions = borders.filter((border) => border > cellStart && border < cellStart + step);
    for (let k = 0; k <= pieces; k++) positions.push(cellStart + (step * k) / pieces);
    const hasOnlyEnds = positions.length === 2; // most cells are uncut, and their two ends are already sorted
    return hasOnlyEnds ? positions : [...new Set(positions)].sort((a, b) => a - b);
  }

  function divideCell(column: number, row: number): DividedCell {
    const [cellX, cellZ] = [bounds[0] + column * step, bounds[2] + row * step];
    const touchesHoleBorder =
      (cellContainsBorder(cellX, holeX) && cellReachesHole(cellZ, holeZ)) ||
      (cellContainsBorder(cellZ, holeZ) && cellReachesHole(cellX, holeX));
    const pieces = touchesHoleBorder ? piecesAtHoleBorder : 1;
    const [xs, zs] = [listCutPositions(cellX, pieces, holeX), listCutPositions(cellZ, pieces, holeZ)];
    const heights: number[] = [];
    for (const z of zs) for (const x of xs) heights.push(cornerHeight(x, z));
    return { xs, zs, heights };
  }
  const cellAt = (column: number, row: number) => (cellCache[row * columns + column] ??= divideCell(column, row));

  /**
   * Returns the height at a point within the grid's bounds. Allocates nothing, because it is called for every corner of
   * everything that lies on the ground.
   */
  function height(x: number, z: number): number {
    const column = Math.min(columns - 2, Math.floor((x - bounds[0]) / step));
    const { xs, zs, heights } = cellAt(column, Math.min(rows - 2, Math.floor((z - bounds[2]) / step)));
    const i = findIntervalIndex(xs, x);
    const j = findIntervalIndex(zs, z);
    const shareX = (x - xs[i]) / (xs[i + 1] - xs[i]);
    const shareZ = (z - zs[j]) / (zs[j + 1] - zs[j]);
    return interpolateOnTriangles(heights, j * xs.length + i, xs.length, shareX, shareZ);
  }

  /** Returns the parts of one row of the grid that lie outside the hole. */
  function listPiecesOutsideHole(row: number): PlanBounds[] {
    const pieces: PlanBounds[] = [];
    const isBetween = (middle: number, [low, high]: number[]) => middle > low && middle < high;
    for (let column = 0; column < columns - 1; column++) {
      const { xs, zs } = cellAt(column, row);
      for (let i = 1; i < xs.length; i++) {
        for (let j = 1; j < zs.length; j++) {
          const isInHole = isBetween((xs[i - 1] + xs[i]) / 2, holeX) && isBetween((zs[j - 1] + zs[j]) / 2, holeZ);
          if (!isInHole) pieces.push([xs[i - 1], xs[i], zs[j - 1], zs[j]]);
        }
      }
    }
    return pieces;
  }

  return { grid, height, listPiecesOutsideHole };
}

/**
 * Returns the index of the interval between two sorted `positions` that contains `value`. Values outside all intervals
 * belong to the first or the last one.
 */
function findIntervalIndex(positions: readonly number[], value: number): number {
  let index = 0;
  while (index < positions.length - 2 && positions[index + 1] < value) index++;
  return index;
}

/**
 * Interpolates within the cell whose first corner is `values[cornerIndex]`. `shareX` and `shareZ` are the position in
 * the cell, from 0 to 1. The diagonal where `shareX + shareZ` is 1 divides the cell into two triangles.
 */
export function interpolateOnTriangles(
  values: ArrayLike<number>,
  cornerIndex: number,
  rowLength: number,
  shareX: number,
  shareZ: number,
): number {
  const valueAtNextX = values[cornerIndex + 1];
  const valueAtNextZ = values[cornerIndex + rowLength];
  if (shareX + shareZ <= 1) {
    return values[cornerIndex] * (1 - shareX - shareZ) + valueAtNextX * shareX + valueAtNextZ * shareZ;
  }
  const oppositeValue = values[cornerIndex + rowLength + 1];
  return valueAtNextX * (1 - shareZ) + valueAtNextZ * (1 - shareX) + oppositeValue * (shareX + shareZ - 1);
}

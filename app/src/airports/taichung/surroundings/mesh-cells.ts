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

  const touches = (from: number, borders: number[]) =>
    borders.some((border) => border >= from && border <= from + step);
  const overlaps = (from: number, [low, high]: number[]) => from <= high && from + step >= low;
  function dividingLines(from: number, pieces: number, borders: number[]): number[] {
    const lines = borders.filter((border) => border > from && border < from + step);
    for (let k = 0; k <= pieces; k++) lines.push(from + (step * k) / pieces);
    const isUncut = lines.length === 2; // as most cells are
    return isUncut ? lines : [...new Set(lines)].sort((a, b) => a - b);
  }

  function divideCell(column: number, row: number): DividedCell {
    const [cellX, cellZ] = [bounds[0] + column * step, bounds[2] + row * step];
    const touchesHoleBorder =
      (touches(cellX, holeX) && overlaps(cellZ, holeZ)) || (touches(cellZ, holeZ) && overlaps(cellX, holeX));
    const pieces = touchesHoleBorder ? piecesAtHoleBorder : 1;
    const [xs, zs] = [dividingLines(cellX, pieces, holeX), dividingLines(cellZ, pieces, holeZ)];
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
    const i = findSpan(xs, x);
    const j = findSpan(zs, z);
    const u = (x - xs[i]) / (xs[i + 1] - xs[i]);
    return interpolateOnTriangles(heights, j * xs.length + i, xs.length, u, (z - zs[j]) / (zs[j + 1] - zs[j]));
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

function findSpan(lines: readonly number[], value: number): number {
  let span = 0;
  while (span < lines.length - 2 && lines[span + 1] < value) span++;
  return span;
}

/**
 * Interpolates within the cell whose first corner is `values[first]`. The cell consists of two triangles, which meet on
 * the diagonal u + w = 1.
 */
export function interpolateOnTriangles(
  values: ArrayLike<number>,
  first: number,
  rowLength: number,
  u: number,
  w: number,
): number {
  const alongX = values[first + 1];
  const alongZ = values[first + rowLength];
  if (u + w <= 1) return values[first] * (1 - u - w) + alongX * u + alongZ * w;
  return alongX * (1 - w) + alongZ * (1 - u) + values[first + rowLength + 1] * (u + w - 1);
}

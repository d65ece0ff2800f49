import type { PlanBounds } from '../../../core/plan';
import type { PlanGrid } from './plan-map';

/** Measured heights at the points of a square grid, row by row from (minX, minZ). */
export type ElevationGrid = {
  /** [minX, maxX, minZ, maxZ] in scene metres. */
  bounds: PlanBounds;
  columns: number;
  rows: number;
  /** Metres between neighbouring points. */
  step: number;
  heights: readonly number[];
  /** Height of the airport above the datum of `heights`. */
  airport_elevation: number;
  source: string;
};

/**
 * Returns the height of a terrain mesh at a point, exactly on its triangles, so that objects stand on the ground as it
 * is drawn. Each cell of the mesh is split from (column + 1, row) to (column, row + 1). NaN outside of the grid.
 * Allocates nothing.
 */
export function heightOnTriangles(values: ArrayLike<number>, grid: PlanGrid, x: number, z: number): number {
  const { columns, rows, step } = grid;
  const gridX = (x - grid.left) / step;
  const gridZ = (z - grid.top) / step;
  if (!(gridX >= 0 && gridX <= columns - 1 && gridZ >= 0 && gridZ <= rows - 1)) return Number.NaN;
  const column = Math.min(columns - 2, Math.floor(gridX));
  const row = Math.min(rows - 2, Math.floor(gridZ));
  const shareX = gridX - column;
  const shareZ = gridZ - row;
  const corner = row * columns + column;
  const right = values[corner + 1];
  const below = values[corner + columns];
  const isInFirstTriangle = shareX + shareZ <= 1;
  return isInFirstTriangle
    ? values[corner] * (1 - shareX - shareZ) + right * shareX + below * shareZ
    : right * (1 - shareZ) + below * (1 - shareX) + values[corner + columns + 1] * (shareX + shareZ - 1);
}

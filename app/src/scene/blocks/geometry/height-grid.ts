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
  const u = (x - grid.left) / step;
  const v = (z - grid.top) / step;
  if (!(u >= 0 && u <= columns - 1 && v >= 0 && v <= rows - 1)) return Number.NaN;
  const column = Math.min(columns - 2, Math.floor(u));
  const row = Math.min(rows - 2, Math.floor(v));
  const fu = u - column;
  const fv = v - row;
  const at = row * columns + column;
  const right = values[at + 1];
  const below = values[at + columns];
  return fu + fv <= 1
    ? values[at] * (1 - fu - fv) + right * fu + below * fv
    : right * (1 - fv) + below * (1 - fu) + values[at + columns + 1] * (fu + fv - 1);
}

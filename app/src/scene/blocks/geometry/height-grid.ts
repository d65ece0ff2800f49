import type { PlanBounds } from '../../../core/plan';
import type { PlanGrid } from './plan-map';

/** Measured heights on a square grid, row by row from (minX, minZ). */
export type ElevationGrid = {
  /** [minX, maxX, minZ, maxZ] in scene metres. */
  bounds: PlanBounds;
  columns: number;
  rows: number;
  /** Metres between two samples. */
  step: number;
  heights: readonly number[];
  /** The height of the airport's ground in the datum of the heights. */
  airport_elevation: number;
  source: string;
};

/**
 * The height of a terrain mesh whose cells are split from (column + 1, row) to (column, row + 1): what is seated with
 * it lies on the drawn triangles. NaN outside the grid. Allocates nothing.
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

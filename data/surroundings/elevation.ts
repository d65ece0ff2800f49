import type { PlanBounds, PlanPoint } from '../../app/src/core/plan';

/** Heights in metres at the nodes of a grid, row by row. Columns run along x from minX, rows along z from minZ. */
export type ElevationGrid = {
  bounds: PlanBounds;
  columns: number;
  rows: number;
  step: number;
  heights: number[];
  airport_elevation: number;
  source: string;
};

export function sampleGrid(
  bounds: PlanBounds,
  step: number,
  heightAt: (point: PlanPoint) => number,
  description: { airport_elevation: number; source: string },
): ElevationGrid {
  const [minX, maxX, minZ, maxZ] = bounds;
  const columns = Math.round((maxX - minX) / step) + 1;
  const rows = Math.round((maxZ - minZ) / step) + 1;
  const heights: number[] = [];
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      heights.push(Math.round(heightAt([minX + column * step, minZ + row * step]) * 10) / 10);
    }
  }
  return { bounds, columns, rows, step, heights, ...description };
}

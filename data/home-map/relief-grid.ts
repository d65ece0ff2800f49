import { smoothstep } from '../../app/src/core/plan';
import { readHeightGrid } from '../lib/terrain';
import type { GeoArea } from './map-frame';

/** Heights on a grid of longitude and latitude, in metres above sea level. The sea floor is negative. */
export type ReliefGrid = {
  rows: number;
  columns: number;
  west: number;
  east: number;
  south: number;
  north: number;
  cell: number;
  heights: Int16Array;
};

export function readReliefGrid(): ReliefGrid {
  const { rows, columns, west, north, cellDeg: cell, cells: heights } = readHeightGrid('sea-floor-450m');
  return { rows, columns, west, east: west + columns * cell, north, south: north - rows * cell, cell, heights };
}

/**
 * Returns how much the grid's values count at a position: 1 inside the grid, and decreasing smoothly to 0 towards its
 * border. Otherwise the border would be visible on the map.
 */
export function gridWeight(grid: ReliefGrid, longitude: number, latitude: number, marginDeg = 0.45): number {
  const distanceToBorderDeg = Math.min(
    longitude - grid.west,
    grid.east - longitude,
    latitude - grid.south,
    grid.north - latitude,
  );
  return smoothstep(0, marginDeg, distanceToBorderDeg);
}

/**
 * Returns the brightness of each cell in light from the north-west. Flat ground has 1. `exaggeration` multiplies the
 * heights, because the relief would be invisible at this scale.
 */
export function shadeRelief(grid: ReliefGrid, exaggeration: number): Float32Array {
  const { rows, columns, heights, cell } = grid;
  const brightnesses = new Float32Array(rows * columns);
  const cellHeightM = cell * 111_320;
  const light = { x: -0.5, y: 0.5, up: Math.SQRT1_2 }; // x points east, y north; 45° above the horizon
  for (let row = 0; row < rows; row++) {
    const cellWidthM = cellHeightM * Math.cos(((grid.north - row * cell) * Math.PI) / 180);
    const above = Math.max(row - 1, 0) * columns;
    const below = Math.min(row + 1, rows - 1) * columns;
    for (let column = 0; column < columns; column++) {
      const left = Math.max(column - 1, 0);
      const right = Math.min(column + 1, columns - 1);
      const slopeX =
        ((heights[row * columns + right] - heights[row * columns + left]) / (2 * cellWidthM)) * exaggeration;
      const slopeY = ((heights[above + column] - heights[below + column]) / (2 * cellHeightM)) * exaggeration;
      const brightness = (light.up - slopeX * light.x - slopeY * light.y) / Math.hypot(1, slopeX, slopeY);
      brightnesses[row * columns + column] = Math.max(brightness, 0) / light.up;
    }
  }
  return brightnesses;
}

/** Returns the mean value of the cells in an area, such as that of a pixel. Single cells would give a noisy image. */
export function meanOverArea(
  grid: ReliefGrid,
  values: ArrayLike<number>,
  { west, east, south, north }: GeoArea,
): number {
  const firstColumn = clampIndex(Math.floor((west - grid.west) / grid.cell), grid.columns);
  const lastColumn = clampIndex(Math.ceil((east - grid.west) / grid.cell) - 1, grid.columns);
  const firstRow = clampIndex(Math.floor((grid.north - north) / grid.cell), grid.rows);
  const lastRow = clampIndex(Math.ceil((grid.north - south) / grid.cell) - 1, grid.rows);
  let sum = 0;
  let count = 0;
  for (let row = firstRow; row <= lastRow; row++) {
    for (let column = firstColumn; column <= lastColumn; column++, count++) sum += values[row * grid.columns + column];
  }
  return count ? sum / count : 0;
}

function clampIndex(index: number, count: number): number {
  return Math.min(Math.max(index, 0), count - 1);
}

import { DataTexture, LinearFilter, LinearMipmapLinearFilter, RedFormat, RGBAFormat } from 'three';
import type { PlanBounds, PolygonSet, Polyline } from '../../../core/plan';

import type { SlicedBuild } from './sliced-build';

/** A grid of square cells over the ground, whose points are stored row by row from (left, top). */
export type PlanGrid = { left: number; top: number; step: number; columns: number; rows: number };

export function createPlanGrid([minX, maxX, minZ, maxZ]: PlanBounds, step: number): PlanGrid {
  const countPoints = (from: number, to: number) => Math.max(2, Math.ceil((to - from) / step) + 1);
  return { left: minX, top: minZ, step, columns: countPoints(minX, maxX), rows: countPoints(minZ, maxZ) };
}

/**
 * Sets the grid points inside the polygons to 1, by the same rule as `pointInPolygon`. Works row by row: coastlines
 * have thousands of corners, and testing each point against all of them would block the main thread.
 */
export function markInsidePolygons(marks: Uint8Array | Float32Array, grid: PlanGrid, polygons: PolygonSet): void {
  const { left, top: firstZ, step, columns, rows } = grid;
  const inside = new Uint8Array(columns);
  const crossings: number[] = [];
  // The polygon covers the current row from column `coveredStart` up to, but not including, `coveredEnd`.
  let coveredStart = 0;
  let coveredEnd = 0;
  for (const [outline, ...holes] of polygons) {
    if (!outline) continue;
    let top = Infinity;
    let bottom = -Infinity;
    for (const [, z] of outline) {
      top = Math.min(top, z);
      bottom = Math.max(bottom, z);
    }
    const lastRow = Math.min(rows - 1, Math.floor((bottom - firstZ) / step));
    for (let row = Math.max(0, Math.ceil((top - firstZ) / step)); row <= lastRow; row++) {
      coveredStart = columns;
      coveredEnd = 0;
      fillRow(outline, row, 1);
      for (const hole of holes) fillRow(hole, row, 0);
      for (let column = coveredStart; column < coveredEnd; column++) {
        if (inside[column]) marks[row * columns + column] = 1;
      }
      inside.fill(0, coveredStart, Math.max(coveredStart, coveredEnd));
    }
  }

  function fillRow(ring: Polyline, row: number, mark: 0 | 1): void {
    const z = firstZ + row * step;
    crossings.length = 0;
    let previous = ring[ring.length - 1];
    for (let i = 0; i < ring.length; i++) {
      const point = ring[i];
      const pointZ = point[1]; // not destructured, because that would take longer than all the rest
      const previousZ = previous[1];
      const crossesRow = pointZ > z !== previousZ > z;
      if (crossesRow) {
        crossings.push(((previous[0] - point[0]) * (z - pointZ)) / (previousZ - pointZ) + point[0]);
      }
      previous = point;
    }
    crossings.sort((a, b) => a - b);
    for (let pair = 0; pair + 1 < crossings.length; pair += 2) {
      const start = Math.max(0, Math.ceil((crossings[pair]! - left) / step));
      const end = Math.min(columns, Math.ceil((crossings[pair + 1]! - left) / step));
      if (start >= end) continue;
      inside.fill(mark, start, end);
      coveredStart = Math.min(coveredStart, start);
      coveredEnd = Math.max(coveredEnd, end);
    }
  }
}

/** Adds `amount` to the four grid points around a position. The nearer ones get more. */
export function spreadOverGridPoints(values: Float32Array, grid: PlanGrid, x: number, z: number, amount: number): void {
  const gridX = (x - grid.left) / grid.step;
  const gridZ = (z - grid.top) / grid.step;
  const column = Math.floor(gridX);
  const row = Math.floor(gridZ);
  if (column < 0 || row < 0 || column > grid.columns - 2 || row > grid.rows - 2) return;
  const corner = row * grid.columns + column;
  const shareX = gridX - column;
  const shareZ = gridZ - row;
  values[corner]! += amount * (1 - shareX) * (1 - shareZ);
  values[corner + 1]! += amount * shareX * (1 - shareZ);
  values[corner + grid.columns]! += amount * (1 - shareX) * shareZ;
  values[corner + grid.columns + 1]! += amount * shareX * shareZ;
}

/** Blurs the values, similar to a Gaussian blur. */
export function* blurInSlices(
  values: Float32Array,
  { columns, rows, step }: PlanGrid,
  reachM: number,
): SlicedBuild<void> {
  const radius = Math.max(1, Math.round(reachM / step / 2));
  const area = findAffectedArea(values, columns, rows, 2 * radius);
  if (!area) return;
  const source = new Float32Array(values.length);
  const [areaStart, areaEnd] = [area.top * columns, (area.bottom + 1) * columns];
  for (const blur of [blurRows, blurColumns, blurRows, blurColumns]) {
    yield;
    source.set(values.subarray(areaStart, areaEnd), areaStart);
    blur(source, values, columns, area, radius);
  }
}

/** Rows and columns, both ends included. */
type GridArea = { left: number; right: number; top: number; bottom: number };

/** Returns the part of the grid that the blur can change, which is often small. Undefined if all values are 0. */
function findAffectedArea(values: Float32Array, columns: number, rows: number, reach: number): GridArea | undefined {
  const area: GridArea = { left: columns, right: -1, top: rows, bottom: -1 };
  for (let row = 0, at = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++, at++) {
      if (values[at] === 0) continue;
      if (column < area.left) area.left = column;
      if (column > area.right) area.right = column;
      if (row < area.top) area.top = row;
      area.bottom = row;
    }
  }
  if (area.right < 0) return undefined;
  return {
    left: Math.max(0, area.left - reach),
    right: Math.min(columns - 1, area.right + reach),
    top: Math.max(0, area.top - reach),
    bottom: Math.min(rows - 1, area.bottom + reach),
  };
}

/**
 * Replaces each value with the mean of the values up to `radius` to its left and right. Values outside of the area
 * count as equal to the nearest one at its edge.
 */
function blurRows(
  source: Float32Array,
  target: Float32Array,
  columns: number,
  { left, right, top, bottom }: GridArea,
  radius: number,
): void {
  const meanFactor = 1 / (2 * radius + 1);
  for (let row = top; row <= bottom; row++) {
    const first = row * columns + left;
    const last = row * columns + right;
    let sum = source[first]! * radius;
    for (let i = 0; i <= radius; i++) sum += source[Math.min(first + i, last)]!;
    for (let at = first; at <= last; at++) {
      target[at] = sum * meanFactor;
      sum += source[Math.min(at + radius + 1, last)]! - source[Math.max(at - radius, first)]!;
    }
  }
}

/**
 * Blurs along the columns, but processes the grid row by row. Going down one column after the other would miss the
 * processor's cache at each step.
 */
function blurColumns(
  source: Float32Array,
  target: Float32Array,
  columns: number,
  { left, right, top, bottom }: GridArea,
  radius: number,
): void {
  const meanFactor = 1 / (2 * radius + 1);
  const columnSums = new Float64Array(columns);
  const addRow = (row: number, weight: number) => {
    const rowStart = Math.min(Math.max(row, top), bottom) * columns;
    for (let column = left; column <= right; column++) columnSums[column]! += weight * source[rowStart + column]!;
  };
  addRow(top, radius);
  for (let row = top; row <= top + radius; row++) addRow(row, 1);
  for (let row = top; row <= bottom; row++) {
    const rowStart = row * columns;
    for (let column = left; column <= right; column++) {
      target[rowStart + column] = columnSums[column]! * meanFactor;
    }
    addRow(row + radius + 1, 1);
    addRow(row - radius, -1);
  }
}

/** Creates a texture from one or four layers of values from 0 to 1, one for each channel. */
export function createPlanTexture({ columns, rows }: PlanGrid, layers: readonly Float32Array[]): DataTexture {
  const channels = layers.length;
  const pixels = new Uint8Array(columns * rows * channels);
  layers.forEach((values, channel) => {
    for (let i = 0; i < values.length; i++) pixels[i * channels + channel] = 255 * Math.min(1, values[i]!) + 0.5; // rounds
  });
  const texture = new DataTexture(pixels, columns, rows, channels === 1 ? RedFormat : RGBAFormat);
  texture.unpackAlignment = 1;
  texture.magFilter = LinearFilter;
  texture.minFilter = LinearMipmapLinearFilter;
  texture.generateMipmaps = true;
  texture.needsUpdate = true;
  return texture;
}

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
  let from = 0; // the current row is covered from column `from` up to, but not including, `to`
  let to = 0;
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
      from = columns;
      to = 0;
      fillRow(outline, row, 1);
      for (const hole of holes) fillRow(hole, row, 0);
      for (let column = from; column < to; column++) if (inside[column]) marks[row * columns + column] = 1;
      inside.fill(0, from, Math.max(from, to));
    }
  }

  function fillRow(ring: Polyline, row: number, mark: 0 | 1): void {
    const z = firstZ + row * step;
    crossings.length = 0;
    for (let i = 0, j = ring.length - 1; i < ring.length; j = i++) {
      const zi = ring[i][1]; // destructuring would take most of the time
      const zj = ring[j][1];
      if (zi > z !== zj > z) crossings.push(((ring[j][0] - ring[i][0]) * (z - zi)) / (zj - zi) + ring[i][0]);
    }
    crossings.sort((a, b) => a - b);
    for (let pair = 0; pair + 1 < crossings.length; pair += 2) {
      const first = Math.max(0, Math.ceil((crossings[pair]! - left) / step));
      const end = Math.min(columns, Math.ceil((crossings[pair + 1]! - left) / step));
      if (first >= end) continue;
      inside.fill(mark, first, end);
      from = Math.min(from, first);
      to = Math.max(to, end);
    }
  }
}

/** Adds `amount` at a position, distributed among the four grid points around it. */
export function addInterpolated(values: Float32Array, grid: PlanGrid, x: number, z: number, amount: number): void {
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
  const reach = Math.max(1, Math.round(reachM / step / 2));
  const area = findAffectedArea(values, columns, rows, 2 * reach);
  if (!area) return;
  const source = new Float32Array(values.length);
  const passes = [blurRows, blurColumns];
  for (const blur of [...passes, ...passes]) {
    yield;
    const [from, to] = [area.top * columns, (area.bottom + 1) * columns];
    source.set(values.subarray(from, to), from);
    blur(source, values, columns, area, reach);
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

function blurRows(
  from: Float32Array,
  into: Float32Array,
  columns: number,
  { left, right, top, bottom }: GridArea,
  reach: number,
): void {
  const sampleWeight = 1 / (2 * reach + 1);
  for (let row = top; row <= bottom; row++) {
    const first = row * columns + left;
    const last = row * columns + right;
    let sum = from[first]! * reach;
    for (let i = 0; i <= reach; i++) sum += from[Math.min(first + i, last)]!;
    for (let at = first; at <= last; at++) {
      into[at] = sum * sampleWeight;
      sum += from[Math.min(at + reach + 1, last)]! - from[Math.max(at - reach, first)]!;
    }
  }
}

/** Processes the grid row by row, too. Going down column by column would miss the processor's cache at each step. */
function blurColumns(
  from: Float32Array,
  into: Float32Array,
  columns: number,
  { left, right, top, bottom }: GridArea,
  reach: number,
): void {
  const sampleWeight = 1 / (2 * reach + 1);
  const sums = new Float64Array(columns);
  const addRow = (row: number, weight: number) => {
    const first = Math.min(Math.max(row, top), bottom) * columns;
    for (let column = left; column <= right; column++) sums[column]! += weight * from[first + column]!;
  };
  addRow(top, reach);
  for (let row = top; row <= top + reach; row++) addRow(row, 1);
  for (let row = top; row <= bottom; row++) {
    const first = row * columns;
    for (let column = left; column <= right; column++) into[first + column] = sums[column]! * sampleWeight;
    addRow(row + reach + 1, 1);
    addRow(row - reach, -1);
  }
}

/** Creates a texture from one or four layers of values from 0 to 1, one for each channel. */
export function createPlanTexture({ columns, rows }: PlanGrid, layers: readonly Float32Array[]): DataTexture {
  const channels = layers.length;
  const pixels = new Uint8Array(columns * rows * channels);
  layers.forEach((values, channel) => {
    for (let i = 0; i < values.length; i++) pixels[i * channels + channel] = 255 * Math.min(1, values[i]!) + 0.5;
  });
  const texture = new DataTexture(pixels, columns, rows, channels === 1 ? RedFormat : RGBAFormat);
  texture.unpackAlignment = 1;
  texture.magFilter = LinearFilter;
  texture.minFilter = LinearMipmapLinearFilter;
  texture.generateMipmaps = true;
  texture.needsUpdate = true;
  return texture;
}

/*
 * Turns a height function over a plan rectangle into a mesh that follows it, either as a bare grid
 * or as a sheet with hanging skirts. Both call the same function for their edges, so `height` must
 * return the same value for the same point, or the skirts come away from the grid.
 */
import { BufferAttribute, BufferGeometry, type Material } from 'three';
import type { MergedShapes, Point } from '../../../scene/blocks/geometry/merged-shapes';
import { computeSmoothNormals } from '../../../scene/blocks/geometry/surface-geometry';

/** A rectangle in the plan, metres, and the number of its segments along each axis. */
export type SheetPlan = { x0: number; x1: number; z0: number; z1: number; segmentsX: number; segmentsZ: number };
export type HeightFunction = (x: number, z: number) => number;

/** Builds a grid over the rectangle. `height` gives the height of its vertices. */
export function buildWarpedGrid(
  { x0, x1, z0, z1, segmentsX, segmentsZ }: SheetPlan,
  height: HeightFunction,
): BufferGeometry {
  // A row has one more vertex than segments: 8 segments need 9 columns.
  const columns = segmentsX + 1;
  const positions = new Float32Array(columns * (segmentsZ + 1) * 3);
  const uvs = new Float32Array(columns * (segmentsZ + 1) * 2);
  const index = new Uint32Array(segmentsX * segmentsZ * 6);
  let used = 0;
  for (let row = 0, corner = 0; row <= segmentsZ; row++) {
    const z = z0 + ((z1 - z0) * row) / segmentsZ;
    for (let column = 0; column < columns; column++, corner++) {
      const x = x0 + ((x1 - x0) * column) / segmentsX;
      positions[corner * 3] = x;
      positions[corner * 3 + 1] = height(x, z);
      positions[corner * 3 + 2] = z;
      uvs[corner * 2] = column / segmentsX;
      uvs[corner * 2 + 1] = 1 - row / segmentsZ;
      // The last row and column have vertices but start no cell.
      if (row === segmentsZ || column === segmentsX) continue;
      // Two triangles per cell, wound to face up when x1 > x0 and z1 > z0, which one-sided
      // materials depend on. With 9 columns, the first cell is 0, 9, 1 and 9, 10, 1.
      index[used] = corner;
      index[used + 1] = index[used + 3] = corner + columns;
      index[used + 2] = index[used + 5] = corner + 1;
      index[used + 4] = corner + columns + 1;
      used += 6;
    }
  }
  const grid = new BufferGeometry();
  grid.setAttribute('position', new BufferAttribute(positions, 3));
  grid.setAttribute('normal', new BufferAttribute(computeSmoothNormals(positions, index), 3));
  grid.setAttribute('uv', new BufferAttribute(uvs, 2));
  grid.setIndex(new BufferAttribute(index, 1));
  return grid;
}

/** Adds a grid like `buildWarpedGrid`, with skirts along its edges, so that it appears to have a thickness. */
export function addWarpedSheet(
  { add, quad }: MergedShapes,
  plan: SheetPlan,
  height: HeightFunction,
  material: Material,
  skirt: number,
): void {
  const { x0, x1, z0, z1, segmentsX } = plan;
  add(buildWarpedGrid(plan, height), material);
  const addSkirt = (ax: number, az: number, bx: number, bz: number) => {
    const [a, b]: Point[] = [
      [ax, height(ax, az), az],
      [bx, height(bx, bz), bz],
    ];
    quad([ax, a[1] - skirt, az], [bx, b[1] - skirt, bz], b, a, material);
  };
  const step = (x1 - x0) / segmentsX;
  for (let i = 0; i < segmentsX; i++) {
    const [from, to] = [x0 + i * step, x0 + (i + 1) * step];
    // The edges are walked in one direction round the rectangle, so this one runs forwards and the
    // one at z0 backwards. Otherwise some skirts would face inwards.
    addSkirt(from, z1, to, z1);
    addSkirt(to, z0, from, z0);
  }
  // A single quad per side, with a straight top between the corners, so it meets the grid where
  // the height runs straight along z.
  addSkirt(x1, z1, x1, z0);
  addSkirt(x0, z0, x0, z1);
}

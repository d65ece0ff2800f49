import { type BufferGeometry, type Material, PlaneGeometry } from 'three';
import type { MergedShapes, Point } from './merged-shapes';

/** A rectangle in the plan and how finely it is cut along each axis. Metres. */
export type SheetPlan = { x0: number; x1: number; z0: number; z1: number; segmentsX: number; segmentsZ: number };
export type HeightFunction = (x: number, z: number) => number;

/** A grid over the rectangle, its vertices raised to the height function. */
export function warpedGrid(
  { x0, x1, z0, z1, segmentsX, segmentsZ }: SheetPlan,
  height: HeightFunction,
): BufferGeometry {
  const grid = new PlaneGeometry(x1 - x0, z1 - z0, segmentsX, segmentsZ)
    .rotateX(-Math.PI / 2)
    .translate((x0 + x1) / 2, 0, (z0 + z1) / 2);
  const { position } = grid.attributes;
  for (let i = 0; i < position.count; i++) position.setY(i, height(position.getX(i), position.getZ(i)));
  grid.computeVertexNormals();
  return grid;
}

/** The grid with a thickness to look at: skirts hang from its edges. */
export function addWarpedSheet(
  { add, quad }: MergedShapes,
  plan: SheetPlan,
  height: HeightFunction,
  material: Material,
  skirt: number,
): void {
  const { x0, x1, z0, z1, segmentsX } = plan;
  add(warpedGrid(plan, height), material);
  const hang = (ax: number, az: number, bx: number, bz: number) => {
    const [a, b]: Point[] = [
      [ax, height(ax, az), az],
      [bx, height(bx, bz), bz],
    ];
    quad([ax, a[1] - skirt, az], [bx, b[1] - skirt, bz], b, a, material);
  };
  const step = (x1 - x0) / segmentsX;
  for (let i = 0; i < segmentsX; i++) {
    const [from, to] = [x0 + i * step, x0 + (i + 1) * step];
    hang(from, z1, to, z1);
    hang(to, z0, from, z0);
  }
  hang(x1, z1, x1, z0);
  hang(x0, z0, x0, z1);
}

import type { Polyline } from '../../core/plan';
/** One side of an outline, as a frame for what is fixed to its wall. */
export type WallEdge = {
  length: number;
  /** Turns a box's width along the edge. */
  yaw: number;
  normal: readonly [x: number, z: number];
  /** The place so many metres along the edge and out from it along the normal. */
  at(along: number, out: number): [x: number, z: number];
};

/** The normal of an edge (dx, dz) is (dz, −dx) times `side`: outward where the outline's area has that sign. */
export function wallEdges(outline: Polyline, side: 1 | -1 = 1): WallEdge[] {
  return outline.map(([x, z], index) => {
    const [endX, endZ] = outline[(index + 1) % outline.length];
    const length = Math.hypot(endX - x, endZ - z);
    const [ux, uz] = [(endX - x) / (length || 1), (endZ - z) / (length || 1)];
    return {
      length,
      yaw: -Math.atan2(uz, ux),
      normal: [uz * side, -ux * side],
      at: (along, out) => [x + ux * along + uz * side * out, z + uz * along - ux * side * out],
    };
  });
}

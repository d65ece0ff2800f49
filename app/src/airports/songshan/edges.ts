import { edgesOf, type PlanPoint, type Polyline, planLine } from '../../core/plan';

/** One side of an outline, as a frame for what is fixed to its wall. */
export type WallEdge = {
  length: number;
  /** Turns a box's width along the edge. */
  yaw: number;
  normal: readonly [x: number, z: number];
  /** The place so many metres along the edge and out from it along the normal. */
  at(along: number, out: number): PlanPoint;
};

/** The normal of an edge (dx, dz) is (dz, −dx) times `side`: outward where the outline's area has that sign. */
export function wallEdges(outline: Polyline, side: 1 | -1 = 1): WallEdge[] {
  return edgesOf(outline).map(([from, to]) => {
    const { length, yaw, ux, uz, toWorld } = planLine(from, to);
    return { length, yaw, normal: [uz * side, -ux * side], at: (along, out) => toWorld(along, -side * out) };
  });
}

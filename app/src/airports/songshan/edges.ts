import { edgesOf, type PlanPoint, type Polyline, planLine } from '../../core/plan';

/** One side of an outline. Parts of its wall are placed relative to it. */
export type WallEdge = {
  length: number;
  /** Rotation of a box whose width lies along the edge. */
  yaw: number;
  normal: readonly [x: number, z: number];
  /** Returns the point `along` metres along the edge and `out` metres away from it along the normal. */
  at(along: number, out: number): PlanPoint;
};

/** Returns the sides of an outline, with normals that point outward. */
export function wallEdges(outline: Polyline, hasNegativeArea = false): WallEdge[] {
  const outwardSign = hasNegativeArea ? -1 : 1;
  return edgesOf(outline).map(([from, to]) => {
    const { length, yaw, ux, uz, toWorld } = planLine(from, to);
    return {
      length,
      yaw,
      normal: [uz * outwardSign, -ux * outwardSign],
      at: (along, outward) => toWorld(along, -outwardSign * outward),
    };
  });
}

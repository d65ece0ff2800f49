import type { Material } from 'three';
import {
  distance,
  edgesOf,
  offsetPolyline,
  type PlanLine,
  type PlanPoint,
  type Polyline,
  planLine,
  signedArea,
} from '../../../core/plan';
import type { MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';

const SAME_POINT_M = 0.001;

/** An edge of an outline. A box that is turned by `yaw` lies along the edge. */
export type OutlineEdge = PlanLine & { from: PlanPoint; to: PlanPoint };

/** Returns the edges of a closed outline, the closing one last. */
export const outlineEdges = (outline: Polyline): OutlineEdge[] =>
  edgesOf(outline).map(([from, to]) => ({ from, to, ...planLine(from, to) }));

/** Returns an outline whose sides are moved inward by a distance. */
export function insetOutline(outline: Polyline, metres: number): PlanPoint[] {
  const corners = outline.filter((corner, i) => distance(corner, outline.at(i - 1)!) > SAME_POINT_M);
  const wrappedCorners = [corners[corners.length - 1], ...corners, corners[0]];
  return offsetPolyline(wrappedCorners, signedArea(outline) > 0 ? metres : -metres).slice(1, -1);
}

/**
 * Returns a function that adds walls above the edges of an outline. They face outward, whichever way the outline runs.
 */
export function createWallBuilder(shapes: MergedShapes, outline: Polyline) {
  const mustSwapEnds = signedArea(outline) > 0;
  return (a: PlanPoint, b: PlanPoint, foot: number, top: number, material: Material): void => {
    if (top <= foot) return;
    const [from, to] = mustSwapEnds ? [b, a] : [a, b];
    shapes.quad([from[0], foot, from[1]], [to[0], foot, to[1]], [to[0], top, to[1]], [from[0], top, from[1]], material);
  };
}

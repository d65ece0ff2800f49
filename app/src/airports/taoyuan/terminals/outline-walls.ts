import type { Material } from 'three';
import { offset, type PlanPoint, type Polyline, signedArea } from '../../../core/plan';
import type { MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';

const SAME_POINT_M = 0.001;

export type OutlineEdge = { a: PlanPoint; b: PlanPoint; length: number; yaw: number };

/** The edges of a closed outline, the closing one last. A box turned by an edge's `yaw` has its width along it. */
export function outlineEdges(outline: Polyline): OutlineEdge[] {
  return outline.map((a, i) => {
    const b = outline[(i + 1) % outline.length];
    const [dx, dz] = [b[0] - a[0], b[1] - a[1]];
    return { a, b, length: Math.hypot(dx, dz), yaw: -Math.atan2(dz, dx) };
  });
}

export function pointAlong({ a, b, length }: Pick<OutlineEdge, 'a' | 'b' | 'length'>, distance: number): PlanPoint {
  const t = length > 0 ? distance / length : 0;
  return [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t];
}

/** The outline drawn in by a distance on all its sides. */
export function insetOutline(outline: Polyline, distance: number): PlanPoint[] {
  const corners = outline.filter(([x, z], i) => {
    const [beforeX, beforeZ] = outline[(i || outline.length) - 1];
    return Math.hypot(x - beforeX, z - beforeZ) > SAME_POINT_M;
  });
  const around = [corners[corners.length - 1], ...corners, corners[0]];
  return offset(around, signedArea(outline) > 0 ? distance : -distance).slice(1, -1);
}

/** Draws walls over the edges of an outline. They face outward, whichever way it runs. */
export function createWallBuilder(shapes: MergedShapes, outline: Polyline) {
  const isTurned = signedArea(outline) > 0;
  return (a: PlanPoint, b: PlanPoint, foot: number, top: number, material: Material): void => {
    if (top <= foot) return;
    const [from, to] = isTurned ? [b, a] : [a, b];
    shapes.quad([from[0], foot, from[1]], [to[0], foot, to[1]], [to[0], top, to[1]], [from[0], top, from[1]], material);
  };
}

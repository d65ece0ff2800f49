import type { Material } from 'three';
import { signedArea } from '../../scene/blocks/building-footprints';
import type { PlanPoint } from '../../scene/scene-data';
import type { MergedShapes } from './merged-shapes';

export type OutlineEdge = { a: PlanPoint; b: PlanPoint; length: number; yaw: number };

/** The edges of a closed outline, the closing one last. A box turned by an edge's `yaw` has its width along it. */
export function outlineEdges(outline: readonly PlanPoint[]): OutlineEdge[] {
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

/** Draws walls over the edges of an outline. They face outward, whichever way it runs. */
export function createWallBuilder(shapes: MergedShapes, outline: readonly PlanPoint[]) {
  const isTurned = signedArea(outline) > 0;
  return (a: PlanPoint, b: PlanPoint, foot: number, top: number, material: Material): void => {
    if (top <= foot) return;
    const [from, to] = isTurned ? [b, a] : [a, b];
    shapes.quad([from[0], foot, from[1]], [to[0], foot, to[1]], [to[0], top, to[1]], [from[0], top, from[1]], material);
  };
}

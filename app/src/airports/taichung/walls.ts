import type { Material } from 'three';
import type { MergedShapes } from '../../scene/blocks/geometry/merged-shapes';
import type { PlanPoint, Polyline } from '../../scene/blocks/geometry/surface-geometry';

export type Edge<Corner = PlanPoint> = readonly [from: Corner, to: Corner];

/** Around a ring, the last corner joined to the first. */
export const edgesOf = <Corner>(ring: readonly Corner[]): Edge<Corner>[] =>
  ring.map((corner, i) => [corner, ring[(i + 1) % ring.length]]);

/** Along an open line. */
export const stepsOf = <Corner>(line: readonly Corner[]): Edge<Corner>[] => edgesOf(line).slice(0, -1);

export const boundsRing = ([minX, maxX, minZ, maxZ]: readonly number[]): Polyline => [
  [minX, minZ],
  [maxX, minZ],
  [maxX, maxZ],
  [minX, maxZ],
];

/** An upright face on an edge of a ring, looking away from it; `turn` is the ring's signed area. */
export function addWall(
  shapes: MergedShapes,
  edge: Edge,
  turn: number,
  foot: number | ((point: PlanPoint) => number),
  top: number,
  material: Material,
): void {
  const [a, b] = turn > 0 ? edge : [edge[1], edge[0]];
  const [footA, footB] = typeof foot === 'number' ? [foot, foot] : [foot(a), foot(b)];
  shapes.quad([a[0], footA, a[1]], [a[0], top, a[1]], [b[0], top, b[1]], [b[0], footB, b[1]], material);
}

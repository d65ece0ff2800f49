import type { PlanPoint, Polyline } from '../../core/plan';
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

/** The frame of a rectangle: metres along its longest side and to the right of that, from its middle. */
export function rectangleFrame(corners: Polyline) {
  const edges = edgesOf(corners).sort((one, other) => distance(...other) - distance(...one));
  const [from, to] = edges[0];
  const [length, span] = [distance(from, to), distance(...edges[3])];
  const along: PlanPoint = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
  const [x, z] = meanOf(corners);
  const at = (ahead: number, right: number): PlanPoint => [
    x + along[0] * ahead - along[1] * right,
    z + along[1] * ahead + along[0] * right,
  ];
  return { length, span, along, at };
}

export const distance = (a: PlanPoint, b: PlanPoint): number => Math.hypot(b[0] - a[0], b[1] - a[1]);

export const meanOf = (points: Polyline): [x: number, z: number] => [
  points.reduce((sum, [x]) => sum + x, 0) / points.length,
  points.reduce((sum, [, z]) => sum + z, 0) / points.length,
];

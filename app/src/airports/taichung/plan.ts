import { distance, edgesOf, mean, type PlanPoint, type Polyline } from '../../core/plan';
export type Edge<Corner = PlanPoint> = readonly [from: Corner, to: Corner];

/** The frame of a rectangle: metres along its longest side and to the right of that, from its middle. */
export function rectangleFrame(corners: Polyline) {
  const edges = edgesOf(corners).sort((one, other) => distance(...other) - distance(...one));
  const [from, to] = edges[0];
  const [length, span] = [distance(from, to), distance(...edges[3])];
  const along: PlanPoint = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
  const [x, z] = mean(corners);
  const at = (ahead: number, right: number): PlanPoint => [
    x + along[0] * ahead - along[1] * right,
    z + along[1] * ahead + along[0] * right,
  ];
  return { length, span, along, at };
}

/*
 * Checks plan points of unknown type, and cuts a ring down to a band of its first coordinate, one
 * limit after the other.
 */
import { edgesOf, type PlanPoint, type Polyline } from '../../../core/plan';
export const isFinitePoint = (point: unknown): point is PlanPoint =>
  Array.isArray(point) && point.length === 2 && point.every(Number.isFinite);

/** What lies of a ring between two values of its first coordinate. */
export function clipAlong(ring: Polyline, from: number, to: number): PlanPoint[] {
  return keepSide(keepSide(ring, from, 1), to, -1);
}

function keepSide(ring: Polyline, limit: number, side: 1 | -1): PlanPoint[] {
  return edgesOf(ring).flatMap(([a, b]) => {
    const [depthA, depthB] = [(a[0] - limit) * side, (b[0] - limit) * side];
    const kept = depthA >= 0 ? [a] : [];
    // With the limit 10, an edge from (8, 0) to (12, 4) has the depths −2 and 2 and is cut at (10,
    // 2).
    if (depthA * depthB < 0) kept.push([limit, a[1] + ((b[1] - a[1]) * depthA) / (depthA - depthB)]);
    return kept;
  });
}

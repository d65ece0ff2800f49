import { edgesOf, type PlanPoint, type Polyline } from '../../../core/plan';
/** A straight line with its own coordinates: `along` from its start, `across` towards (−uz, ux). */
export type PlanLine = {
  origin: PlanPoint;
  ux: number;
  uz: number;
  length: number;
  /** Turns a shape's x axis along the line, and with it its z axis across. */
  yaw: number;
  toLocal(point: PlanPoint): [along: number, across: number];
  toWorld(along: number, across?: number): [x: number, z: number];
};

export function planLine(origin: PlanPoint, towards: PlanPoint): PlanLine {
  const [x0, z0] = origin;
  const length = Math.hypot(towards[0] - x0, towards[1] - z0);
  const [ux, uz] = [(towards[0] - x0) / length, (towards[1] - z0) / length];
  return {
    origin,
    ux,
    uz,
    length,
    yaw: Math.atan2(-uz, ux),
    toLocal: ([x, z]) => [(x - x0) * ux + (z - z0) * uz, (z - z0) * ux - (x - x0) * uz],
    toWorld: (along, across = 0) => [x0 + along * ux - across * uz, z0 + along * uz + across * ux],
  };
}

/** The pieces of an open line, from each point to the next. */
export const segmentsOf = (points: Polyline): PlanLine[] => points.slice(1).map((to, i) => planLine(points[i], to));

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
    if (depthA * depthB < 0) kept.push([limit, a[1] + ((b[1] - a[1]) * depthA) / (depthA - depthB)]);
    return kept;
  });
}

/** 1 when the inside of a ring lies on the `across` side of its edges, and −1 when it lies on the other. */
export const turningSign = (ring: Polyline): number =>
  Math.sign(edgesOf(ring).reduce((sum, [a, b]) => sum + a[0] * b[1] - b[0] * a[1], 0));

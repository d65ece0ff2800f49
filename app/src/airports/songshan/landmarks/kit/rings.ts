import {
  edgesOf,
  midpoint,
  offsetPoint,
  type PlanPoint,
  type Polyline,
  planLine,
  signedArea,
} from '../../../../core/plan';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';

/**
 * A closed outline whose points run clockwise as seen from above. Its signed area is positive, and the outward normal
 * of an edge along (dx, dz) is (dz, −dx).
 */
export type Ring = Polyline;

/** Returns the whole numbers from 0 to count − 1. */
export const indices = (count: number): number[] => Array.from({ length: count }, (_, k) => k);

/**
 * Returns how many equal parts of about `size` a length is divided into. Halves are rounded up in spite of rounding
 * errors in `length`.
 */
export const countDivisions = (length: number, size: number): number => Math.max(1, Math.round(length / size + 1e-9));

export const withPositiveArea = (ring: Ring): Ring => (signedArea(ring) > 0 ? ring : ring.toReversed());

// Return the item with the highest or lowest value. If several have it, return the first of them.
export const maxBy = <Item>(items: readonly Item[], measure: (item: Item) => number): Item =>
  items.reduce((best, item) => (measure(item) > measure(best) ? item : best));
export const minBy = <Item>(items: readonly Item[], measure: (item: Item) => number): Item =>
  items.reduce((best, item) => (measure(item) < measure(best) ? item : best));

/** Scales a ring about the point (0, 0). */
export const scaleRing = (ring: Ring, scaleX: number, scaleZ = scaleX): Ring =>
  ring.map(([x, z]) => [x * scaleX, z * scaleZ]);

export const shiftRing = (ring: Ring, dx: number, dz: number): Ring => ring.map(([x, z]) => [x + dx, z + dz]);

export function rectRing(width: number, depth: number, centerX = 0, centerZ = 0): Ring {
  const [left, right] = [centerX - width / 2, centerX + width / 2];
  const [back, front] = [centerZ - depth / 2, centerZ + depth / 2];
  return [
    [left, back],
    [right, back],
    [right, front],
    [left, front],
  ];
}

/** Returns a rectangle with its corners cut off. */
export function chamferedRing(width: number, depth: number, cut: number, centerX = 0, centerZ = 0): Ring {
  const [right, front] = [width / 2, depth / 2];
  const backAndRightSide: Ring = [
    [cut - right, -front],
    [right - cut, -front],
    [right, cut - front],
    [right, front - cut],
  ];
  const frontAndLeftSide = scaleRing(backAndRightSide, -1);
  return shiftRing([...backAndRightSide, ...frontAndLeftSide], centerX, centerZ);
}

export function ellipseRing(width: number, depth: number, segments = 40): Ring {
  return scaleRing(arc(1, 0, 2 * Math.PI, segments).slice(0, -1), width / 2, depth / 2);
}

export function roundedRectRing(width: number, depth: number, radius: number, steps = 8): Ring {
  const [x, z] = [width / 2 - radius, depth / 2 - radius];
  const centres = [
    [x, z],
    [-x, z],
    [-x, -z],
    [x, -z],
  ];
  return centres.flatMap(([cx, cz], k) => shiftRing(arc(radius, (k * Math.PI) / 2, Math.PI / 2, steps), cx, cz));
}

/** Returns the outline of a running track whose straights lie along z. */
export const trackRing = (radius: number, halfStraight: number, steps = 40): Ring => [
  ...shiftRing(arc(radius, 0, Math.PI, steps), 0, halfStraight),
  ...shiftRing(arc(radius, Math.PI, Math.PI, steps), 0, -halfStraight),
];

/** Returns points along the square from −1 to 1, starting at (−1, −1). Curved roofs are made by moving these points. */
export function squareRing(pointsPerSide: number): Ring {
  const backSide: Ring = indices(pointsPerSide).map((k) => [(2 * k) / pointsPerSide - 1, -1]);
  const rightSide = backSide.map(([position]): PlanPoint => [1, position]);
  const backAndRightSide = [...backSide, ...rightSide];
  const frontAndLeftSide = scaleRing(backAndRightSide, -1);
  return [...backAndRightSide, ...frontAndLeftSide];
}

function arc(radius: number, from: number, sweep: number, steps: number): Ring {
  return indices(steps + 1).map((k) => {
    const angle = from + (sweep * k) / steps;
    return [radius * Math.cos(angle), radius * Math.sin(angle)];
  });
}

/** A wall above one edge of a building's outline. Seen from outside, `from` is its right end and `to` its left end. */
export type EdgeFrame = {
  from: PlanPoint;
  to: PlanPoint;
  length: number;
  normal: PlanPoint;
  /** Rotation about the vertical axis with which a plane that faces +z faces outward from the wall. */
  angle: number;
  /**
   * Returns the point `along` metres from the wall's middle, at the height `y`, and `out` metres in front of the wall.
   */
  point(along: number, y: number, out?: number): Point;
  /** Like `point`, but takes a share of the wall's length, from 0 at `from` to 1 at `to`, instead of metres. */
  atShare(share: number, y: number, out?: number): Point;
};

export function edgeFrame(from: PlanPoint, to: PlanPoint): EdgeFrame {
  const { length, ux, uz } = planLine(from, to);
  const middle = midpoint(from, to);
  const point: EdgeFrame['point'] = (alongFromMiddle, y, out = 0) => {
    const [x, z] = offsetPoint(middle, [ux, uz], alongFromMiddle, -out);
    return [x, y, z];
  };
  const atShare: EdgeFrame['atShare'] = (share, y, out) => point((share - 0.5) * length, y, out);
  const yawFacingOut = Math.atan2(uz, -ux);
  return { from, to, length, normal: [uz, -ux], angle: yawFacingOut, point, atShare };
}

export const wallsOf = (ring: Ring): EdgeFrame[] => edgesOf(ring).map(([from, to]) => edgeFrame(from, to));

export const wallsLongerThan = (ring: Ring, minLength: number): EdgeFrame[] =>
  wallsOf(ring).filter(({ length }) => length >= minLength);

export const dot = (a: PlanPoint, b: PlanPoint): number => a[0] * b[0] + a[1] * b[1];

import type { SkinPoint } from './skin-surfaces';

type AddTriangle = (a: SkinPoint, b: SkinPoint, c: SkinPoint) => void;

const MAX_SPLITS = 10;

/**
 * Halves a triangle at its longest edge until no edge is longer than `maxEdge`. Two triangles split a common edge at
 * the same point, so that no gaps open between them.
 */
export function splitTriangle(
  a: SkinPoint,
  b: SkinPoint,
  c: SkinPoint,
  maxEdge: number,
  add: AddTriangle,
  remainingSplits = MAX_SPLITS,
): void {
  const [ab, bc, ca] = [distance(a, b), distance(b, c), distance(c, a)];
  const longest = Math.max(ab, bc, ca);
  if (longest <= maxEdge || remainingSplits === 0) {
    add(a, b, c);
  } else if (longest === ab) {
    splitFirstEdge(a, b, c, maxEdge, add, remainingSplits);
  } else if (longest === bc) {
    splitFirstEdge(b, c, a, maxEdge, add, remainingSplits);
  } else {
    splitFirstEdge(c, a, b, maxEdge, add, remainingSplits);
  }
}

/**
 * Cuts a triangle in two through the middle of the edge from `a` to `b`, and splits both parts further if necessary.
 */
function splitFirstEdge(
  a: SkinPoint,
  b: SkinPoint,
  c: SkinPoint,
  maxEdge: number,
  add: AddTriangle,
  remainingSplits: number,
): void {
  const middle = middleOf(a, b);
  splitTriangle(a, middle, c, maxEdge, add, remainingSplits - 1);
  splitTriangle(middle, b, c, maxEdge, add, remainingSplits - 1);
}

function distance(a: SkinPoint, b: SkinPoint): number {
  return Math.sqrt((a[0] - b[0]) ** 2 + (a[1] - b[1]) ** 2 + (a[2] - b[2]) ** 2); // faster than Math.hypot
}

function middleOf(a: SkinPoint, b: SkinPoint): SkinPoint {
  const [nx, ny, nz] = [a[3] + b[3], a[4] + b[4], a[5] + b[5]];
  const length = Math.hypot(nx, ny, nz) || 1;
  return [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2, (a[2] + b[2]) / 2, nx / length, ny / length, nz / length];
}

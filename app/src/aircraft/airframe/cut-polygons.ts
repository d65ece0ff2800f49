import type { SkinKind, SkinPoint } from './skin-surfaces';
import type { SidePoint } from './tails';

/** A convex polygon in side view (x towards the nose, y up) that is cut out of the fuselage skin. */
export type CutPolygon = {
  polygon: readonly SidePoint[];
  /** The kind of surface inside the polygon. Absent for cockpit windows. */
  tag?: Exclude<SkinKind, 'mask'>;
  /** Whether this is the dark surround of the cockpit windows. */
  mask?: boolean;
  /** The side to cut: -1 left, 1 right. If it is missing, both sides are cut. */
  side?: -1 | 1;
  /** Cuts only skin that is at least this far from the centre line, metres. */
  minZ?: number;
  /** Cuts only skin that is at most this far from the centre line, metres. */
  maxZ?: number;
  /** Whether the windscreen's centre post does not divide this window. */
  noCentrePost?: boolean;
};

type RoundedRectangle = { x: number; y: number; width: number; height: number; radius: number };

/**
 * Returns the outline counter-clockwise, starting where the right edge meets the rounded upper right corner. Each
 * corner has `steps` segments.
 */
export function roundedRectangle({ x, y, width, height, radius }: RoundedRectangle, steps: number): SidePoint[] {
  const [arcX, arcY] = [width / 2 - radius, height / 2 - radius];
  const corners = [
    [1, 1],
    [-1, 1],
    [-1, -1],
    [1, -1],
  ];
  return corners.flatMap(([right, up], quarter) =>
    Array.from({ length: steps + 1 }, (_, step): SidePoint => {
      const angle = ((quarter + step / steps) * Math.PI) / 2;
      return [x + right * arcX + radius * Math.cos(angle), y + up * arcY + radius * Math.sin(angle)];
    }),
  );
}

/** A half space: points with x·a + y·b + z·c + d ≥ 0 are inside. */
export type HalfSpace = readonly [a: number, b: number, c: number, d: number];

/** Returns the half spaces whose intersection is the polygon, extended through the fuselage from side to side. */
export function halfSpacesOf({ polygon, minZ, maxZ }: CutPolygon): HalfSpace[] {
  const edges = polygon.map((from, i) => [from, polygon[(i + 1) % polygon.length]]);
  const sign = Math.sign(edges.reduce((area, [[ax, ay], [bx, by]]) => area + ax * by - bx * ay, 0));
  const spaces = edges.map(([[ax, ay], [bx, by]]): HalfSpace => {
    const [a, b] = [sign * (ay - by), sign * (bx - ax)];
    return [a, b, 0, -(a * ax + b * ay)];
  });
  if (minZ !== undefined) spaces.push([0, 0, 1, -minZ]);
  if (maxZ !== undefined) spaces.push([0, 0, -1, maxZ]);
  return spaces;
}

type Piece = readonly SkinPoint[];

/**
 * Cuts a convex piece of skin along the polygon's edges. Returns the part inside, or null if there is none, and appends
 * the convex parts outside to `outside`. A piece that lies wholly outside is appended unchanged.
 */
export function cutPiece(piece: Piece, spaces: readonly HalfSpace[], outside: Piece[]): Piece | null {
  const outsideCount = outside.length;
  let inside = piece;
  for (const space of spaces) {
    const [innerPart, outerPart] = splitPiece(inside, space);
    if (!innerPart) {
      outside.length = outsideCount;
      outside.push(piece);
      return null;
    }
    if (outerPart) outside.push(outerPart);
    inside = innerPart;
  }
  return inside;
}

/** Splits a convex piece of skin at the boundary of a half space. A part without area is null. */
export function splitPiece(piece: Piece, [a, b, c, d]: HalfSpace): [within: Piece | null, beyond: Piece | null] {
  const { length } = piece;
  let insideCount = 0;
  let outsideCount = 0;
  for (let i = 0; i < length; i++) {
    const distance = a * piece[i][0] + b * piece[i][1] + c * piece[i][2] + d;
    if (distance > 0) insideCount++;
    else if (distance < 0) outsideCount++;
  }
  if (outsideCount === 0) return [piece, null];
  if (insideCount === 0) return [null, piece];

  const within: SkinPoint[] = [];
  const beyond: SkinPoint[] = [];
  let from = piece[length - 1];
  let fromDistance = a * from[0] + b * from[1] + c * from[2] + d;
  for (let i = 0; i < length; i++) {
    const to = piece[i];
    const toDistance = a * to[0] + b * to[1] + c * to[2] + d;
    if ((fromDistance > 0 && toDistance < 0) || (fromDistance < 0 && toDistance > 0)) {
      const crossing = lerpSkinPoint(from, to, fromDistance / (fromDistance - toDistance));
      within.push(crossing);
      beyond.push(crossing);
    }
    if (toDistance >= 0) within.push(to);
    if (toDistance <= 0) beyond.push(to);
    from = to;
    fromDistance = toDistance;
  }
  return [within, beyond];
}

function lerpSkinPoint(from: SkinPoint, to: SkinPoint, t: number): SkinPoint {
  return [
    from[0] + (to[0] - from[0]) * t,
    from[1] + (to[1] - from[1]) * t,
    from[2] + (to[2] - from[2]) * t,
    from[3] + (to[3] - from[3]) * t,
    from[4] + (to[4] - from[4]) * t,
    from[5] + (to[5] - from[5]) * t,
  ];
}

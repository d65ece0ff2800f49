import { signedArea } from '../../core/plan';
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
  /** Whether this window continues across the middle of the windscreen, without a centre post. */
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

/** A half space: points with x·normalX + y·normalY + z·normalZ + offset ≥ 0 are inside. */
export type HalfSpace = readonly [normalX: number, normalY: number, normalZ: number, offset: number];

/** Returns the half spaces whose intersection is the polygon, extended through the fuselage from side to side. */
export function halfSpacesOf({ polygon, minZ, maxZ }: CutPolygon): HalfSpace[] {
  const windingSign = Math.sign(signedArea(polygon)); // 1 counter-clockwise, -1 clockwise
  const halfSpaces = polygon.map(([x, y], i): HalfSpace => {
    const [nextX, nextY] = polygon[(i + 1) % polygon.length];
    const normalX = windingSign * (y - nextY);
    const normalY = windingSign * (nextX - x);
    return [normalX, normalY, 0, -(normalX * x + normalY * y)];
  });
  if (minZ !== undefined) halfSpaces.push([0, 0, 1, -minZ]);
  if (maxZ !== undefined) halfSpaces.push([0, 0, -1, maxZ]);
  return halfSpaces;
}

type Piece = readonly SkinPoint[];

/**
 * Cuts a convex piece of skin into the part that lies inside all half spaces, and the parts outside. All parts are
 * convex. `inside` is null if nothing lies inside.
 */
export function cutPiece(piece: Piece, halfSpaces: readonly HalfSpace[]): { inside: Piece | null; outside: Piece[] } {
  const outside: Piece[] = [];
  let inside = piece;
  for (const space of halfSpaces) {
    const [innerPart, outerPart] = splitPiece(inside, space);
    if (!innerPart) return { inside: null, outside: [piece] };
    if (outerPart) outside.push(outerPart);
    inside = innerPart;
  }
  return { inside, outside };
}

/** Positive inside the half space, negative outside. */
const distanceInside = (point: SkinPoint, space: HalfSpace): number =>
  space[0] * point[0] + space[1] * point[1] + space[2] * point[2] + space[3];

/** Splits a convex piece of skin at the boundary of a half space. A part without area is null. */
export function splitPiece(piece: Piece, space: HalfSpace): [within: Piece | null, beyond: Piece | null] {
  const { length } = piece;
  let insideCount = 0;
  let outsideCount = 0;
  for (let i = 0; i < length; i++) {
    const distance = distanceInside(piece[i], space);
    if (distance > 0) insideCount++;
    else if (distance < 0) outsideCount++;
  }
  if (outsideCount === 0) return [piece, null];
  if (insideCount === 0) return [null, piece];

  const within: SkinPoint[] = [];
  const beyond: SkinPoint[] = [];
  let from = piece[length - 1];
  let fromDistance = distanceInside(from, space);
  for (let i = 0; i < length; i++) {
    const to = piece[i];
    const toDistance = distanceInside(to, space);
    const crossesBoundary = (fromDistance > 0 && toDistance < 0) || (fromDistance < 0 && toDistance > 0);
    if (crossesBoundary) {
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

import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { boundsOfParts, type Footprint, footprintPart } from '../../aircraft/placement/footprints';
import type { PlanPoint, Polyline } from '../../core/plan';
import { isCrew, type ServiceVehicleKind, serviceSizeOf } from '../vehicles/kinds';

type Pair = [number, number];

/**
 * A rotated rectangle on the plan. `axes` are unit vectors that point forwards and to the right. `half` is half its
 * length and half its width.
 */
export type OrientedBox = { center: Pair; axes: [Pair, Pair]; half: Pair };

export const DEFAULT_MARGIN_M = 0.4;
const OBSTACLE_FOOT_M = 0.2;

export const createOrientedBox = (): OrientedBox => ({
  center: [0, 0],
  axes: [
    [1, 0],
    [0, 1],
  ],
  half: [0, 0],
});

/** Writes a box to `into`. Its middle lies `ahead` metres in front of the point, and `right` metres to the right. */
export function setOrientedBox(
  into: OrientedBox,
  point: PlanPoint,
  yaw: number,
  halfLength: number,
  halfWidth: number,
  ahead = 0,
  right = 0,
): OrientedBox {
  const cos = Math.cos(yaw);
  const sin = Math.sin(yaw);
  const { center, axes, half } = into;
  center[0] = point[0] + ahead * cos + right * sin;
  center[1] = point[1] - ahead * sin + right * cos;
  axes[0][0] = cos;
  axes[0][1] = -sin;
  axes[1][0] = sin;
  axes[1][1] = cos;
  half[0] = halfLength;
  half[1] = halfWidth;
  return into;
}

/** Converts a box to the frame of a pose: x is ahead, z is to the right. */
export function boxInFrameOf({ point, yaw }: GroundPose, { center, axes, half }: OrientedBox, into: OrientedBox) {
  const cos = Math.cos(yaw);
  const sin = Math.sin(yaw);
  rotate(center[0] - point[0], center[1] - point[1], cos, sin, into.center);
  rotate(axes[0][0], axes[0][1], cos, sin, into.axes[0]);
  rotate(axes[1][0], axes[1][1], cos, sin, into.axes[1]);
  into.half[0] = half[0];
  into.half[1] = half[1];
  return into;
}

function rotate(x: number, z: number, cos: number, sin: number, into: Pair): void {
  into[0] = x * cos - z * sin;
  into[1] = x * sin + z * cos;
}

/** Returns the box that a vehicle or person covers on the ground. */
export function serviceFootprint(
  point: PlanPoint,
  yaw: number,
  kind: ServiceVehicleKind,
  margin = DEFAULT_MARGIN_M,
  into = createOrientedBox(),
): OrientedBox {
  const { rear, front, half: halfWidth } = serviceSizeOf(kind);
  const halfLength = (front - rear) / 2 + margin;
  const centerAheadM = (rear + front) / 2;
  const boxYaw = isCrew(kind) ? 0 : yaw; // a person needs the same space in every direction
  return setOrientedBox(into, point, boxYaw, halfLength, halfWidth + margin, centerAheadM);
}

export const boxRadius = ({ half }: OrientedBox): number => Math.sqrt(half[0] * half[0] + half[1] * half[1]);

/** Returns half the extent of a box in a direction, which is the unit vector (directionX, directionZ). */
export const halfExtentAlong = ({ axes, half }: OrientedBox, directionX: number, directionZ: number): number =>
  half[0] * Math.abs(axes[0][0] * directionX + axes[0][1] * directionZ) +
  half[1] * Math.abs(axes[1][0] * directionX + axes[1][1] * directionZ);

/**
 * Returns a point of a box. Its position is given from the middle of the box, in half lengths and half widths: (1, 1)
 * is the front right corner, and (−1, −1) the rear left one.
 */
export function boxPoint(
  { center, axes, half }: OrientedBox,
  halfLengthsAhead: number,
  halfWidthsRight: number,
  into: Pair = [0, 0],
): Pair {
  const metresAhead = half[0] * halfLengthsAhead;
  const metresRight = half[1] * halfWidthsRight;
  into[0] = center[0] + axes[0][0] * metresAhead + axes[1][0] * metresRight;
  into[1] = center[1] + axes[0][1] * metresAhead + axes[1][1] * metresRight;
  return into;
}

export const boxCorners = (box: OrientedBox): Pair[] => [
  boxPoint(box, -1, -1),
  boxPoint(box, 1, -1),
  boxPoint(box, 1, 1),
  boxPoint(box, -1, 1),
];

/** Whether two boxes overlap. Boxes that only touch do not. */
export function orientedBoxesOverlap(a: OrientedBox, b: OrientedBox): boolean {
  const dx = b.center[0] - a.center[0];
  const dz = b.center[1] - a.center[1];
  if (dx * dx + dz * dz >= (boxRadius(a) + boxRadius(b)) ** 2) return false;
  const hasGap =
    hasGapAlong(a.axes[0], a, b) ||
    hasGapAlong(a.axes[1], a, b) ||
    hasGapAlong(b.axes[0], a, b) ||
    hasGapAlong(b.axes[1], a, b);
  return !hasGap;
}

/** Whether there is a gap between two boxes in the direction of a unit vector. */
function hasGapAlong(direction: Pair, a: OrientedBox, b: OrientedBox): boolean {
  const x = direction[0];
  const z = direction[1];
  const centersApart = Math.abs((b.center[0] - a.center[0]) * x + (b.center[1] - a.center[1]) * z);
  return centersApart >= halfExtentAlong(a, x, z) + halfExtentAlong(b, x, z);
}

/**
 * Whether a box overlaps a polygon (separating axis test). A concave polygon is tested as if its hollows were filled.
 */
export function boxOverlapsPolygon(box: OrientedBox, polygon: Polyline): boolean {
  const forwards = box.axes[0];
  const right = box.axes[1];
  if (hasGapToPolygonAlong(forwards[0], forwards[1], polygon, box)) return false;
  if (hasGapToPolygonAlong(right[0], right[1], polygon, box)) return false;
  let from = polygon[polygon.length - 1];
  for (let corner = 0; corner < polygon.length; corner++) {
    const to = polygon[corner];
    const dx = to[0] - from[0];
    const dz = to[1] - from[1];
    const length = Math.sqrt(dx * dx + dz * dz);
    if (length > 0 && hasGapToPolygonAlong(-dz / length, dx / length, polygon, box)) return false;
    from = to;
  }
  return true;
}

/**
 * Whether there is a gap between a polygon and a box in a direction, which is the unit vector (directionX, directionZ).
 */
function hasGapToPolygonAlong(directionX: number, directionZ: number, polygon: Polyline, box: OrientedBox): boolean {
  let min = Infinity;
  let max = -Infinity;
  for (let index = 0; index < polygon.length; index++) {
    const position = polygon[index][0] * directionX + polygon[index][1] * directionZ;
    if (position < min) min = position;
    if (position > max) max = position;
  }
  const boxMiddle = box.center[0] * directionX + box.center[1] * directionZ;
  const boxHalfExtent = halfExtentAlong(box, directionX, directionZ);
  const isBoxBeforePolygon = boxMiddle + boxHalfExtent <= min;
  const isBoxBeyondPolygon = boxMiddle - boxHalfExtent >= max;
  return isBoxBeforePolygon || isBoxBeyondPolygon;
}

/**
 * Returns the footprint of a vehicle or person, as an obstacle for taxiing aircraft. For a baggage train, `boxes` has
 * one box for the tractor and one for each cart.
 */
export const serviceObstacleFootprint = (
  point: PlanPoint,
  yaw: number,
  kind: ServiceVehicleKind,
  boxes: readonly OrientedBox[] = [serviceFootprint(point, yaw, kind)],
): Footprint => footprintOfBoxes(boxes, serviceSizeOf(kind).height);

/** Returns the footprint of an obstacle that consists of boxes of the same height. */
export function footprintOfBoxes(boxes: readonly OrientedBox[], heightM: number): Footprint {
  const heights = { minY: OBSTACLE_FOOT_M, maxY: heightM };
  const parts = boxes.map((box) => footprintPart(boxCorners(box), heights));
  const bounds = boundsOfParts(parts);
  const [forward] = boxes[0].axes;
  const allCorners = parts.flatMap(({ polygon }) => polygon);
  return {
    model: 'SERVICE',
    center: [(bounds.minX + bounds.maxX) / 2, (bounds.minZ + bounds.maxZ) / 2],
    u: [...forward],
    bounds,
    wheels: allCorners, // the points that must be on paving
    parts,
  };
}

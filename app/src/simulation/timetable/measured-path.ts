/*
 * Turns ground lines into paths on which a pose can be looked up by the distance travelled.
 * `smoothTaxiPath` can first round a line's corners; `measurePath` then records where along the
 * path each segment starts, and `pathPose` combines the point at a distance with the yaw there.
 * The yaw comes from a chord around that point, not from the segment itself, so it turns gradually
 * across corners. The lookups share module-level scratch points, which the next call overwrites.
 */
import { MathUtils } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import {
  distance,
  lerpPlanPoint,
  type PlanPoint,
  type Polyline,
  segmentsOf,
  type WritablePoint,
} from '../../core/plan';
import { createGroundPose, setGroundPose, yawTowards } from '../../ground/vehicles/motion';

export type MeasuredPath = {
  points: Polyline;
  /** `start` is the distance along the path to `a`, metres. */
  segments: { a: PlanPoint; b: PlanPoint; start: number; length: number }[];
  length: number;
  /**
   * Optional yaws that the ends must meet. `measurePath` leaves them unset, and `pathYaw` then
   * uses the chord alone.
   */
  startYaw?: number;
  endYaw?: number;
};

const SAME_POINT_M = 0.001;
/** The yaw at a point of a path is the direction from the point this far behind to the point this far ahead, metres. */
const CHORD_M = 2.5;
const CORNER = { minLegM: 0.01, maxCutM: 25, points: 8 };

export function measurePath(points: Polyline): MeasuredPath {
  const path: MeasuredPath = { points, segments: [], length: 0 };
  for (let index = 1; index < points.length; index++) {
    const a = points[index - 1];
    const b = points[index];
    const length = distance(a, b);
    // `pointAlongPath` divides by a segment's length, so repeated points must not become segments.
    if (length <= SAME_POINT_M) continue;
    path.segments.push({ a, b, start: path.length, length });
    path.length += length;
  }
  return path;
}

/**
 * Searches for the last segment that starts before `distance`, and clamps distances beyond either
 * end. With segments starting at 0 and 10, a distance of 10 gives the end of the first one. The
 * path needs at least one segment.
 */
function pointAlongPath({ segments }: MeasuredPath, distance: number, into: WritablePoint = [0, 0]): WritablePoint {
  let low = 0;
  let high = segments.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (segments[middle + 1].start < distance) low = middle + 1;
    else high = middle;
  }
  const { a, b, start, length } = segments[low];
  const share = MathUtils.clamp((distance - start) / length, 0, 1);
  into[0] = MathUtils.lerp(a[0], b[0], share);
  into[1] = MathUtils.lerp(a[1], b[1], share);
  return into;
}

// Reused, so that a frame allocates nothing
const reusedPoint: WritablePoint = [0, 0];
const behind: WritablePoint = [0, 0];
const ahead: WritablePoint = [0, 0];

export function pathYaw(path: MeasuredPath, distance: number): number {
  const { length, startYaw, endYaw } = path;
  pointAlongPath(path, Math.max(0, distance - CHORD_M), behind);
  pointAlongPath(path, Math.min(length, distance + CHORD_M), ahead);
  let yaw = yawTowards(behind, ahead);
  const remaining = length - distance;
  // The correction fades linearly: with `CHORD_M` at 2.5, it is full at the start, 60% after 1 m
  // and zero from 2.5 m on.
  if (startYaw !== undefined && distance < CHORD_M) yaw += wrapAngle(startYaw - yaw) * (1 - distance / CHORD_M);
  if (endYaw !== undefined && remaining < CHORD_M) yaw += wrapAngle(endYaw - yaw) * (1 - remaining / CHORD_M);
  return yaw;
}

/** Returns the pose on a path at a distance from its start. */
export function pathPose(path: MeasuredPath, distance: number, into = createGroundPose()): GroundPose {
  const yaw = pathYaw(path, distance);
  const [x, z] = pointAlongPath(path, distance, reusedPoint);
  return setGroundPose(into, x, z, yaw);
}

/** Returns the point at `t`, 0 to 1, of the Bézier curve with these control points. */
export function bezierPoint(controls: Polyline, t: number): PlanPoint {
  if (controls.length === 1) return controls[0];
  return bezierPoint(
    segmentsOf(controls).map(([from, to]) => lerpPlanPoint(from, to, t)),
    t,
  );
}

/** Rounds every corner of a line. */
export function smoothTaxiPath(line: Polyline): PlanPoint[] {
  const points = [line[0]];
  for (let index = 1; index < line.length - 1; index++) {
    const [before, corner, after] = line.slice(index - 1, index + 2);
    const lengthBefore = distance(before, corner);
    const lengthAfter = distance(corner, after);
    if (Math.min(lengthBefore, lengthAfter) < CORNER.minLegM) continue;
    // Taking at most a third of each leg keeps the curves of neighbouring corners apart: a 30 m
    // leg loses up to 10 m at either end.
    const cut = Math.min(CORNER.maxCutM, lengthBefore / 3, lengthAfter / 3);
    const curve = [
      lerpPlanPoint(corner, before, cut / lengthBefore),
      corner,
      lerpPlanPoint(corner, after, cut / lengthAfter),
    ];
    for (let step = 0; step <= CORNER.points; step++) points.push(bezierPoint(curve, step / CORNER.points));
  }
  points.push(line[line.length - 1]);
  return points.filter((point, index) => index === 0 || distance(points[index - 1], point) > SAME_POINT_M);
}

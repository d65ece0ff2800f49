import {
  distance,
  distancesAlong,
  nearestPointOnPolyline,
  offsetPoint,
  type PlanPoint,
  type Polyline,
  pointAlongPolyline,
} from '../../app/src/core/plan';
import type { StandLine } from '../../app/src/scene/contracts/scene-data';
import { roundPoint } from '../lib/plan';
import { findCrossing, MIN_STEP_M, type TaxiLine } from './taxi-network';

/** Where the nose wheel of a parked aircraft stops, and its heading as a unit vector. */
export type StopPose = { stop: PlanPoint; heading: PlanPoint };

/**
 * Returns a scene point from its position relative to a parked aircraft: metres ahead of the nose wheel, and to its
 * right.
 */
export const pointAtStand = ({ stop, heading }: StopPose, ahead: number, right: number): PlanPoint =>
  roundPoint(offsetPoint(stop, heading, ahead, right));

// Distance from a taxiway's centre line at which a lead-in line starts to bend.
const BEND_M = 45;
const BEND_STEPS = 6;
const MIN_BEND_M = 14;

/**
 * Returns the painted lines between a taxiway and a stand: a straight one along the stand's axis, and a bend into the
 * taxiway on each side, so that aircraft can arrive and be pushed back in both directions. Adds points to the taxiway
 * where the bends join it.
 */
export function createLeadIn(
  id: string,
  ref: string,
  pose: StopPose,
  taxiways: readonly TaxiLine[],
  maxLength = 330,
): StandLine[] {
  const axisEnd = pointAtStand(pose, -maxLength, 0);
  let nearest: { line: TaxiLine; point: PlanPoint; distanceM: number } | null = null;
  for (const line of taxiways) {
    for (let index = 1; index < line.points.length; index++) {
      const point = findCrossing(pose.stop, axisEnd, line.points[index - 1], line.points[index]);
      const distanceM = point ? distance(pose.stop, point) : Number.POSITIVE_INFINITY;
      if (point && (!nearest || distanceM < nearest.distanceM)) nearest = { line, point, distanceM };
    }
  }
  if (!nearest) throw new Error(`No taxiway lies behind stand ${ref}`);
  const bend = Math.min(BEND_M, nearest.distanceM * 0.45);
  const bendStart = pointAtStand(pose, bend - nearest.distanceM, 0);
  const joint = nearest.point;
  const lines: StandLine[] = [{ id: `${id}-AXIS`, ref, points: [pose.stop, bendStart] }];
  for (const side of [-1, 1]) {
    const bendEnd = moveAlongLine(nearest.line.points, joint, side * bend);
    if (distance(bendEnd, joint) < MIN_BEND_M) continue;
    const join = insertPoint(nearest.line, bendEnd, side);
    const curve = Array.from({ length: BEND_STEPS + 1 }, (_, step): PlanPoint => {
      const share = step / BEND_STEPS;
      const remaining = 1 - share;
      return roundPoint([
        remaining ** 2 * bendStart[0] + 2 * remaining * share * joint[0] + share ** 2 * join[0],
        remaining ** 2 * bendStart[1] + 2 * remaining * share * joint[1] + share ** 2 * join[1],
      ]);
    });
    curve[0] = bendStart;
    curve[BEND_STEPS] = join;
    lines.push({ id: `${id}-${side < 0 ? 'LEFT' : 'RIGHT'}`, ref, points: curve });
  }
  if (lines.length > 1) return lines;
  const straight = insertPoint(nearest.line, roundPoint(joint));
  return [{ id: `${id}-AXIS`, ref, points: [pose.stop, straight] }];
}

/** Returns the point `metres` farther along a line than `from`, at most the line's end. */
function moveAlongLine(line: Polyline, from: PlanPoint, metres: number): PlanPoint {
  const distances = distancesAlong(line);
  const along = nearestPointOnPolyline(line, from).along + metres;
  return roundPoint(
    pointAlongPolyline(line, Math.min(Math.max(along, 0), distances[line.length - 1]), distances).point,
  );
}

/**
 * Returns the point of a taxiway at a position. Inserts one, unless an existing point is too close. Where nothing may
 * be inserted, returns the next point in the direction of `side`.
 */
function insertPoint(line: TaxiLine, point: PlanPoint, side = 1): PlanPoint {
  const nearbyPoints = line.points.filter((known) => distance(known, point) < MIN_STEP_M);
  if (nearbyPoints.length)
    return nearbyPoints.reduce((best, known) => (distance(known, point) < distance(best, point) ? known : best));
  const { segment } = nearestPointOnPolyline(line.points, point);
  const ends = line.points.slice(segment, segment + 2);
  const isLocked = ends.every((end) => line.locked?.some((known) => distance(known, end) === 0));
  if (isLocked) return ends[side < 0 ? 0 : 1];
  line.points.splice(segment + 1, 0, point);
  return point;
}

/** Converts an angle into a unit vector. */
export function unitVector(angle: number): PlanPoint {
  return [Math.cos(angle), Math.sin(angle)];
}

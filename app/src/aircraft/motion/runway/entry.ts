import { distance, type PlanPoint } from '../../../core/plan';
import type { AircraftPose } from '../aircraft-pose';
import { stationIndexAfter, yawOfDirection } from '../ground/route-stations';
import { KMH_PER_MPS, wrapAngle } from '../motion-units';
import type { RunwayProjection } from './evidence';

export type RunwayEntry = {
  path: { point: PlanPoint; distance: number; yaw: number }[];
  length: number;
  /** Metres that the aircraft has covered. */
  distance: number;
  /** Where the path ends, in metres along the runway. */
  endAlong: number;
  /** Maximum speed in the bend, m/s. */
  maxSpeed: number;
};

const LEAD = { minM: 60, seconds: 5, perOffset: 5, perTurn: 90 };
const MIN_RUNWAY_LEFT_M = 200;
const ARM = { ofWay: 0.45, minM: 25, seconds: 3 };
const STEPS = 80;
const MIN_LENGTH_M = 0.01;
const MIN_CURVATURE = 1e-4; // rad/m
const LATERAL_MPS2 = 1.2;
const MAX_EXCESS_MPS = 3;

/**
 * Builds the curve by which an aircraft joins the runway's centre line. Returns null if the curve would be too sharp or
 * leave the pavement.
 */
export function buildRunwayEntry(
  { position: [x, , z], yaw, speed }: AircraftPose,
  { along, cross, length, yaw: runwayYaw, u, point }: RunwayProjection,
  isPaved: (point: PlanPoint) => boolean,
): RunwayEntry | null {
  if (yaw === null) return null;
  const speedMps = speed / KMH_PER_MPS;
  const turn = Math.abs(wrapAngle(runwayYaw - yaw));
  const lead = Math.max(LEAD.minM, LEAD.seconds * speedMps, LEAD.perOffset * Math.abs(cross), LEAD.perTurn * turn);
  const endAlong = along + lead;
  if (endAlong > length - MIN_RUNWAY_LEFT_M) return null;

  const start: PlanPoint = [x, z];
  const end = point(endAlong);
  const distanceM = Math.hypot(end[0] - x, end[1] - z);
  const arm = Math.min(ARM.ofWay * distanceM, Math.max(ARM.minM, ARM.seconds * speedMps));
  const startControl: PlanPoint = [x + arm * Math.cos(yaw), z - arm * Math.sin(yaw)];
  const endControl: PlanPoint = [end[0] - arm * u[0], end[1] - arm * u[1]];

  const curve: BezierCurve = [start, startControl, endControl, end];

  const path: RunwayEntry['path'] = [];
  for (let step = 0; step <= STEPS; step += 1) {
    const pointHere = pointOnCurve(curve, step / STEPS);
    if (!isPaved(pointHere)) return null;
    const previous = path[step - 1];
    path.push({
      point: pointHere,
      distance: previous ? previous.distance + distance(pointHere, previous.point) : 0,
      yaw: yawOfDirection(directionOnCurve(curve, step / STEPS)),
    });
  }
  const maxSpeed = maxSpeedOn(path);
  if (speedMps > maxSpeed + MAX_EXCESS_MPS) return null;
  return { path, length: path[STEPS].distance, distance: 0, endAlong, maxSpeed };
}

type BezierCurve = readonly [start: PlanPoint, startControl: PlanPoint, endControl: PlanPoint, end: PlanPoint];

/** Returns the point of a cubic Bézier curve at the parameter `t`, from 0 to 1. */
function pointOnCurve([start, startControl, endControl, end]: BezierCurve, t: number): PlanPoint {
  const rest = 1 - t;
  const coordinate = (axis: 0 | 1) =>
    rest ** 3 * start[axis] +
    3 * rest ** 2 * t * startControl[axis] +
    3 * rest * t ** 2 * endControl[axis] +
    t ** 3 * end[axis];
  return [coordinate(0), coordinate(1)];
}

/** Returns the direction of the curve at the parameter `t`, as a vector of any length. */
function directionOnCurve([start, startControl, endControl, end]: BezierCurve, t: number): PlanPoint {
  const rest = 1 - t;
  const directionAlong = (axis: 0 | 1) =>
    rest ** 2 * (startControl[axis] - start[axis]) +
    2 * rest * t * (endControl[axis] - startControl[axis]) +
    t ** 2 * (end[axis] - endControl[axis]);
  return [directionAlong(0), directionAlong(1)];
}

/** Returns the speed at which an aircraft can still follow the sharpest bend of a path, m/s. */
function maxSpeedOn(path: RunwayEntry['path']): number {
  let maxSpeed = Infinity;
  for (let index = 1; index < path.length; index += 1) {
    const from = path[index - 1];
    const to = path[index];
    const lengthM = Math.max(MIN_LENGTH_M, distance(to.point, from.point));
    const curvature = Math.abs(wrapAngle(to.yaw - from.yaw)) / lengthM;
    if (curvature > MIN_CURVATURE) maxSpeed = Math.min(maxSpeed, Math.sqrt(LATERAL_MPS2 / curvature));
  }
  return maxSpeed;
}

/** Writes the aircraft's position and yaw on its path to `into`. */
export function writeEntryPose({ path, distance }: RunwayEntry, into: { x: number; z: number; yaw: number }): void {
  const index = stationIndexAfter(path, distance);
  const to = path[index];
  const from = path[Math.max(0, index - 1)];
  const gap = to.distance - from.distance;
  const share = gap > 0 ? Math.min(1, Math.max(0, (distance - from.distance) / gap)) : 0;
  into.x = from.point[0] + (to.point[0] - from.point[0]) * share;
  into.z = from.point[1] + (to.point[1] - from.point[1]) * share;
  into.yaw = from.yaw + wrapAngle(to.yaw - from.yaw) * share;
}

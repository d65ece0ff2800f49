import { distance, type PlanPoint } from '../../../core/plan';
import type { AircraftPose } from '../aircraft-pose';
import { stationAfter } from '../ground/route-stations';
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
const LEFT_M = 200;
const ARM = { ofWay: 0.45, minM: 25, seconds: 3 };
const STEPS = 80;
const MIN_LENGTH_M = 0.01;
const STRAIGHT = 1e-4; // rad/m
const LATERAL_MPS2 = 1.2;
const CATCH_UP_MPS = 3;

/**
 * Builds the curve by which an aircraft joins the runway's centre line. Returns null if the curve would be too sharp or
 * leave the pavement.
 */
export function buildRunwayEntry(
  { position: [x, , z], yaw, speed }: AircraftPose,
  { along, cross, length, yaw: runwayYaw, u, point }: RunwayProjection,
  surface: (point: PlanPoint) => boolean,
): RunwayEntry | null {
  if (yaw === null) return null;
  const v = speed / KMH_PER_MPS;
  const turn = Math.abs(wrapAngle(runwayYaw - yaw));
  const lead = Math.max(LEAD.minM, LEAD.seconds * v, LEAD.perOffset * Math.abs(cross), LEAD.perTurn * turn);
  const endAlong = along + lead;
  if (endAlong > length - LEFT_M) return null;

  const start: PlanPoint = [x, z];
  const end = point(endAlong);
  const way = Math.hypot(end[0] - x, end[1] - z);
  const arm = Math.min(ARM.ofWay * way, Math.max(ARM.minM, ARM.seconds * v));
  const leave: PlanPoint = [x + arm * Math.cos(yaw), z - arm * Math.sin(yaw)];
  const join: PlanPoint = [end[0] - arm * u[0], end[1] - arm * u[1]];

  const path: RunwayEntry['path'] = [];
  let maxSpeed = Infinity;
  for (let step = 0; step <= STEPS; step += 1) {
    const t = step / STEPS;
    const s = 1 - t;
    const at = (axis: 0 | 1) =>
      s ** 3 * start[axis] + 3 * s ** 2 * t * leave[axis] + 3 * s * t ** 2 * join[axis] + t ** 3 * end[axis];
    const towards = (axis: 0 | 1) =>
      s ** 2 * (leave[axis] - start[axis]) + 2 * s * t * (join[axis] - leave[axis]) + t ** 2 * (end[axis] - join[axis]);
    const place: PlanPoint = [at(0), at(1)];
    if (!surface(place)) return null;
    const facing = Math.atan2(-towards(1), towards(0));
    const before = path[step - 1];
    const moved = before ? distance(place, before.point) : 0;
    if (before) {
      const curvature = Math.abs(wrapAngle(facing - before.yaw)) / Math.max(MIN_LENGTH_M, moved);
      if (curvature > STRAIGHT) maxSpeed = Math.min(maxSpeed, Math.sqrt(LATERAL_MPS2 / curvature));
    }
    path.push({ point: place, distance: (before?.distance ?? 0) + moved, yaw: facing });
  }
  if (v > maxSpeed + CATCH_UP_MPS) return null;
  return { path, length: path[STEPS].distance, distance: 0, endAlong, maxSpeed };
}

/** Writes the aircraft's position and yaw on its path to `into`. */
export function followEntry({ path, distance }: RunwayEntry, into: { x: number; z: number; yaw: number }): void {
  const index = stationAfter(path, distance);
  const to = path[index];
  const from = path[Math.max(0, index - 1)];
  const gap = to.distance - from.distance;
  const part = gap > 0 ? Math.min(1, Math.max(0, (distance - from.distance) / gap)) : 0;
  into.x = from.point[0] + (to.point[0] - from.point[0]) * part;
  into.z = from.point[1] + (to.point[1] - from.point[1]) * part;
  into.yaw = from.yaw + wrapAngle(to.yaw - from.yaw) * part;
}

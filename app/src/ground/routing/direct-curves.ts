import { MathUtils } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance } from '../../core/plan';
import { copyGroundPose, createGroundPose, offsetPose, yawTowards } from '../vehicles/motion';
import type { MoveTest } from './search';
import { steerArc } from './steering-search';

type Leg = { length: number; turn: number };

const RADIUS_M = 48 / Math.PI; // the turning radius of the steering search
const WIDEST_TURN_RAD = 1.15 * Math.PI;
const POSE_STEP_M = 0.5;
const FIRST_LOOK_M = 5;
const SIDES = [1, -1];

const probe = createGroundPose();

/**
 * Returns a path of a bend, a straight line and another bend that ends exactly at `to`. `driveDirection` is 1 forwards
 * and −1 in reverse. Returns null if no such path is free and short enough.
 */
export function findDirectPath(
  from: GroundPose,
  to: GroundPose,
  driveDirection: number,
  maxLengthM: number,
  canMove: MoveTest,
): GroundPose[] | null {
  for (const firstSide of SIDES) {
    for (const lastSide of SIDES) {
      const legs = curveLegsBetween(from, to, driveDirection, firstSide, lastSide);
      if (!legs || legs.reduce((sum, { length }) => sum + Math.abs(length), 0) > maxLengthM) continue;
      // Most blocked paths are blocked within the first metres. This quick test finds them.
      if (!isEveryPoseFree(from, legs, FIRST_LOOK_M, ({ point, yaw }) => canMove(point, yaw))) continue;
      const poses: GroundPose[] = [];
      const recordAndTest = (pose: GroundPose) => {
        poses.push(copyGroundPose(pose));
        return canMove(pose.point, pose.yaw);
      };
      if (isEveryPoseFree(from, legs, POSE_STEP_M, recordAndTest)) return [...poses.slice(0, -1), copyGroundPose(to)];
    }
  }
  return null;
}

/**
 * Returns the three parts of a path: a bend, a straight line and another bend. A side of 1 turns the vehicle to the
 * left, and −1 to the right. Returns null if one of the bends would be much longer than a half circle.
 */
function curveLegsBetween(
  from: GroundPose,
  to: GroundPose,
  driveDirection: number,
  firstSide: number,
  lastSide: number,
): Leg[] | null {
  const firstCenter = offsetPose(from, 0, -driveDirection * firstSide * RADIUS_M).point;
  const lastCenter = offsetPose(to, 0, -driveDirection * lastSide * RADIUS_M).point;
  const across = (firstSide - lastSide) * RADIUS_M;
  const squaredStraightM = distance(firstCenter, lastCenter) ** 2 - across ** 2;
  if (squaredStraightM < 0) return null; // the bends would overlap
  const straightM = Math.sqrt(squaredStraightM);
  const straightYaw =
    yawTowards(firstCenter, lastCenter) + Math.atan2(across, straightM) + (driveDirection < 0 ? Math.PI : 0);
  const firstTurn = MathUtils.euclideanModulo(firstSide * (straightYaw - from.yaw), 2 * Math.PI);
  const lastTurn = MathUtils.euclideanModulo(lastSide * (to.yaw - straightYaw), 2 * Math.PI);
  // Also false if the turning circles overlap, because the angles are NaN then.
  const isPossible = firstTurn <= WIDEST_TURN_RAD && lastTurn <= WIDEST_TURN_RAD;
  if (!isPossible) return null;
  return [
    { length: driveDirection * firstTurn * RADIUS_M, turn: firstSide * firstTurn },
    { length: driveDirection * straightM, turn: 0 },
    { length: driveDirection * lastTurn * RADIUS_M, turn: lastSide * lastTurn },
  ];
}

function isEveryPoseFree(
  from: GroundPose,
  legs: readonly Leg[],
  stepM: number,
  isFree: (pose: GroundPose) => boolean,
): boolean {
  let start = from;
  for (const { length, turn } of legs) {
    const steps = Math.ceil(Math.abs(length) / stepM);
    for (let step = 1; step <= steps; step++) {
      if (!isFree(steerArc(start, (length * step) / steps, (turn * step) / steps, probe))) return false;
    }
    start = steerArc(start, length, turn);
  }
  return true;
}

import { MathUtils } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance, type PlanPoint } from '../../core/plan';
import { copyGroundPose, createGroundPose, offsetPose, yawTowards } from '../vehicles/motion';
import type { MoveTest } from './search';
import { steerArc } from './steering-search';

/** A part of a path with constant steering. `length` is negative in reverse. `turn` is the change of yaw. */
type Arc = { length: number; turn: number };

/** The same turning radius as in `createSteeringSearch`: 4 m of arc for each π / 12 of turn. */
const RADIUS_M = 48 / Math.PI;
const MAX_TURN_RAD = 1.15 * Math.PI;
const POSE_STEP_M = 0.5;
const COARSE_STEP_M = 5;
/** Sides to which the nose of a vehicle can turn: 1 is left, −1 is right. */
const SIDES = [1, -1];

const probe = createGroundPose();

/**
 * Returns a path of a bend, a straight line and another bend that ends exactly at `to`. `direction` is 1 forwards and −1
 * in reverse. Returns null if no such path is free and short enough.
 */
export function findDirectPath(
  from: GroundPose,
  to: GroundPose,
  direction: number,
  maxLengthM: number,
  canMove: MoveTest,
): GroundPose[] | null {
  for (const firstSide of SIDES) {
    for (const lastSide of SIDES) {
      const arcs = arcsBetween(from, to, direction, firstSide, lastSide);
      if (!arcs || lengthOf(arcs) > maxLengthM) continue;
      // Most blocked paths are already blocked at one of a few poses, so these are tested first.
      if (!canDriveAlong(from, arcs, COARSE_STEP_M, canMove)) continue;
      if (!canDriveAlong(from, arcs, POSE_STEP_M, canMove)) continue;
      const path = Array.from(posesAlong(from, arcs, POSE_STEP_M), (pose) => copyGroundPose(pose));
      return [...path.slice(0, -1), copyGroundPose(to)]; // without the rounding errors of the last pose
    }
  }
  return null;
}

const lengthOf = (arcs: readonly Arc[]): number => arcs.reduce((sum, { length }) => sum + Math.abs(length), 0);

/**
 * Returns a bend, a straight line and another bend that lead from one pose to another. Returns null if one of the bends
 * would be much longer than a half circle, or if the turning circles overlap.
 */
function arcsBetween(
  from: GroundPose,
  to: GroundPose,
  direction: number,
  firstSide: number,
  lastSide: number,
): Arc[] | null {
  const firstCenter = turningCenter(from, firstSide, direction);
  const lastCenter = turningCenter(to, lastSide, direction);
  const straight = tangentBetween(firstCenter, lastCenter, firstSide, lastSide);
  if (!straight) return null;
  const yawOnStraight = straight.yaw + (direction < 0 ? Math.PI : 0);
  const firstTurn = turnToSide(firstSide, from.yaw, yawOnStraight);
  const lastTurn = turnToSide(lastSide, yawOnStraight, to.yaw);
  if (firstTurn > MAX_TURN_RAD || lastTurn > MAX_TURN_RAD) return null;
  return [
    { length: direction * firstTurn * RADIUS_M, turn: firstSide * firstTurn },
    { length: direction * straight.lengthM, turn: 0 },
    { length: direction * lastTurn * RADIUS_M, turn: lastSide * lastTurn },
  ];
}

/** Returns how far a vehicle must turn to a side to change its yaw, from 0 to 2π. */
const turnToSide = (side: number, fromYaw: number, toYaw: number): number =>
  MathUtils.euclideanModulo(side * (toYaw - fromYaw), 2 * Math.PI);

/** Returns the centre of the circle on which a vehicle drives while its nose turns to a side. */
const turningCenter = (pose: GroundPose, side: number, direction: number): PlanPoint =>
  offsetPose(pose, 0, -direction * side * RADIUS_M).point;

/** Returns the line that touches both turning circles, or null if the circles overlap. */
function tangentBetween(firstCenter: PlanPoint, lastCenter: PlanPoint, firstSide: number, lastSide: number) {
  // How far the centres lie apart at right angles to the line. 0 if both circles are on the same side of the line.
  const apartM = (firstSide - lastSide) * RADIUS_M;
  const squaredLengthM = distance(firstCenter, lastCenter) ** 2 - apartM ** 2;
  if (squaredLengthM < 0) return null;
  const lengthM = Math.sqrt(squaredLengthM);
  return { lengthM, yaw: yawTowards(firstCenter, lastCenter) + Math.atan2(apartM, lengthM) };
}

function canDriveAlong(from: GroundPose, arcs: readonly Arc[], stepM: number, canMove: MoveTest): boolean {
  for (const { point, yaw } of posesAlong(from, arcs, stepM)) if (!canMove(point, yaw)) return false;
  return true;
}

/** Yields the poses of a vehicle that drives along the arcs. Each pose overwrites the one before. */
function* posesAlong(from: GroundPose, arcs: readonly Arc[], stepM: number): Generator<GroundPose> {
  let start = from;
  for (const { length, turn } of arcs) {
    const steps = Math.ceil(Math.abs(length) / stepM);
    for (let step = 1; step <= steps; step++)
      yield steerArc(start, (length * step) / steps, (turn * step) / steps, probe);
    start = steerArc(start, length, turn);
  }
}

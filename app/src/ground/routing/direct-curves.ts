import { MathUtils } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance, type PlanPoint } from '../../core/plan';
import { copyGroundPose, createGroundPose, offsetPose, yawTowards } from '../vehicles/motion';
import type { MoveTest } from './search';
import { steerArc } from './steering-search';

/**
 * A bend or a straight line. `length` is negative if the vehicle drives it in reverse. `turn` is the change of yaw, and
 * positive to the left.
 */
type Segment = { length: number; turn: number };

/** The same turning radius as in `createSteeringSearch`: 4 m of arc for each π / 12 of turn. */
const RADIUS_M = 48 / Math.PI;
const MAX_TURN_RAD = 1.15 * Math.PI;
const POSE_STEP_M = 0.5;
const COARSE_STEP_M = 5;
const LEFT = 1;
const RIGHT = -1;
/** Side to which the nose of a vehicle turns. */
type Side = typeof LEFT | typeof RIGHT;
const SIDES: readonly Side[] = [LEFT, RIGHT];

const probe = createGroundPose();

/**
 * Returns a path of a bend, a straight line and another bend that ends exactly at `to`. `direction` is 1 forwards and
 * −1 in reverse. Returns null if no such path is free and short enough.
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
      const segments = segmentsBetween(from, to, direction, firstSide, lastSide);
      if (!segments || lengthOf(segments) > maxLengthM) continue;
      // A coarse test with few poses comes first. It is fast, and already finds most blocked paths.
      if (!canDriveAlong(from, segments, COARSE_STEP_M, canMove)) continue;
      if (!canDriveAlong(from, segments, POSE_STEP_M, canMove)) continue;
      const path = Array.from(posesAlong(from, segments, POSE_STEP_M), (pose) => copyGroundPose(pose));
      return [...path.slice(0, -1), copyGroundPose(to)]; // without the rounding errors of the last pose
    }
  }
  return null;
}

const lengthOf = (segments: readonly Segment[]): number =>
  segments.reduce((sum, { length }) => sum + Math.abs(length), 0);

/**
 * Returns a bend, a straight line and another bend that lead from one pose to another. Returns null if one of the bends
 * would be much longer than a half circle, or if the turning circles overlap.
 */
function segmentsBetween(
  from: GroundPose,
  to: GroundPose,
  direction: number,
  firstSide: Side,
  lastSide: Side,
): Segment[] | null {
  const firstCenter = turningCenter(from, firstSide, direction);
  const lastCenter = turningCenter(to, lastSide, direction);
  const straight = straightLineBetween(firstCenter, lastCenter, firstSide, lastSide);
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

/**
 * Returns the angle by which a vehicle must turn to a side to get from one yaw to the other. The angle is at least 0
 * and less than 2π.
 */
const turnToSide = (side: Side, fromYaw: number, toYaw: number): number =>
  MathUtils.euclideanModulo(side * (toYaw - fromYaw), 2 * Math.PI);

/** Returns the centre of the circle on which a vehicle drives while its nose turns to a side. */
function turningCenter(pose: GroundPose, side: Side, direction: number): PlanPoint {
  const metresToLeft = side * direction * RADIUS_M; // in reverse, the nose turns away from the centre
  return offsetPose(pose, 0, -metresToLeft).point;
}

/**
 * Returns the straight line on which a vehicle drives from the first turning circle to the last one. Returns null if
 * there is no such line, because the circles overlap.
 */
function straightLineBetween(firstCenter: PlanPoint, lastCenter: PlanPoint, firstSide: Side, lastSide: Side) {
  const centersApartM = distance(firstCenter, lastCenter);
  const yawBetweenCenters = yawTowards(firstCenter, lastCenter);
  // If the vehicle turns to the same side on both circles, its line is parallel to the line between the centres.
  if (firstSide === lastSide) return { lengthM: centersApartM, yaw: yawBetweenCenters };
  // Otherwise it crosses from one side of the circles to the other, and thereby moves sideways by two radii.
  const sidewaysM = 2 * RADIUS_M;
  if (centersApartM < sidewaysM) return null;
  const lengthM = Math.sqrt(centersApartM ** 2 - sidewaysM ** 2);
  return { lengthM, yaw: yawBetweenCenters + firstSide * Math.atan2(sidewaysM, lengthM) };
}

function canDriveAlong(from: GroundPose, segments: readonly Segment[], stepM: number, canMove: MoveTest): boolean {
  for (const { point, yaw } of posesAlong(from, segments, stepM)) if (!canMove(point, yaw)) return false;
  return true;
}

/** Yields the poses of a vehicle that drives along the segments. Each pose overwrites the one before. */
function* posesAlong(from: GroundPose, segments: readonly Segment[], stepM: number): Generator<GroundPose> {
  let start = from;
  for (const { length, turn } of segments) {
    const steps = Math.ceil(Math.abs(length) / stepM);
    for (let step = 1; step <= steps; step++)
      yield steerArc(start, (length * step) / steps, (turn * step) / steps, probe);
    start = steerArc(start, length, turn);
  }
}

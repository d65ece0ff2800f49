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

/** The side to which the nose of a vehicle turns in a bend. */
type Side = 'left' | 'right';
type Bends = { first: Side; last: Side };
const BENDS: readonly Bends[] = [
  { first: 'left', last: 'left' },
  { first: 'left', last: 'right' },
  { first: 'right', last: 'left' },
  { first: 'right', last: 'right' },
];

/** The same turning radius as in `createSteeringSearch`: 4 m of arc for each π / 12 of turn. */
const RADIUS_M = 48 / Math.PI;
const MAX_TURN_RAD = 1.15 * Math.PI;
const POSE_STEP_M = 0.5;
const COARSE_STEP_M = 5;

const reusedPose = createGroundPose();

type DirectPathOptions = { isReversing: boolean; maxLengthM: number; canMove: MoveTest };

/**
 * Returns a path of a bend, a straight line and another bend that ends exactly at `to`. Returns null if no such path is
 * free and short enough.
 */
export function findDirectPath(
  from: GroundPose,
  to: GroundPose,
  { isReversing, maxLengthM, canMove }: DirectPathOptions,
): GroundPose[] | null {
  for (const bends of BENDS) {
    const segments = connectWithBends(from, to, bends, isReversing);
    if (!segments || lengthOf(segments) > maxLengthM) continue;
    // A coarse test with few poses comes first. It is fast, and already finds most blocked paths.
    if (!canDriveAlong(from, segments, COARSE_STEP_M, canMove)) continue;
    if (!canDriveAlong(from, segments, POSE_STEP_M, canMove)) continue;
    const path = Array.from(posesAlong(from, segments, POSE_STEP_M), (pose) => copyGroundPose(pose));
    return [...path.slice(0, -1), copyGroundPose(to)]; // without the rounding errors of the last pose
  }
  return null;
}

const lengthOf = (segments: readonly Segment[]): number =>
  segments.reduce((sum, { length }) => sum + Math.abs(length), 0);

/**
 * Connects two poses with a bend, a straight line and another bend. Returns null if one of the bends would be much
 * longer than a half circle, or if the turning circles overlap.
 */
function connectWithBends(from: GroundPose, to: GroundPose, bends: Bends, isReversing: boolean): Segment[] | null {
  const firstCenter = turningCenter(from, bends.first, isReversing);
  const lastCenter = turningCenter(to, bends.last, isReversing);
  const straight = tangentOfTurningCircles(firstCenter, lastCenter, bends);
  if (!straight) return null;

  const yawOnStraight = isReversing ? straight.yaw + Math.PI : straight.yaw;
  const firstAngle = angleTurnedTowards(bends.first, from.yaw, yawOnStraight);
  const lastAngle = angleTurnedTowards(bends.last, yawOnStraight, to.yaw);
  if (firstAngle > MAX_TURN_RAD || lastAngle > MAX_TURN_RAD) return null;

  const signedLength = (metres: number) => (isReversing ? -metres : metres);
  return [
    { length: signedLength(firstAngle * RADIUS_M), turn: signedTurn(firstAngle, bends.first) },
    { length: signedLength(straight.lengthM), turn: 0 },
    { length: signedLength(lastAngle * RADIUS_M), turn: signedTurn(lastAngle, bends.last) },
  ];
}

/** Returns the change of yaw in a turn by `angle` to a side. Yaw grows to the left. */
const signedTurn = (angle: number, side: Side): number => (side === 'left' ? angle : -angle);

/** Returns the angle by which a vehicle must turn to a side to get from one yaw to the other: from 0 to 2π. */
const angleTurnedTowards = (side: Side, fromYaw: number, toYaw: number): number =>
  MathUtils.euclideanModulo(signedTurn(toYaw - fromYaw, side), 2 * Math.PI);

/** Returns the centre of the circle on which a vehicle drives while its nose turns to a side. */
function turningCenter(pose: GroundPose, noseTurnsTo: Side, isReversing: boolean): PlanPoint {
  // Forwards, the nose turns towards the centre. In reverse, it turns away from the centre.
  const isCenterOnRight = isReversing ? noseTurnsTo === 'left' : noseTurnsTo === 'right';
  const metresToRight = isCenterOnRight ? RADIUS_M : -RADIUS_M;
  return offsetPose(pose, 0, metresToRight).point;
}

/**
 * Returns the straight line on which a vehicle drives from its first turning circle to its last one: a tangent of both
 * circles. Returns null if there is none, because the circles overlap.
 */
function tangentOfTurningCircles(firstCenter: PlanPoint, lastCenter: PlanPoint, bends: Bends) {
  const centersApartM = distance(firstCenter, lastCenter);
  const yawBetweenCenters = yawTowards(firstCenter, lastCenter);
  const isOuterTangent = bends.first === bends.last; // parallel to the line between the centres
  if (isOuterTangent) return { lengthM: centersApartM, yaw: yawBetweenCenters };

  // One centre lies one radius to the left of the inner tangent, and the other one radius to its right. So the line
  // between the centres is the hypotenuse of a right triangle. Its other sides are the tangent and two radii.
  const bothRadiiM = 2 * RADIUS_M;
  if (centersApartM < bothRadiiM) return null;
  const lengthM = Math.sqrt(centersApartM ** 2 - bothRadiiM ** 2);
  const angleFromCenterLine = Math.atan2(bothRadiiM, lengthM);
  return { lengthM, yaw: yawBetweenCenters + signedTurn(angleFromCenterLine, bends.first) };
}

function canDriveAlong(from: GroundPose, segments: readonly Segment[], stepM: number, canMove: MoveTest): boolean {
  for (const { point, yaw } of posesAlong(from, segments, stepM)) if (!canMove(point, yaw)) return false;
  return true;
}

/** Yields the poses of a vehicle that drives along the segments. Each pose overwrites the one before. */
function* posesAlong(from: GroundPose, segments: readonly Segment[], stepM: number): Generator<GroundPose> {
  let segmentStart = from;
  for (const { length, turn } of segments) {
    const steps = Math.ceil(Math.abs(length) / stepM);
    for (let step = 1; step <= steps; step++) {
      yield steerArc(segmentStart, (length * step) / steps, (turn * step) / steps, reusedPose);
    }
    segmentStart = steerArc(segmentStart, length, turn);
  }
}

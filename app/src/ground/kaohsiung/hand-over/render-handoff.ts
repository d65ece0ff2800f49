import { type AircraftPose, planDistance } from '../../../aircraft/motion/aircraft-pose';
import type { GroundPose } from '../../../aircraft/motion/ground/pushback-crew';
import { isNumber, KMH_PER_MPS, wrapAngle } from '../../../aircraft/motion/motion-units';
import type { Footprint } from '../../../aircraft/placement/footprints';
import type { PlanPoint } from '../../../core/plan';
import { offsetPose } from '../../vehicles/motion';
import type { KaohsiungPoseClearance } from '../layout/pose-clearance';
import { CLEARANCE_STEP_M } from '../routes/type-planners';
import { type GroundState, isScenePoint, type SimulatableMovement } from './observed-ground';
import { pointOf } from './pushback-joins';

type Clear = KaohsiungPoseClearance['clear'];

export const SAME_POSE = { placeM: 0.01, yaw: 0.01 };
/** Time for which the page predicts the position of an aircraft after its last report. */
const PREDICTED_S = 14;
/** How far a predicted position may lie beside the straight line, and beyond the farthest point that can be reached. */
const PREDICTION_TOLERANCE_M = { aside: 0.02, beyond: 0.02 };
const STOPPED_KMH = 0.001;
/** Maximum distance between the reported position of an aircraft and the centre line on which it is drawn. */
const MAX_FROM_CENTRE_LINE_M = 12;

export const isSameYaw = (one: number, other: number): boolean => Math.abs(wrapAngle(one - other)) <= SAME_POSE.yaw;

/** Like `clear`, but returns false if the test throws an error. */
export function isKnownToBeClear(clear: Clear, ...pose: Parameters<Clear>): boolean {
  try {
    return clear(...pose);
  } catch (cause) {
    console.warn('A place on the ground could not be tested', cause);
    return false;
  }
}

/**
 * Returns the pose from which the simulation continues: the one at which the aircraft is drawn now. Returns null if the
 * aircraft cannot have come there since its last report.
 */
export function resolveRenderHandoff(
  movement: SimulatableMovement,
  drawn: AircraftPose | null | undefined,
  clear: Clear,
  occupied: readonly Footprint[],
): GroundState | null {
  const { model, observedAt, sourceState: reported } = movement;
  if (!drawn?.ground || !isScenePoint(drawn.position) || !isNumber(drawn.yaw) || !isNumber(drawn.speed)) return null;
  if (Math.abs(drawn.position[1] - reported.position[1]) > SAME_POSE.placeM) return null;

  const start: GroundState = { position: [...drawn.position], yaw: drawn.yaw, speed: 0, ground: true };
  const isAtReportedPose =
    isDrawnFromLastReport(drawn, observedAt) && isCloseEnoughToReport(start, reported, Boolean(drawn.groundGuided));
  const canHaveComeThere =
    isAtReportedPose || (isDrawnFromPrediction(drawn) && canHaveMovedStraightTo(start, movement, clear, occupied));
  if (!canHaveComeThere) return null;
  return isKnownToBeClear(clear, model, pointOf(start), start.yaw, occupied) ? start : null;
}

/** Whether an aircraft stands where its last report places it. */
function isDrawnFromLastReport({ lastObserved, time: drawnTime, speed }: AircraftPose, observedAt: number): boolean {
  const isLastKnownPose = Boolean(lastObserved) && drawnTime === observedAt;
  return isLastKnownPose && speed === 0;
}

/** Whether the page has moved an aircraft on after its last report, and the aircraft now waits for the next one. */
function isDrawnFromPrediction({ waiting, predicted, speed }: AircraftPose): boolean {
  const isWaitingAfterPrediction = Boolean(waiting && predicted);
  return isWaitingAfterPrediction && Math.abs(speed) <= STOPPED_KMH;
}

/**
 * Whether an aircraft that was reported at one pose may be drawn at another. Usually both are the same. Taxiing
 * aircraft are moved to the centre line of their taxiway, which may be some metres away and have another direction.
 */
function isCloseEnoughToReport(pose: GroundState, reported: GroundState, wasMovedToCentreLine: boolean): boolean {
  const metresFromReport = planDistance(reported.position, pose.position);
  if (wasMovedToCentreLine) return metresFromReport <= maxPredictedMetres(reported) + MAX_FROM_CENTRE_LINE_M;
  return metresFromReport <= SAME_POSE.placeM && isSameYaw(pose.yaw, reported.yaw);
}

/** Returns how far the page may have moved the aircraft after its last report. */
const maxPredictedMetres = (reported: GroundState): number => (reported.speed / KMH_PER_MPS) * PREDICTED_S;

/**
 * Whether an aircraft can have moved to a pose on a straight line since its last report. It must have kept the
 * direction in which it was moving then (backwards for a pushback), and the ground in between must be free.
 */
function canHaveMovedStraightTo(
  pose: GroundState,
  { model, mode, sourceState: reported }: SimulatableMovement,
  clear: Clear,
  occupied: readonly Footprint[],
): boolean {
  if (!isSameYaw(pose.yaw, reported.yaw)) return false;
  const reportedPose: GroundPose = { point: pointOf(reported), yaw: reported.yaw };
  const { metresAhead, metresAside } = measureOffset(reportedPose, pointOf(pose));
  const isReversing = mode === 'departure';
  const metresMoved = isReversing ? -metresAhead : metresAhead;
  const maxMetresMoved = maxPredictedMetres(reported) + PREDICTION_TOLERANCE_M.beyond;
  const isWithinReach = metresMoved >= -SAME_POSE.placeM && metresMoved <= maxMetresMoved;
  if (!isWithinReach || metresAside > PREDICTION_TOLERANCE_M.aside) return false;

  for (let metres = 0; metres < metresMoved; metres += CLEARANCE_STEP_M) {
    const { point } = offsetPose(reportedPose, isReversing ? -metres : metres);
    if (!isKnownToBeClear(clear, model, point, reported.yaw, occupied)) return false;
  }
  return true;
}

/** Returns how far a point lies ahead of a pose, and how far to its left or right. */
function measureOffset({ point: [fromX, fromZ], yaw }: GroundPose, [x, z]: PlanPoint) {
  const dx = x - fromX;
  const dz = z - fromZ;
  return {
    metresAhead: dx * Math.cos(yaw) - dz * Math.sin(yaw),
    metresAside: Math.abs(dx * Math.sin(yaw) + dz * Math.cos(yaw)),
  };
}

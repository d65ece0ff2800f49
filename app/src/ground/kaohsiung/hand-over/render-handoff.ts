import { type AircraftPose, planDistance } from '../../../aircraft/motion/aircraft-pose';
import type { GroundPose } from '../../../aircraft/motion/ground/pushback-crew';
import { isNumber, KMH_PER_MPS, wrapAngle } from '../../../aircraft/motion/motion-units';
import type { Footprint } from '../../../aircraft/placement/footprints';
import { metresAheadOf, metresRightOf, offsetPose } from '../../vehicles/motion';
import type { KaohsiungPoseClearance } from '../layout/pose-clearance';
import { CLEARANCE_STEP_M } from '../routes/type-planners';
import { type GroundState, isScenePoint, type SimulatableMovement } from './observed-ground';
import { pointOf } from './pushback-joins';

type ClearTest = KaohsiungPoseClearance['clear'];

export const SAME_POSE = { placeM: 0.01, yaw: 0.01 };
/** Time for which the page predicts the position of an aircraft after its last report. */
const PREDICTED_S = 14;
/**
 * Tolerances for a predicted position. `aside`: distance from the line on which the aircraft was moving. `beyond`:
 * distance past the farthest point that it can have reached.
 */
const PREDICTION_TOLERANCE_M = { aside: 0.02, beyond: 0.02 };
const STOPPED_KMH = 0.001;
/** Maximum distance between the reported position of an aircraft and the centre line on which it is drawn. */
const MAX_FROM_CENTRE_LINE_M = 12;

export const isSameYaw = (one: number, other: number): boolean => Math.abs(wrapAngle(one - other)) <= SAME_POSE.yaw;

/** Like `isClear`, but returns false if the test throws an error. */
export function isKnownToBeClear(isClear: ClearTest, ...pose: Parameters<ClearTest>): boolean {
  try {
    return isClear(...pose);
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
  isClear: ClearTest,
  occupied: readonly Footprint[],
): GroundState | null {
  const { model, observedAt, sourceState: reported } = movement;
  if (!drawn?.ground || !isScenePoint(drawn.position) || !isNumber(drawn.yaw) || !isNumber(drawn.speed)) return null;
  if (Math.abs(drawn.position[1] - reported.position[1]) > SAME_POSE.placeM) return null;

  const start: GroundState = { position: [...drawn.position], yaw: drawn.yaw, speed: 0, ground: true };
  const isAtReport =
    isStandingAtLastReport(drawn, observedAt) && isNearReport(start, reported, Boolean(drawn.groundGuided));
  const isAtPrediction = isDrawnFromPrediction(drawn) && canHaveMovedStraightTo(start, movement, isClear, occupied);
  if (!isAtReport && !isAtPrediction) return null;
  return isKnownToBeClear(isClear, model, pointOf(start), start.yaw, occupied) ? start : null;
}

/** Whether an aircraft stands where its last report places it. */
function isStandingAtLastReport(drawn: AircraftPose, observedAt: number): boolean {
  const isReportedPose = Boolean(drawn.lastObserved) && drawn.time === observedAt;
  return isReportedPose && drawn.speed === 0;
}

/** Whether an aircraft is drawn at the reported pose, or near it on the centre line of a taxiway. */
function isNearReport(pose: GroundState, reported: GroundState, wasMovedToCentreLine: boolean): boolean {
  const metresFromReport = planDistance(reported.position, pose.position);
  if (wasMovedToCentreLine) {
    // The aircraft may also have been moved ahead along the centre line, to its predicted place. Its yaw is not
    // compared, because the centre line can lead in another direction than the reported one.
    const maxMetresFromReport = MAX_FROM_CENTRE_LINE_M + maxPredictedMetres(reported);
    return metresFromReport <= maxMetresFromReport;
  }
  return metresFromReport <= SAME_POSE.placeM && isSameYaw(pose.yaw, reported.yaw);
}

/** Whether the page has moved an aircraft on after its last report, and the aircraft now waits for the next one. */
function isDrawnFromPrediction({ waiting, predicted, speed }: AircraftPose): boolean {
  const isWaitingAfterPrediction = Boolean(waiting && predicted);
  return isWaitingAfterPrediction && Math.abs(speed) <= STOPPED_KMH;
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
  isClear: ClearTest,
  occupied: readonly Footprint[],
): boolean {
  const from: GroundPose = { point: pointOf(reported), yaw: reported.yaw };
  const isReversing = mode === 'departure';
  const metresAhead = metresAheadOf(from, pointOf(pose));
  const metresMoved = isReversing ? -metresAhead : metresAhead;
  const maxMetresMoved = maxPredictedMetres(reported) + PREDICTION_TOLERANCE_M.beyond;
  const isWithinReach = metresMoved >= -SAME_POSE.placeM && metresMoved <= maxMetresMoved;
  const isOnLine = Math.abs(metresRightOf(from, pointOf(pose))) <= PREDICTION_TOLERANCE_M.aside;
  if (!isWithinReach || !isOnLine || !isSameYaw(pose.yaw, reported.yaw)) return false;

  for (let metres = 0; metres < metresMoved; metres += CLEARANCE_STEP_M) {
    const { point } = offsetPose(from, isReversing ? -metres : metres);
    if (!isKnownToBeClear(isClear, model, point, reported.yaw, occupied)) return false;
  }
  return true;
}

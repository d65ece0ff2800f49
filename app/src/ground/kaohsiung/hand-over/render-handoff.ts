import { type AircraftPose, planDistance } from '../../../aircraft/motion/aircraft-pose';
import { isNumber, KMH_PER_MPS, wrapAngle } from '../../../aircraft/motion/motion-units';
import type { Footprint } from '../../../aircraft/placement/footprints';
import type { KaohsiungPoseClearance } from '../layout/pose-clearance';
import { CLEARANCE_STEP_M } from '../routes/type-planners';
import { type EligibleGround, type GroundState, isScenePoint } from './observed-ground';
import { pointOf } from './pushback-joins';

type Clear = KaohsiungPoseClearance['clear'];

export const SAME_POSE = { placeM: 0.01, yaw: 0.01 };
/** Time for which the page predicts the position of an aircraft after its last report. */
const PREDICTED_S = 14;
const OFF_LINE_M = 0.02;
const STOPPED_KMH = 0.001;
/** Maximum distance between the reported position of an aircraft and the centre line on which it is drawn. */
const BESIDE_TRACK_M = 12;

export const isSameYaw = (one: number, other: number): boolean => Math.abs(wrapAngle(one - other)) <= SAME_POSE.yaw;

/** Like `clear`, but returns false if the test throws an error. */
export function isSurelyClear(clear: Clear, ...pose: Parameters<Clear>): boolean {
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
  { model, mode, observedAt, sourceState: reported }: EligibleGround,
  drawn: AircraftPose | null | undefined,
  clear: Clear,
  occupied: readonly Footprint[],
): GroundState | null {
  if (!drawn?.ground || !isScenePoint(drawn.position) || !isNumber(drawn.yaw) || !isNumber(drawn.speed)) return null;
  if (Math.abs(drawn.position[1] - reported.position[1]) > SAME_POSE.placeM) return null;
  const drawnStart: GroundState = { position: [...drawn.position], yaw: drawn.yaw, speed: 0, ground: true };
  const away = planDistance(reported.position, drawnStart.position);
  const maxPredictedM = (reported.speed / KMH_PER_MPS) * PREDICTED_S;
  const facesAsReported = isSameYaw(drawnStart.yaw, reported.yaw);
  const isFrozen = drawn.lastObserved && drawn.time === observedAt && drawn.speed === 0;

  /** Whether the aircraft waits straight ahead of its reported position, with free ground in between. */
  function isDrawnStraightAheadOfReportedPose(): boolean {
    const waitsAtPredictedPlace = drawn?.waiting && drawn.predicted && Math.abs(drawn.speed) <= STOPPED_KMH;
    if (!waitsAtPredictedPlace || !facesAsReported) return false;
    const driveDirection = mode === 'departure' ? -1 : 1; // departures are pushed back
    const [reportedX, reportedZ] = pointOf(reported);
    const [ux, uz] = [driveDirection * Math.cos(reported.yaw), -driveDirection * Math.sin(reported.yaw)];
    const [dx, dz] = [drawnStart.position[0] - reportedX, drawnStart.position[2] - reportedZ];
    const metresAhead = dx * ux + dz * uz;
    const metresAside = Math.abs(dx * uz - dz * ux);
    const isWithinReach = metresAhead >= -SAME_POSE.placeM && metresAhead <= maxPredictedM + OFF_LINE_M;
    const isOnLine = metresAside <= OFF_LINE_M;
    if (!isWithinReach || !isOnLine) return false;
    for (let metres = 0; metres < metresAhead; metres += CLEARANCE_STEP_M) {
      const pointOnLine = [reportedX + ux * metres, reportedZ + uz * metres] as const;
      if (!isSurelyClear(clear, model, pointOnLine, reported.yaw, occupied)) return false;
    }
    return true;
  }

  const isAtReport = isFrozen && away <= SAME_POSE.placeM && facesAsReported;
  // The aircraft may be drawn beside its reported position, because the page keeps aircraft on the centre lines of the
  // taxiways.
  const wasGuided = isFrozen && drawn.groundGuided && away <= maxPredictedM + BESIDE_TRACK_M;
  if (!isAtReport && !wasGuided && !isDrawnStraightAheadOfReportedPose()) return null;
  return isSurelyClear(clear, model, pointOf(drawnStart), drawnStart.yaw, occupied) ? drawnStart : null;
}

import type { AircraftPose } from '../../aircraft/motion/aircraft-pose';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import {
  offsetShareFromSpeedDifference,
  remainingOffsetShare,
  speedFadingTime,
} from '../../aircraft/motion/track/join-curve';
import type { PlanPoint } from '../../core/plan';

/** Moves an aircraft on the ground smoothly to its track, after a new report has changed the track. */
export type TrackCorrection = {
  /** Time of the report that changed the track. */
  reportedAt: number;
  startedAt: number;
  /** False if the track is so far away that the aircraft would cut across too much of the airfield. */
  isTrackNear: boolean;
  /** Position and yaw of the drawn aircraft minus those on its track. They fade to 0 within `positionFadeS` seconds. */
  positionOffset: PlanPoint;
  yawOffset: number;
  positionFadeS: number;
  /** Velocity of the drawn aircraft minus that on its track, m/s. It fades to 0 within `velocityFadeS` seconds. */
  velocityOffset: PlanPoint;
  velocityFadeS: number;
};
type DrawnPose = { position: readonly number[]; yaw: number };

/** Maximum distance to the track for a smooth correction. */
const MAX_OFFSET_M = 60;
const MIN_DURATION_S = 4;
/**
 * The distance between the aircraft and its track shrinks along an S-curve, whose greatest slope is `peakSlope`.
 * `maxMps` is the maximum speed that this adds to the aircraft's own, m/s.
 */
const BLEND = { peakSlope: 1.875, maxMps: 4 };

/**
 * Starts a smooth correction. Call it when a new report changes the track of an aircraft that was moved by prediction
 * until then. `lastDrawn` is the pose in the last frame, which was `secondsSinceDrawn` ago. Velocities are in m/s.
 */
export function startTrackCorrection(
  reportedAt: number,
  poseOnTrack: AircraftPose,
  lastDrawn: DrawnPose,
  {
    secondsSinceDrawn,
    drawnVelocity,
    trackVelocity,
  }: { secondsSinceDrawn: number; drawnVelocity: PlanPoint; trackVelocity: PlanPoint },
): TrackCorrection {
  const { position, yaw, time } = poseOnTrack;
  const drawnX = lastDrawn.position[0] + drawnVelocity[0] * secondsSinceDrawn;
  const drawnZ = lastDrawn.position[2] + drawnVelocity[1] * secondsSinceDrawn;
  const positionOffset: PlanPoint = [drawnX - position[0], drawnZ - position[2]];
  const offsetM = Math.hypot(...positionOffset);

  // An aircraft that is faster than its track takes the track's speed at once. Otherwise it would overshoot a turn-off.
  const isSlowerThanTrack = Math.hypot(...drawnVelocity) < Math.hypot(...trackVelocity);
  const velocityOffset: PlanPoint = isSlowerThanTrack
    ? [drawnVelocity[0] - trackVelocity[0], drawnVelocity[1] - trackVelocity[1]]
    : [0, 0];
  return {
    reportedAt,
    startedAt: time,
    isTrackNear: offsetM <= MAX_OFFSET_M,
    positionOffset,
    yawOffset: wrapAngle(lastDrawn.yaw - (yaw ?? lastDrawn.yaw)),
    positionFadeS: Math.max(MIN_DURATION_S, (BLEND.peakSlope * offsetM) / BLEND.maxMps),
    velocityOffset,
    velocityFadeS: speedFadingTime(Math.hypot(...velocityOffset)),
  };
}

/**
 * Moves a pose from the track to where the aircraft is drawn. For some seconds after the start of a correction, the
 * aircraft is still off its track: its initial offset shrinks, and it catches up the distance by which it fell behind
 * while it was slower than the track.
 */
export function applyTrackCorrection(
  { startedAt, positionFadeS, positionOffset, yawOffset, velocityOffset, velocityFadeS }: TrackCorrection,
  poseOnTrack: AircraftPose,
): void {
  const { position, time } = poseOnTrack;
  const elapsedS = time - startedAt;
  const remainingShare = remainingOffsetShare(elapsedS / positionFadeS);
  // How far the aircraft is behind its track, in metres per m/s of `velocityOffset`. Back to 0 after `velocityFadeS`.
  const metresBehindPerMps = velocityFadeS * offsetShareFromSpeedDifference(elapsedS / velocityFadeS);
  position[0] += positionOffset[0] * remainingShare + velocityOffset[0] * metresBehindPerMps;
  position[2] += positionOffset[1] * remainingShare + velocityOffset[1] * metresBehindPerMps;
  if (poseOnTrack.yaw !== null) poseOnTrack.yaw += yawOffset * remainingShare;
}

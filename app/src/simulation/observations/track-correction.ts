import type { AircraftPose } from '../../aircraft/motion/aircraft-pose';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { offsetOfFadingSpeed, remainingOffsetShare, settlingTime } from '../../aircraft/motion/track/join-curve';
import type { PlanPoint } from '../../core/plan';

/**
 * Moves an aircraft on the ground smoothly to its track after a new report has changed that track. Holds the offset
 * from the track to the position on the screen, which shrinks to 0 within some seconds.
 */
export type TrackCorrection = {
  /** Time of the report that changed the track. */
  reportedAt: number;
  startedAt: number;
  /** Seconds until the offset is gone. 0 if the track is too far away for a smooth correction. */
  durationS: number;
  offset: PlanPoint;
  yawOffset: number;
  /** Velocity of the drawn aircraft relative to its track, m/s, and the seconds in which it fades. */
  relativeVelocity: PlanPoint;
  velocityFadeS: number;
};
type DrawnPose = { position: readonly number[]; yaw: number };

/** Longest distance to the track. From further away, the aircraft would cut across too much of the airfield. */
const MAX_OFFSET_M = 60;
const MIN_DURATION_S = 4;
/** Greatest slope of the curve by which the offset shrinks, and the maximum speed that this may add, m/s. */
const BLEND = { peakSlope: 1.875, maxMps: 4 };

export const createTrackCorrection = (): TrackCorrection => ({
  reportedAt: Number.NaN,
  startedAt: 0,
  durationS: 0,
  offset: [0, 0],
  yawOffset: 0,
  relativeVelocity: [0, 0],
  velocityFadeS: 1,
});

/**
 * Starts a correction after a gap in the reports, when an aircraft has rolled on by estimate and a new report changes
 * its track. `lastDrawn` is the pose of the last frame, `secondsSinceDrawn` ago. Velocities in m/s.
 */
export function startTrackCorrection(
  correction: TrackCorrection,
  poseOnTrack: AircraftPose,
  lastDrawn: DrawnPose,
  {
    secondsSinceDrawn,
    drawnVelocity,
    trackVelocity,
  }: { secondsSinceDrawn: number; drawnVelocity: PlanPoint; trackVelocity: PlanPoint },
): void {
  const { position, yaw, time } = poseOnTrack;
  correction.startedAt = time;
  correction.yawOffset = wrapAngle(lastDrawn.yaw - (yaw ?? lastDrawn.yaw));
  const drawnX = lastDrawn.position[0] + drawnVelocity[0] * secondsSinceDrawn;
  const drawnZ = lastDrawn.position[2] + drawnVelocity[1] * secondsSinceDrawn;
  correction.offset = [drawnX - position[0], drawnZ - position[2]];
  const offsetM = Math.hypot(...correction.offset);
  const smoothDurationS = Math.max(MIN_DURATION_S, (BLEND.peakSlope * offsetM) / BLEND.maxMps);
  correction.durationS = offsetM > MAX_OFFSET_M ? 0 : smoothDurationS;

  // An aircraft that is faster than its track takes the track's speed at once. Otherwise it would overshoot a turn-off.
  const isSlowerThanTrack = Math.hypot(...drawnVelocity) < Math.hypot(...trackVelocity);
  correction.relativeVelocity = isSlowerThanTrack
    ? [drawnVelocity[0] - trackVelocity[0], drawnVelocity[1] - trackVelocity[1]]
    : [0, 0];
  correction.velocityFadeS = settlingTime(Math.hypot(...correction.relativeVelocity));
}

/** Moves a pose on the track by the offset that remains at the time of that pose. */
export function applyTrackCorrection(
  { startedAt, durationS, offset, yawOffset, relativeVelocity, velocityFadeS }: TrackCorrection,
  poseOnTrack: AircraftPose,
): void {
  const { position, time } = poseOnTrack;
  const elapsedS = time - startedAt;
  const offsetShare = remainingOffsetShare(elapsedS / durationS);
  // The fading velocity covers as much as the full velocity in this shorter time.
  const secondsAtFullVelocity = velocityFadeS * offsetOfFadingSpeed(elapsedS / velocityFadeS);
  position[0] += offset[0] * offsetShare + relativeVelocity[0] * secondsAtFullVelocity;
  position[2] += offset[1] * offsetShare + relativeVelocity[1] * secondsAtFullVelocity;
  if (poseOnTrack.yaw !== null) poseOnTrack.yaw += yawOffset * offsetShare;
}

import type { AircraftPose } from '../../aircraft/motion/aircraft-pose';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { offsetOfFadingSpeed, remainingOffsetShare, settlingTime } from '../../aircraft/motion/track/join-curve';
import type { PlanPoint } from '../../core/plan';

/** Blend of an aircraft on the ground from where it was drawn to its track, after a report has corrected the track. */
export type GroundJoin = {
  /** Time of the report that caused the blend. */
  reportedAt: number;
  startedAt: number;
  /** Duration of the blend; 0 if the track is too far away. */
  durationS: number;
  offset: PlanPoint;
  yawOffset: number;
  /** Velocity of the drawn aircraft relative to its track, m/s, and the seconds in which it fades. */
  drift: PlanPoint;
  settlesS: number;
};
type Drawn = { position: readonly number[]; yaw: number };

/** Longest distance to the track. From further away, the aircraft would cut across too much of the airfield. */
const MAX_OFFSET_M = 60;
const MIN_DURATION_S = 4;
/** Greatest slope of the blend curve, and the maximum speed that the blend may add, m/s. */
const BLEND = { peakSlope: 1.875, maxMps: 4 };

export const createGroundJoin = (): GroundJoin => ({
  reportedAt: Number.NaN,
  startedAt: 0,
  durationS: 0,
  offset: [0, 0],
  yawOffset: 0,
  drift: [0, 0],
  settlesS: 1,
});

/**
 * Starts a blend after a gap in the reports, when an aircraft has rolled on by estimate and a new report corrects its
 * track. `drawn` is the pose of the last frame, `sinceS` seconds ago. Velocities in m/s.
 */
export function beginGroundJoin(
  join: GroundJoin,
  { position, yaw, time }: AircraftPose,
  drawn: Drawn,
  { sinceS, drawnVelocity, trackVelocity }: { sinceS: number; drawnVelocity: PlanPoint; trackVelocity: PlanPoint },
): void {
  join.offset = [
    drawn.position[0] + drawnVelocity[0] * sinceS - position[0],
    drawn.position[2] + drawnVelocity[1] * sinceS - position[2],
  ];
  // An aircraft that is faster than its track takes the track's speed at once. Otherwise it would overshoot a turn-off.
  const isSlower = Math.hypot(...drawnVelocity) < Math.hypot(...trackVelocity);
  join.drift = isSlower ? [drawnVelocity[0] - trackVelocity[0], drawnVelocity[1] - trackVelocity[1]] : [0, 0];
  join.yawOffset = wrapAngle(drawn.yaw - (yaw ?? drawn.yaw));
  const distance = Math.hypot(...join.offset);
  join.durationS = distance > MAX_OFFSET_M ? 0 : Math.max(MIN_DURATION_S, (BLEND.peakSlope * distance) / BLEND.maxMps);
  join.settlesS = settlingTime(Math.hypot(...join.drift));
  join.startedAt = time;
}

export function applyGroundJoin(
  { startedAt, durationS, offset, yawOffset, drift, settlesS }: GroundJoin,
  pose: AircraftPose,
): void {
  const elapsed = pose.time - startedAt;
  const remaining = remainingOffsetShare(elapsed / durationS);
  const driftedS = settlesS * offsetOfFadingSpeed(elapsed / settlesS);
  pose.position[0] += offset[0] * remaining + drift[0] * driftedS;
  pose.position[2] += offset[1] * remaining + drift[1] * driftedS;
  if (pose.yaw !== null) pose.yaw += yawOffset * remaining;
}

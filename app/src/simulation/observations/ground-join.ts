import type { AircraftPose } from '../../aircraft/motion/aircraft-pose';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { driftOf, offsetLeft, settlingTime } from '../../aircraft/motion/track/join-curve';
import type { PlanPoint } from '../../core/plan';

/** Blend of an aircraft on the ground from where it was drawn to its track, after a report has corrected the track. */
export type GroundJoin = {
  /** Time of the report that caused the blend. */
  stamp: number;
  at: number;
  /** Duration of the blend; 0 if the track is too far away. */
  seconds: number;
  away: PlanPoint;
  yaw: number;
  /** Velocity of the drawn aircraft relative to its track, m/s, and the seconds in which it fades. */
  drift: PlanPoint;
  settles: number;
};
type Drawn = { position: readonly number[]; yaw: number };

/** Longest distance to the track. From further away, the aircraft would cut across too much of the airfield. */
const FARTHEST_M = 60;
const LEAST_S = 4;
/** Greatest slope of the blend curve, and the maximum speed that the blend may add, m/s. */
const PACE = { slope: 1.875, ms: 4 };

export const createGroundJoin = (): GroundJoin => ({
  stamp: Number.NaN,
  at: 0,
  seconds: 0,
  away: [0, 0],
  yaw: 0,
  drift: [0, 0],
  settles: 1,
});

/**
 * Starts a blend after a gap in the reports, when an aircraft has rolled on by estimate and a new report corrects its
 * track. `drawn` is the pose of the last frame, `sinceS` seconds ago. `moved` is the velocity of the drawn aircraft,
 * `moves` that of its track, m/s.
 */
export function beginGroundJoin(
  join: GroundJoin,
  { position, yaw, time }: AircraftPose,
  drawn: Drawn,
  { sinceS, moved, moves }: { sinceS: number; moved: PlanPoint; moves: PlanPoint },
): void {
  join.away = [
    drawn.position[0] + moved[0] * sinceS - position[0],
    drawn.position[2] + moved[1] * sinceS - position[2],
  ];
  // An aircraft that is faster than its track takes the track's speed at once. Otherwise it would overshoot a turn-off.
  const isSlower = Math.hypot(...moved) < Math.hypot(...moves);
  join.drift = isSlower ? [moved[0] - moves[0], moved[1] - moves[1]] : [0, 0];
  join.yaw = wrapAngle(drawn.yaw - (yaw ?? drawn.yaw));
  const distance = Math.hypot(...join.away);
  join.seconds = distance > FARTHEST_M ? 0 : Math.max(LEAST_S, (PACE.slope * distance) / PACE.ms);
  join.settles = settlingTime(Math.hypot(...join.drift));
  join.at = time;
}

export function applyGroundJoin({ at, seconds, away, yaw, drift, settles }: GroundJoin, pose: AircraftPose): void {
  const elapsed = pose.time - at;
  const left = offsetLeft(elapsed / seconds);
  const carried = settles * driftOf(elapsed / settles);
  pose.position[0] += away[0] * left + drift[0] * carried;
  pose.position[2] += away[1] * left + drift[1] * carried;
  if (pose.yaw !== null) pose.yaw += yaw * left;
}

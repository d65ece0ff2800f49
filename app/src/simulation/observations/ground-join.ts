import type { AircraftPose } from '../../aircraft/motion/aircraft-pose';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { driftOf, offsetLeft, settlingTime } from '../../aircraft/motion/track/join-curve';
import type { PlanPoint } from '../../core/plan';

/** What an aircraft on the ground is still off from its track, since a report that showed it elsewhere than drawn. */
export type GroundJoin = {
  /** Time of the newest report. */
  stamp: number;
  at: number;
  /** None when it is too far from its track. */
  seconds: number;
  away: PlanPoint;
  yaw: number;
  /** m/s by which it was slower, and the seconds in which that fades. */
  drift: PlanPoint;
  settles: number;
};
type Drawn = { position: readonly number[]; yaw: number };

/** From farther away it would cross too much. */
const MAX_DISTANCE_M = 60;
const MIN_S = 4;
/** The steepest share of the curve, and the fastest sideways way, m/s. */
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
 * After a silence an aircraft rolls on by estimate, and the next report corrects its track. It gets there within
 * seconds, or in none when it is too far. `drawn` is the last frame's, `sinceS` ago; `moved` and `moves` tell its
 * velocity and that of its track in m/s.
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
  // Whoever comes too fast would glide past his turn-off and back.
  const isSlower = Math.hypot(...moved) < Math.hypot(...moves);
  join.drift = isSlower ? [moved[0] - moves[0], moved[1] - moves[1]] : [0, 0];
  join.yaw = wrapAngle(drawn.yaw - (yaw ?? drawn.yaw));
  const distance = Math.hypot(...join.away);
  join.seconds = distance > MAX_DISTANCE_M ? 0 : Math.max(MIN_S, (PACE.slope * distance) / PACE.ms);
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

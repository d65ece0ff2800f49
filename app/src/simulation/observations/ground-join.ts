import type { AircraftPose } from '../../aircraft/motion/aircraft-pose';
import { KMH_PER_MS, wrapAngle } from '../../aircraft/motion/motion-units';
import { offsetLeft } from '../../aircraft/motion/track/join-curve';

/** What an aircraft on the ground is still off from its track, since a report that showed it elsewhere than drawn. */
export type GroundJoin = { stamp: number; at: number; seconds: number; x: number; z: number; yaw: number };
type Drawn = { position: readonly number[]; yaw: number; speed: number };

/** From farther away it would cross too much. */
const FARTHEST_M = 60;
const LEAST_S = 4;
/** The steepest share of the curve, and the fastest sideways way, m/s. */
const PACE = { slope: 1.875, ms: 4 };

export const createGroundJoin = (): GroundJoin => ({ stamp: Number.NaN, at: 0, seconds: 0, x: 0, z: 0, yaw: 0 });

/**
 * After a silence an aircraft rolls on by estimate, and the next report corrects its track. It gets there within
 * seconds, or in none when it is too far. `drawn` is the last frame's, `sinceS` ago; `stamp` the time of the newest report.
 */
export function joinGround(join: GroundJoin, pose: AircraftPose, drawn: Drawn, sinceS: number, stamp: number): void {
  const { position, time } = pose;
  const yaw = pose.yaw ?? drawn.yaw;
  if (stamp !== join.stamp) {
    const rolled = (drawn.speed / KMH_PER_MS) * sinceS;
    join.x = drawn.position[0] + rolled * Math.cos(drawn.yaw) - position[0];
    join.z = drawn.position[2] - rolled * Math.sin(drawn.yaw) - position[2];
    join.yaw = wrapAngle(drawn.yaw - yaw);
    const distance = Math.hypot(join.x, join.z);
    join.seconds = distance > FARTHEST_M ? 0 : Math.max(LEAST_S, (PACE.slope * distance) / PACE.ms);
    join.stamp = stamp;
    join.at = time;
  }
  if (join.seconds === 0) return;
  const left = offsetLeft((time - join.at) / join.seconds);
  position[0] += join.x * left;
  position[2] += join.z * left;
  pose.yaw = yaw + join.yaw * left;
}

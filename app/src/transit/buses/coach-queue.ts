import { ROAD_COACH } from './coach-parts';
import { estimateAt, type PreparedCoach } from './coaches';
import { createRoadPose, poseAt } from './roads/road-pose';

/** From one's middle to the next one's. */
const ROOM_M = ROAD_COACH.length + 3;
const BRAKING_MS2 = 1.2;
const LOOK = { everyM: 4, asideM: 3 };
const STOREY_M = 3;
/**
 * Whoever was so far ahead of another has passed that one, and does not wait for it. Measured on all airports: with less,
 * more of them drive through each other, and with more, who stands at one platform holds up those at the next.
 */
const PASSED_M = 90;

const place = createRoadPose();

/**
 * Coaches drive by their own reports alone, and many would stand in each other at a stop. So each keeps behind those
 * before it on its way. No two wait for each other.
 */
export function keepBehind(coach: PreparedCoach, drawn: readonly PreparedCoach[]): void {
  const { id, path, motion } = coach;
  const isNew = coach.speedLimit === undefined;
  coach.behind = undefined;
  coach.speedLimit = Infinity;
  if (!path || !motion) return;
  const looksAheadM = ROOM_M + LOOK.everyM + motion.speed ** 2 / (2 * BRAKING_MS2);
  for (let wayM = 0; wayM < looksAheadM; wayM += LOOK.everyM) {
    poseAt(path.points, path.elevations, motion.distance + wayM, place);
    for (let i = 0; i < drawn.length; i++) {
      const { id: otherId, behind, pose, motion: otherMotion } = drawn[i];
      if (otherId === id || behind === id || Math.abs(pose.y - place.y) > STOREY_M) continue;
      const x = pose.x - place.x;
      const z = pose.z - place.z;
      const beyondM = x * place.dx + z * place.dz;
      if (Math.abs(beyondM) > LOOK.everyM || Math.abs(x * place.dz - z * place.dx) > LOOK.asideM) continue;
      const aheadM = wayM + beyondM;
      if (aheadM < 0 || hasPassed(coach, drawn[i], aheadM)) continue;
      if (Math.sin(pose.yaw) * place.dx + Math.cos(pose.yaw) * place.dz < 0) continue; // comes towards it
      if (isNew && motion.speed === 0 && aheadM < ROOM_M) {
        motion.distance += aheadM - ROOM_M;
        coach.behind = otherId;
        coach.speedLimit = undefined; // and may now be in the next one
        return;
      }
      const speed = otherMotion?.speed ?? 0;
      const limit = Math.sqrt(Math.max(0, speed ** 2 + 2 * BRAKING_MS2 * (aheadM - ROOM_M)));
      if (limit >= coach.speedLimit) continue;
      coach.behind = otherId;
      coach.speedLimit = limit;
    }
  }
}

/**
 * Whether a coach has passed one that is drawn so far ahead of it: where were both when the later of their reports was
 * made? That is the same for everybody. Where they are drawn depends on when a page heard of them, and two seconds would
 * decide who waits for whom, for minutes.
 */
function hasPassed(coach: PreparedCoach, other: PreparedCoach, aheadM: number): boolean {
  const reportedAt = Math.max(coach.observed_at, other.observed_at);
  return leadAt(coach, reportedAt) - leadAt(other, reportedAt) - aheadM > PASSED_M;
}

/** How far before its drawn place a coach was by its last report. */
const leadAt = (coach: PreparedCoach, time: number): number =>
  coach.motion ? estimateAt(coach, time) - coach.motion.distance : 0;

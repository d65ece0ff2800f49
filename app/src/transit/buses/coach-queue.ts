import { ROAD_COACH } from './coach-parts';
import type { PreparedCoach } from './coaches';
import { createRoadPose, poseAt } from './roads/road-pose';

/** From one's middle to the next one's. */
const ROOM_M = ROAD_COACH.length + 3;
const BRAKING_MS2 = 1.2;
const LOOK = { everyM: 4, asideM: 3 };
const STOREY_M = 3;
/** Whoever is reported so far ahead has passed those before it, and waits for them no longer. */
const PASSED_M = 200;

const place = createRoadPose();

/**
 * Coaches drive by their own reports alone, and many would stand in each other at a stop. So each keeps behind the next
 * one on its way. No two wait for each other.
 */
export function keepBehind(coach: PreparedCoach, drawn: readonly PreparedCoach[]): void {
  const { id, path, motion, offset } = coach;
  const isNew = coach.speedLimit === undefined;
  coach.behind = undefined;
  coach.speedLimit = Infinity;
  if (!path || !motion) return;
  const looksAheadM = ROOM_M + LOOK.everyM + motion.speed ** 2 / (2 * BRAKING_MS2);
  const passedM = offset - PASSED_M - motion.distance;
  for (let wayM = Math.max(0, passedM); wayM < looksAheadM; wayM += LOOK.everyM) {
    poseAt(path.points, path.elevations, motion.distance + wayM, place);
    for (let i = 0; i < drawn.length; i++) {
      const { id: otherId, behind, pose, motion: otherMotion } = drawn[i];
      if (otherId === id || behind === id || Math.abs(pose.y - place.y) > STOREY_M) continue;
      if ((pose.x - place.x) ** 2 + (pose.z - place.z) ** 2 > LOOK.asideM ** 2) continue;
      const aheadM = wayM + (pose.x - place.x) * place.dx + (pose.z - place.z) * place.dz;
      if (aheadM < 0) continue;
      if (Math.sin(pose.yaw) * place.dx + Math.cos(pose.yaw) * place.dz < 0) continue; // comes towards it
      const speed = otherMotion?.speed ?? 0;
      coach.behind = otherId;
      if (isNew && motion.speed === 0 && aheadM < ROOM_M) {
        motion.distance += aheadM - ROOM_M;
        coach.speedLimit = undefined; // and may now be in the next one
      } else coach.speedLimit = Math.sqrt(Math.max(0, speed ** 2 + 2 * BRAKING_MS2 * (aheadM - ROOM_M)));
      return;
    }
  }
}

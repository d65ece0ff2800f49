import { ROAD_COACH } from './coach-parts';
import { estimateAt, type PreparedCoach, SOON_M } from './coaches';
import { createRoadPose, poseAt } from './roads/road-pose';

/** From one's middle to the next one's. */
const ROOM_M = ROAD_COACH.length + 3;
const BRAKING_MPS2 = 1.2;
const LOOK = { everyM: 4, asideM: 3 };
const STOREY_M = 3;
/**
 * Whoever will be so far ahead of another soon after their reports has passed that one, and does not wait for it.
 * Measured on all airports: with less, who halts at the next bay drives through those that stand at the first, and
 * without looking ahead, who has just driven off waits for them until its next report.
 */
const PASSED = { byM: 230, withinS: 20 };

const place = createRoadPose();
const near: PreparedCoach[] = [];

/**
 * Coaches drive by their own reports alone, and many would stand in each other at a stop. So each keeps behind those
 * before it on its way, and behind those that come onto it first from another road. No two wait for each other. True if
 * one that is new was put back behind another: it may now be in the next one.
 */
export function keepBehind(coach: PreparedCoach, drawn: readonly PreparedCoach[]): boolean {
  const { id, path, motion } = coach;
  const isNew = coach.speedLimit === undefined;
  coach.behind = undefined;
  coach.speedLimit = Infinity;
  if (!path || !motion) return false;
  const looksBackM = isNew && motion.speed === 0 ? ROAD_COACH.length : 0;
  const looksAheadM = ROOM_M + SOON_M + LOOK.everyM + motion.speed ** 2 / (2 * BRAKING_MPS2);
  near.length = 0;
  for (let i = 0; i < drawn.length; i++) {
    const { id: otherId, behind, pose } = drawn[i];
    const squared = (pose.x - coach.pose.x) ** 2 + (pose.z - coach.pose.z) ** 2;
    if (otherId !== id && (behind !== id || isNew) && squared < (looksAheadM + SOON_M) ** 2) near.push(drawn[i]);
  }
  if (near.length === 0) return false;
  for (let wayM = -looksBackM; wayM < looksAheadM; wayM += LOOK.everyM) {
    poseAt(path.points, path.elevations, motion.distance + wayM, place);
    for (let i = 0; i < near.length; i++) {
      const { id: otherId, pose, motion: otherMotion, soon } = near[i];
      if (Math.abs(pose.y - place.y) > STOREY_M) continue;
      let aheadM = wayM + beyondPlace(pose.x, pose.z, Math.sin(pose.yaw), Math.cos(pose.yaw));
      if (Number.isNaN(aheadM) && otherMotion) aheadM = wayM - SOON_M + beyondPlace(soon.x, soon.z, soon.dx, soon.dz);
      if (!(aheadM >= -looksBackM) || hasPassed(coach, near[i], aheadM)) continue;
      if (isNew && aheadM < ROOM_M && motion.distance > 0) {
        motion.distance = Math.max(0, motion.distance + aheadM - ROOM_M);
        motion.speed = 0;
        coach.speedLimit = undefined;
        return true;
      }
      const speed = otherMotion?.speed ?? 0;
      const limit = Math.sqrt(Math.max(0, speed ** 2 + 2 * BRAKING_MPS2 * (aheadM - ROOM_M)));
      if (limit >= coach.speedLimit) continue;
      coach.behind = otherId;
      coach.speedLimit = limit;
    }
  }
  if (isNew) motion.speed = Math.min(motion.speed, coach.speedLimit);
  return false;
}

/** How far beyond `place` something is that goes the same way; not a number if it is not on that piece of the way. */
function beyondPlace(x: number, z: number, dx: number, dz: number): number {
  const beyondM = (x - place.x) * place.dx + (z - place.z) * place.dz;
  const asideM = (x - place.x) * place.dz - (z - place.z) * place.dx;
  const isThere = Math.abs(beyondM) <= LOOK.everyM && Math.abs(asideM) <= LOOK.asideM;
  return isThere && dx * place.dx + dz * place.dz >= 0 ? beyondM : Number.NaN;
}

/**
 * Whether a coach has passed one that is drawn so far ahead of it: where are both soon after the later of their reports
 * was made? That is the same for everybody. Where they are drawn depends on when a page heard of them, and two seconds
 * would decide who waits for whom, for minutes.
 */
function hasPassed(coach: PreparedCoach, other: PreparedCoach, aheadM: number): boolean {
  const time = Math.max(coach.observed_at, other.observed_at) + PASSED.withinS;
  return leadAt(coach, time) - leadAt(other, time) - aheadM > PASSED.byM;
}

/** How far before its drawn place a coach was by its last report. */
const leadAt = (coach: PreparedCoach, time: number): number =>
  coach.motion ? estimateAt(coach, time) - coach.motion.distance : 0;

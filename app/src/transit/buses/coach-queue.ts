import { ROAD_COACH } from './coach-parts';
import { estimateDistance, LOOKAHEAD_M, type PreparedCoach } from './coaches';
import { createRoadPose, poseAt, type RoadPose } from './roads/road-pose';

/** Minimum distance between the middles of two coaches in a queue. */
const MIN_SPACING_M = ROAD_COACH.length + 3;
const BRAKING_MPS2 = 1.2;
const SCAN = { stepM: 4, maxLateralM: 3 };
const MAX_HEIGHT_DIFFERENCE_M = 3;
/**
 * A coach no longer waits behind another one that it has overtaken according to the reports. Both values were found by
 * trials at all airports.
 */
const OVERTAKEN = {
  /**
   * A coach counts as having overtaken another one if it is at least this far ahead. If the value were smaller, coaches
   * for a farther bay would drive through those that stand at a nearer one.
   */
  minLeadM: 230,
  /**
   * To decide which of two coaches is ahead, their positions are estimated for this long after the newer of their
   * reports. At the time of the report, a coach that has just departed would still seem to be behind the other one, and
   * would wait for it.
   */
  afterReportS: 20,
};

const scannedPose = createRoadPose();
const nearbyCoaches: PreparedCoach[] = [];

/**
 * Limits a coach's speed so that it queues behind the coaches ahead, including those that enter its path from another
 * road. Otherwise many would overlap at a stop, because each follows its own reports alone. A coach does not wait for
 * one that already waits for it. Returns true if `coach` has just appeared and was moved back to make room. At its new
 * place, `coach` may overlap another one, so call the function for it again until it returns false.
 */
export function queueBehindOthers(coach: PreparedCoach, drawn: readonly PreparedCoach[]): boolean {
  const { path, motion } = coach;
  const hasJustAppeared = coach.speedLimit === undefined;
  coach.queuedBehind = undefined;
  coach.speedLimit = Infinity;
  if (!path || !motion) return false;
  const scanBackM = hasJustAppeared && motion.speed === 0 ? ROAD_COACH.length : 0;
  const scanAheadM = MIN_SPACING_M + LOOKAHEAD_M + SCAN.stepM + brakingDistance(motion.speed);
  collectNearbyCoaches(coach, drawn, scanAheadM + LOOKAHEAD_M, hasJustAppeared);
  if (nearbyCoaches.length === 0) return false;
  // Not split into functions: V8 may allocate memory for each fractional number that is passed to one, in every frame.
  for (let scannedM = -scanBackM; scannedM < scanAheadM; scannedM += SCAN.stepM) {
    poseAt(path.points, path.elevations, motion.distance + scannedM, scannedPose);
    for (let i = 0; i < nearbyCoaches.length; i++) {
      const other = nearbyCoaches[i];
      const { pose, poseAhead } = other;
      if (Math.abs(pose.y - scannedPose.y) > MAX_HEIGHT_DIFFERENCE_M) continue;
      let aheadM =
        scannedM + distanceAheadIfOnPath(scannedPose, pose.x, pose.z, Math.sin(pose.yaw), Math.cos(pose.yaw));
      const mayEnterPath = Number.isNaN(aheadM) && other.motion !== undefined;
      if (mayEnterPath) {
        const { x, z, dx, dz } = poseAhead;
        aheadM = scannedM - LOOKAHEAD_M + distanceAheadIfOnPath(scannedPose, x, z, dx, dz);
      }
      const isAhead = aheadM >= -scanBackM; // false for NaN
      if (!isAhead || hasOvertaken(coach, other, aheadM)) continue;
      if (hasJustAppeared && aheadM < MIN_SPACING_M && motion.distance > 0) {
        motion.distance = Math.max(0, motion.distance + aheadM - MIN_SPACING_M);
        motion.speed = 0;
        coach.speedLimit = undefined;
        return true;
      }
      const otherSpeed = other.motion?.speed ?? 0;
      const speedToStayBehind = Math.sqrt(Math.max(0, otherSpeed ** 2 + 2 * BRAKING_MPS2 * (aheadM - MIN_SPACING_M)));
      if (speedToStayBehind >= coach.speedLimit) continue;
      coach.queuedBehind = other.id;
      coach.speedLimit = speedToStayBehind;
    }
  }
  if (hasJustAppeared) motion.speed = Math.min(motion.speed, coach.speedLimit);
  return false;
}

const brakingDistance = (speed: number): number => speed ** 2 / (2 * BRAKING_MPS2);

/** Fills `nearbyCoaches`. Followers are the coaches that already wait for `coach`. */
function collectNearbyCoaches(
  coach: PreparedCoach,
  drawn: readonly PreparedCoach[],
  withinM: number,
  includeFollowers: boolean,
): void {
  nearbyCoaches.length = 0;
  for (let i = 0; i < drawn.length; i++) {
    const other = drawn[i];
    if (other.id === coach.id) continue;
    const isFollower = other.queuedBehind === coach.id;
    if (isFollower && !includeFollowers) continue;
    const squaredDistance = (other.pose.x - coach.pose.x) ** 2 + (other.pose.z - coach.pose.z) ** 2;
    if (squaredDistance < withinM ** 2) nearbyCoaches.push(other);
  }
}

/**
 * Returns how far a coach at (x, z) with the direction (dx, dz) is ahead of a pose on a path. NaN if the coach is not
 * near that pose, or drives in the opposite direction.
 */
function distanceAheadIfOnPath(pathPose: RoadPose, x: number, z: number, dx: number, dz: number): number {
  const aheadM = (x - pathPose.x) * pathPose.dx + (z - pathPose.z) * pathPose.dz;
  const lateralM = (x - pathPose.x) * pathPose.dz - (z - pathPose.z) * pathPose.dx;
  const isNear = Math.abs(aheadM) <= SCAN.stepM && Math.abs(lateralM) <= SCAN.maxLateralM;
  const hasSameDirection = dx * pathPose.dx + dz * pathPose.dz >= 0;
  return isNear && hasSameDirection ? aheadM : Number.NaN;
}

/**
 * Whether a coach has overtaken another one according to the reports, although the other one is still drawn `aheadM`
 * ahead of it. Compares estimated positions, because these are the same on every device. Drawn positions depend on when
 * a device received the reports, so two devices could disagree for minutes about which coach waits.
 */
function hasOvertaken(coach: PreparedCoach, other: PreparedCoach, aheadM: number): boolean {
  const time = Math.max(coach.observed_at, other.observed_at) + OVERTAKEN.afterReportS;
  return estimatedLead(coach, time) - estimatedLead(other, time) - aheadM > OVERTAKEN.minLeadM;
}

/** Returns how far a coach's estimated position is ahead of its simulated one. */
const estimatedLead = (coach: PreparedCoach, time: number): number =>
  coach.motion ? estimateDistance(coach, time) - coach.motion.distance : 0;

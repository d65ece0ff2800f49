import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance } from '../../core/plan';
import { drivingSeconds } from './way-out-search';

/**
 * Returns the pose of a vehicle after it has driven so many metres. Null after the end of the route. Each call must
 * pass a larger distance than the last.
 */
type PoseAfter = (metres: number) => GroundPose | null;

type CrossingTests = {
  /** Whether an aircraft will roll over a place within `withinS` seconds. Without `withinS`, at any time. */
  isInPath(place: GroundPose, withinS?: number): boolean;
  /**
   * Whether no other vehicle or person is at a place. Otherwise the vehicle would have to wait in the path of the
   * aircraft.
   */
  isClear?(place: GroundPose): boolean;
  speedMps: number;
};

/**
 * How a vehicle checks its route for the paths of aircraft. It stops `waitsBeforePathM` metres before such a path,
 * because the next position report may shift the path a little.
 */
const LOOK = { everyM: 2, waitsBeforePathM: 15, maxM: 120 };

/**
 * Whether a vehicle can drive on without getting in the way of an aircraft. It may cross the path of an aircraft if it
 * has left that path before the aircraft comes.
 */
export function canDriveClearOfAircraft(
  poseAfter: PoseAfter,
  { isInPath: isInAircraftPath, isClear: isFreeOfOthers = () => true, speedMps }: CrossingTests,
): boolean {
  let hasEnteredPath = false;
  for (let metres = 0; metres < LOOK.maxM; metres += LOOK.everyM) {
    const pose = poseAfter(metres);
    if (!pose) break;
    if (isInAircraftPath(pose)) {
      const willAircraftBeThereFirst = isInAircraftPath(pose, drivingSeconds(metres, speedMps));
      if (willAircraftBeThereFirst) return false;
      hasEnteredPath = true;
      if (metres > 0 && !isFreeOfOthers(pose)) return false;
    } else {
      const hasCrossedPath = hasEnteredPath;
      if (hasCrossedPath) return isFreeOfOthers(pose);
      const canStopBeforeNextPath = metres > LOOK.waitsBeforePathM;
      if (canStopBeforeNextPath) return true;
    }
  }
  const endsInPath = hasEnteredPath;
  return !endsInPath;
}

/**
 * Returns the poses of a vehicle that drives along a route from `start`. With an `indexStep` of −1, the vehicle drives
 * back along the route.
 */
export function createRouteWalker(
  start: GroundPose,
  route: readonly GroundPose[],
  firstIndex: number,
  indexStep = 1,
): PoseAfter {
  let lastPose = start;
  let index = firstIndex;
  let driven = 0;
  return (metres) => {
    for (; driven < metres; index += indexStep) {
      const next = route[index];
      if (!next) return null;
      driven += distance(lastPose.point, next.point);
      lastPose = next;
    }
    return lastPose;
  };
}

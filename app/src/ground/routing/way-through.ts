import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance } from '../../core/plan';
import { drivingSeconds } from './way-out-search';

/**
 * Returns the pose of a vehicle after it has driven so many metres. Null after the end of the route. No call may pass a
 * smaller distance than the last.
 */
type PoseAfter = (metres: number) => GroundPose | null;

type CrossingTests = {
  /**
   * Whether a place is in the path of an aircraft, so that the aircraft will roll over it. With `withinS`, only the
   * part of the path counts that the aircraft reaches within so many seconds.
   */
  isInPath(place: GroundPose, withinS?: number): boolean;
  /**
   * Whether a place is free of other vehicles and people. If it is not, the crossing vehicle would have to stop behind
   * them, in the path of the aircraft.
   */
  isClear?(place: GroundPose): boolean;
  /** Average speed of the crossing vehicle. */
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
export function canDriveClearOfAircraft(poseAfter: PoseAfter, tests: CrossingTests): boolean {
  for (let metres = 0; ; metres += LOOK.everyM) {
    const pose = poseAfter(metres);
    if (!pose) return true; // the route ends before the path of an aircraft
    if (tests.isInPath(pose)) return canCrossPath(poseAfter, metres, tests);
    const canStopBeforeNextPath = metres > LOOK.waitsBeforePathM;
    if (canStopBeforeNextPath) return true;
  }
}

/**
 * Whether a vehicle that enters the path of an aircraft after `entryM` metres can leave it on the other side in time.
 */
function canCrossPath(poseAfter: PoseAfter, entryM: number, tests: CrossingTests): boolean {
  const { isInPath, isClear: isFreeOfOthers = () => true, speedMps } = tests;
  for (let metres = entryM; metres < LOOK.maxM; metres += LOOK.everyM) {
    const pose = poseAfter(metres);
    if (!pose) return false; // the vehicle's route ends in the path of the aircraft
    const hasCrossedPath = !isInPath(pose);
    if (hasCrossedPath) return isFreeOfOthers(pose);
    const isAircraftThereFirst = isInPath(pose, drivingSeconds(metres, speedMps));
    if (isAircraftThereFirst) return false;
    const isCurrentPlace = metres === 0;
    if (!isCurrentPlace && !isFreeOfOthers(pose)) return false;
  }
  return false; // the other side is too far away
}

/**
 * Creates a function that returns the pose of a vehicle after so many metres on a route. Each call continues from the
 * pose of the last one. With an `indexStep` of −1, the vehicle drives back along the route.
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

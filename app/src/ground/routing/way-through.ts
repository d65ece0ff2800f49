import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance } from '../../core/plan';
import { drivingSeconds } from './way-out-search';

/**
 * Returns the pose of a vehicle at a distance from the start of its route, or null beyond the end of the route. The
 * distance must never decrease from one call to the next.
 */
type PoseAfter = (metresFromStart: number) => GroundPose | null;

type CrossingTests = {
  /** Whether a place is in the path of an aircraft. With `withinS`, only if the aircraft gets there in this time. */
  isInPath(place: GroundPose, withinS?: number): boolean;
  /**
   * Whether a place is free of other vehicles and people. Otherwise the crossing vehicle would have to stop behind
   * them, in the path of the aircraft. By default, all places are free.
   */
  isClear?(place: GroundPose): boolean;
  /** Average speed of the crossing vehicle. */
  speedMps: number;
};

/** Distance between the places on a vehicle's route that are checked for the paths of aircraft. */
const CHECK_EVERY_M = 2;
/**
 * A vehicle checks its route this far ahead, and so stops at this distance from the path of an aircraft. It does not
 * drive closer, because the next position report may shift the path.
 */
const LOOKAHEAD_M = 16;
/** A vehicle only crosses the path of an aircraft if it gets to the other side within this distance. */
const MAX_CROSSING_M = 120;

/**
 * Whether a vehicle can drive on without getting in the way of an aircraft. It may cross the path of an aircraft if it
 * has left that path before the aircraft comes.
 */
export function canDriveClearOfAircraft(poseAfter: PoseAfter, tests: CrossingTests): boolean {
  for (let metres = 0; metres <= LOOKAHEAD_M; metres += CHECK_EVERY_M) {
    const pose = poseAfter(metres);
    if (!pose) return true; // the route ends before the path of an aircraft
    const isInAircraftPath = tests.isInPath(pose);
    if (isInAircraftPath) return canCrossAircraftPath(poseAfter, metres, tests);
  }
  return true; // the next metres are in no aircraft's path, so the vehicle can still stop later
}

/**
 * Whether a vehicle can cross the path of an aircraft, which it enters after `entryM` metres. It must get to the other
 * side before the aircraft comes, and within MAX_CROSSING_M. There must be room on the other side.
 */
function canCrossAircraftPath(poseAfter: PoseAfter, entryM: number, tests: CrossingTests): boolean {
  for (let metres = entryM; metres < MAX_CROSSING_M; metres += CHECK_EVERY_M) {
    const pose = poseAfter(metres);
    if (!pose) return false; // the vehicle's route ends in the path of the aircraft
    const isOnOtherSide = !tests.isInPath(pose);
    if (isOnOtherSide) return isFreeOfOthers(pose, tests);
    if (!canDriveThrough(pose, metres, tests)) return false;
  }
  return false; // the other side is too far away
}

/** Whether a vehicle can drive through a place before an aircraft gets there, without stopping behind others. */
function canDriveThrough(place: GroundPose, metresAhead: number, tests: CrossingTests): boolean {
  const isAircraftThereFirst = tests.isInPath(place, drivingSeconds(metresAhead, tests.speedMps));
  if (isAircraftThereFirst) return false;
  const isVehicleAlreadyThere = metresAhead === 0;
  return isVehicleAlreadyThere || isFreeOfOthers(place, tests);
}

const isFreeOfOthers = (place: GroundPose, { isClear }: CrossingTests): boolean => !isClear || isClear(place);

/**
 * Creates a function that returns the pose of a vehicle at a distance from `start`, on a route that continues at
 * `firstIndex`. With an `indexStep` of −1, the vehicle drives back along the route.
 */
export function createRouteWalker(
  start: GroundPose,
  route: readonly GroundPose[],
  firstIndex: number,
  indexStep = 1,
): PoseAfter {
  let lastPose = start;
  let nextIndex = firstIndex;
  let drivenM = 0;
  return (metresFromStart) => {
    while (drivenM < metresFromStart) {
      const nextPose = route[nextIndex];
      if (!nextPose) return null;
      drivenM += distance(lastPose.point, nextPose.point);
      lastPose = nextPose;
      nextIndex += indexStep;
    }
    return lastPose;
  };
}

import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance } from '../../core/plan';
import { drivingSeconds } from './way-out-search';

/**
 * Returns the pose of a vehicle after so many metres on its path, or null beyond the end. Successive calls must pass
 * growing distances.
 */
type PoseAfter = (metres: number) => GroundPose | null;

type CrossingTests = {
  /** Whether an aircraft will roll over a place within `withinS` seconds, or at any time if that is not given. */
  isInPath(place: GroundPose, withinS?: number): boolean;
  /**
   * Whether no vehicle or person is at a place. A vehicle must not meet one while it crosses an aircraft's path,
   * because it would have to wait there.
   */
  isClear?(place: GroundPose): boolean;
  speedMps: number;
};

/**
 * `waitsBeforePathM` is the distance from an aircraft's path at which vehicles wait. If they waited at its very edge, a
 * small shift of the path after the next position report would put them inside it.
 */
const LOOK = { everyM: 2, waitsBeforePathM: 15, maxM: 120 };

/**
 * Whether a vehicle can drive its route without being in the way of an aircraft. It may cross an aircraft's path if it
 * is out of it before the aircraft comes.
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
      if (metres > LOOK.waitsBeforePathM) return true; // the vehicle can still stop before any path that is farther ahead
    }
  }
  const endsInPath = hasEnteredPath;
  return !endsInPath;
}

/**
 * Returns the poses along a route, starting from where the vehicle is now. With `step` −1, the route is followed
 * backwards.
 */
export function posesAlong(start: GroundPose, route: readonly GroundPose[], from: number, step = 1): PoseAfter {
  let place = start;
  let index = from;
  let driven = 0;
  return (metres) => {
    for (; driven < metres; index += step) {
      const next = route[index];
      if (!next) return null;
      driven += distance(place.point, next.point);
      place = next;
    }
    return place;
  };
}

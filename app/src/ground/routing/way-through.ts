import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance } from '../../core/plan';
import { drivingSeconds } from './way-out-search';

/** Returns the pose after so many metres of a path, or null beyond its end. Must be called with growing distances. */
type PoseAfter = (metres: number) => GroundPose | null;

type CrossingTests = {
  /** Whether an aircraft will roll over a place, at any time or within so many seconds. */
  isInPath(place: GroundPose, withinS?: number): boolean;
  /**
   * Whether a place is free of others. A vehicle that meets somebody on an aircraft's path would have to wait there.
   */
  isClear?(place: GroundPose): boolean;
  speedMps: number;
};

/**
 * `haltsWithinM` is the distance from an aircraft's path at which vehicles wait. At its very edge, the next report
 * could put them on the path.
 */
const LOOK = { everyM: 2, haltsWithinM: 15, maxM: 120 };

/**
 * Whether a vehicle on its route stays clear of all aircraft. It may cross the path of one if it is out of it before
 * the aircraft comes.
 */
export function canCrossInTime(
  poseAfter: PoseAfter,
  { isInPath: isInAircraftPath, isClear: isFreeOfOthers = () => true, speedMps }: CrossingTests,
): boolean {
  let hasEnteredPath = false;
  for (let metres = 0; metres < LOOK.maxM; metres += LOOK.everyM) {
    const pose = poseAfter(metres);
    if (!pose) break;
    if (isInAircraftPath(pose)) {
      const isTooLate = isInAircraftPath(pose, drivingSeconds(metres, speedMps));
      if (isTooLate) return false;
      hasEnteredPath = true;
      if (metres > 0 && !isFreeOfOthers(pose)) return false;
    } else {
      const hasCrossedPath = hasEnteredPath;
      if (hasCrossedPath) return isFreeOfOthers(pose);
      if (metres > LOOK.haltsWithinM) return true; // far enough to stop before the path
    }
  }
  const endsInPath = hasEnteredPath;
  return !endsInPath;
}

/** Returns the poses along a route from a vehicle's place, forwards or in reverse. */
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

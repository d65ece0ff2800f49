import type { Object3D } from 'three';
import { distance, type PlanPoint } from '../../core/plan';
import { isStraight } from './baggage-train';
import { SERVICE_KINDS } from './kinds';
import { createGroundPose, groundPoseOf, metresAheadOf, offsetPose, setGroundPose } from './motion';

/** The front corners of the tractor: metres ahead of its reference point, and metres to the right. */
const TRACTOR_CORNERS = [
  [1.2, -0.7],
  [1.2, 0.7],
] as const;

const TRAIN_LENGTH_M = -SERVICE_KINDS.baggage.rear;
/** Result of the test below for poses at which the path search must use its usual test. */
const USE_USUAL_TEST = undefined;

/**
 * Creates a test for path searches: can a baggage train that is bent now drive to a pose? The train only becomes
 * straight after it has driven its own length. Until then, a search does not know where the carts are, so only the
 * tractor is tested, with `isPointFree`. Where the train is straight, the usual test of the search decides.
 */
export function createMoveTestForBentTrain(
  baggageTrain: Object3D,
  isPointFree: ((point: PlanPoint) => boolean) | undefined,
): (point: PlanPoint, yaw: number) => boolean | typeof USE_USUAL_TEST {
  if (isStraight(baggageTrain) || !isPointFree) return () => USE_USUAL_TEST;
  const start = groundPoseOf(baggageTrain);
  const tractor = createGroundPose();
  return (point, yaw) => {
    const metresFromStart = distance(point, start.point);
    const hasBecomeStraight = metresFromStart >= TRAIN_LENGTH_M;
    if (hasBecomeStraight) return USE_USUAL_TEST;
    const hasReversed = metresFromStart > 0 && metresAheadOf(start, point) <= 0;
    if (hasReversed) return false; // the carts would fold
    setGroundPose(tractor, point[0], point[1], yaw);
    return TRACTOR_CORNERS.every(([ahead, right]) => isPointFree(offsetPose(tractor, ahead, right).point));
  };
}

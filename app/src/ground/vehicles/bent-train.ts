import type { Object3D } from 'three';
import { distance, type PlanPoint } from '../../core/plan';
import { isBaggageTrainStraight } from './baggage-train';
import { SERVICE_KINDS } from './kinds';
import { createGroundPose, groundPoseOf, metresAheadOf, offsetPose, setGroundPose } from './motion';

/** The front corners of the tractor: metres ahead of its reference point, and metres to the right. */
const TRACTOR_CORNERS = [
  [1.2, -0.7],
  [1.2, 0.7],
] as const;

const TRAIN_LENGTH_M = -SERVICE_KINDS.baggage.rear;
/**
 * The test for bent trains returns this for poses at which the train is straight. The search then uses its own test.
 */
const USE_USUAL_TEST = undefined;

/**
 * Creates a test for path searches: whether a baggage train whose carts are not in line at the start can drive to a
 * pose. The train only becomes straight after it has driven its own length. Until then, a search does not know where
 * the carts are, so only the tractor is tested, with `isPointFree`.
 */
export function createMoveTestForBentTrain(
  baggageTrain: Object3D,
  isPointFree: ((point: PlanPoint) => boolean) | undefined,
): (point: PlanPoint, yaw: number) => boolean | typeof USE_USUAL_TEST {
  if (isBaggageTrainStraight(baggageTrain) || !isPointFree) return () => USE_USUAL_TEST;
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

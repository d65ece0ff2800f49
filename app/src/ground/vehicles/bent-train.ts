import type { Object3D } from 'three';
import { distance, type PlanPoint } from '../../core/plan';
import { isStraight } from './baggage-train';
import { SERVICE_KINDS } from './kinds';
import { createGroundPose, groundPoseOf, offsetPose, setGroundPose, yawTowards } from './motion';

/** The front corners of the tractor: metres ahead of its reference point, and metres to the right. */
const TRACTOR_CORNERS = [
  [1.2, -0.7],
  [1.2, 0.7],
] as const;

const TRAIN_LENGTH_M = -SERVICE_KINDS.baggage.rear;
/** Result of the test below at poses where the train is straight. The path search then uses its own test. */
const TRAIN_IS_STRAIGHT = undefined;

/**
 * Creates a test for path searches of whether a bent baggage train can drive to a pose. The train only becomes straight
 * after it has driven its own length. Until then, a search does not know where the carts are, so only the tractor is
 * tested. Where the train is straight, the test returns undefined.
 */
export function createMoveTestForBentTrain(
  baggageTrain: Object3D,
  isPointFree: ((point: PlanPoint) => boolean) | undefined,
): (point: PlanPoint, yaw: number) => boolean | undefined {
  if (isStraight(baggageTrain) || !isPointFree) return () => TRAIN_IS_STRAIGHT;
  const start = groundPoseOf(baggageTrain);
  const tractor = createGroundPose();
  return (point, yaw) => {
    const metresFromStart = distance(point, start.point);
    const hasBecomeStraight = metresFromStart >= TRAIN_LENGTH_M;
    if (hasBecomeStraight) return TRAIN_IS_STRAIGHT;
    const isBehindStart = metresFromStart > 0 && Math.cos(yawTowards(start.point, point) - start.yaw) <= 0;
    if (isBehindStart) return false;
    setGroundPose(tractor, point[0], point[1], yaw);
    const isTractorFree = TRACTOR_CORNERS.every(([ahead, right]) =>
      isPointFree(offsetPose(tractor, ahead, right).point),
    );
    return isTractorFree;
  };
}

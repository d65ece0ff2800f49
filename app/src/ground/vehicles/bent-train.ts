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
/** Returned for poses at which the search must use its usual test. */
const USUAL_TEST_DECIDES = undefined;

const tractor = createGroundPose();

/**
 * Creates a test for the first metres of a baggage train's path. Path searches assume that the train is straight, but a
 * bent train only becomes straight after it has driven its own length. Until then, only the tractor is tested. Farther
 * on, the test returns undefined, and the search uses its usual test.
 */
export function createTestWhileTrainStraightens(
  baggageTrain: Object3D,
  isPointFree: ((point: PlanPoint) => boolean) | undefined,
): (point: PlanPoint, yaw: number) => boolean | undefined {
  const start = groundPoseOf(baggageTrain);
  if (isStraight(baggageTrain) || !isPointFree) return () => USUAL_TEST_DECIDES;
  return (point, yaw) => {
    const distanceM = distance(point, start.point);
    if (distanceM >= TRAIN_LENGTH_M) return USUAL_TEST_DECIDES;
    const isBehindStart = distanceM > 0 && Math.cos(yawTowards(start.point, point) - start.yaw) <= 0;
    if (isBehindStart) return false;
    setGroundPose(tractor, point[0], point[1], yaw);
    return TRACTOR_CORNERS.every(([ahead, right]) => isPointFree(offsetPose(tractor, ahead, right).point));
  };
}

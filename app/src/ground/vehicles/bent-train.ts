import type { Object3D } from 'three';
import { distance, type PlanPoint } from '../../core/plan';
import { isStraight } from './baggage-train';
import { SERVICE_KINDS } from './kinds';
import { createGroundPose, groundPoseOf, offsetPose, setGroundPose, yawTowards } from './motion';

/**
 * Two points at the front of the tractor, metres ahead and to the right. `isPointFree` tests a point with room for a
 * person around it, so two points cover the whole front.
 */
const TRACTOR_CORNERS = [
  [1.2, -0.7],
  [1.2, 0.7],
] as const;

const TRAIN_LENGTH_M = -SERVICE_KINDS.baggage.rear;
/** Returned for poses that are left to the usual test. */
const USUAL_TEST_DECIDES = undefined;

const tractor = createGroundPose();

/**
 * Returns a test for the first metres of a path that a bent baggage train drives. Searches assume a straight train, but
 * a bent one becomes straight only after it has driven ahead by its own length. Up to there, the test returns whether
 * the tractor fits at a pose, according to `isPointFree`. Farther on it returns undefined, and the search uses its usual
 * test.
 */
export function createStraighteningTest(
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

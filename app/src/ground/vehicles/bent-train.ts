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
/** Result of the test below for poses that it does not judge. The path search then uses its own test. */
const UNDECIDED = undefined;

/**
 * Creates a test of whether a baggage train can be at a pose on the first metres of its path. Path searches assume that
 * the train is straight, but a bent train only becomes straight after it has driven its own length. Until then, only
 * the tractor is tested. Farther on, and for trains that are straight, the test returns undefined.
 */
export function createTestWhileTrainStraightens(
  baggageTrain: Object3D,
  isPointFree: ((point: PlanPoint) => boolean) | undefined,
): (point: PlanPoint, yaw: number) => boolean | undefined {
  if (isStraight(baggageTrain) || !isPointFree) return () => UNDECIDED;
  const start = groundPoseOf(baggageTrain);
  const tractor = createGroundPose();
  return (point, yaw) => {
    const distanceM = distance(point, start.point);
    if (distanceM >= TRAIN_LENGTH_M) return UNDECIDED;
    const isBehindStart = distanceM > 0 && Math.cos(yawTowards(start.point, point) - start.yaw) <= 0;
    if (isBehindStart) return false;
    setGroundPose(tractor, point[0], point[1], yaw);
    return TRACTOR_CORNERS.every(([ahead, right]) => isPointFree(offsetPose(tractor, ahead, right).point));
  };
}

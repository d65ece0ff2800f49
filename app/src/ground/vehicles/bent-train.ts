import type { Object3D } from 'three';
import { distance, type PlanPoint } from '../../core/plan';
import { isStraight } from './baggage-train';
import { SERVICE_KINDS } from './kinds';
import { createGroundPose, groundPoseOf, offsetPose, setGroundPose, yawTowards } from './motion';

/** People standing here would cover the tractor's front. */
const TRACTOR_CORNERS = [
  [1.2, -0.7],
  [1.2, 0.7],
] as const;

const tractor = createGroundPose();

/**
 * Searches take a train as straight. A bent one is not where they think until it has drawn ahead by its length, and it
 * cannot back. Answers for that first part of its way, where `canPoint` asks for a point, and nothing for the rest.
 */
export function bentTrainTest(
  object: Object3D,
  canPoint: ((point: PlanPoint) => boolean) | undefined,
): (point: PlanPoint, yaw: number) => boolean | undefined {
  const start = groundPoseOf(object);
  if (isStraight(object) || !canPoint) return () => undefined;
  return (point, yaw) => {
    const away = distance(point, start.point);
    if (away >= -SERVICE_KINDS.baggage.rear) return undefined;
    if (away > 0 && Math.cos(yawTowards(start.point, point) - start.yaw) <= 0) return false;
    setGroundPose(tractor, point[0], point[1], yaw);
    return TRACTOR_CORNERS.every(([ahead, right]) => canPoint(offsetPose(tractor, ahead, right).point));
  };
}

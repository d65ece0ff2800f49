import { maxSpeedBefore, nextSpeed } from '../../../aircraft/motion/ground/taxi-motion';
import { clampTimeStep } from '../../../aircraft/motion/motion-units';
import type { PlanPoint } from '../../../core/plan';

/** The last straight metres on which an aircraft rolls into its stand. */
export type RunIn = { start: PlanPoint; end: PlanPoint; length: number; yaw: number };
/** `speed` in m/s. */
type DockingSample = { point: PlanPoint; yaw: number; speed: number; parked: boolean; phase: string };

const TOP_SPEED_MPS = 2;
const BRAKE_MPS2 = 1.25;
const AT_END_M = 0.035;

const pointAt = ({ start, end }: RunIn, share: number): PlanPoint => [
  start[0] + (end[0] - start[0]) * share,
  start[1] + (end[1] - start[1]) * share,
];

/** Returns points on the last straight metres into a stand, at most a metre apart. */
export function runInPoints(runIn: RunIn): PlanPoint[] {
  const steps = Math.ceil(runIn.length);
  return Array.from({ length: steps + 1 }, (_, step) => pointAt(runIn, steps ? step / steps : 1));
}

/**
 * Creates the motion of an aircraft on the last straight metres into its stand. Each call of `sample` moves it on by
 * `dt` seconds, until it is parked.
 */
export function createDockingMotion(runIn: RunIn): { sample(dt: number): DockingSample } {
  const { length, yaw } = runIn;
  let distance = 0;
  let speed = 0;
  let parked = false;
  return {
    sample(dt) {
      if (!parked) {
        const step = clampTimeStep(dt);
        const speedToStopInTime = maxSpeedBefore(0, BRAKE_MPS2, length - distance);
        const speedAfterStep = nextSpeed(speed, Math.min(TOP_SPEED_MPS, speedToStopInTime), BRAKE_MPS2, step);
        distance = Math.min(length, distance + ((speed + speedAfterStep) / 2) * step);
        parked = length - distance < AT_END_M;
        speed = parked ? 0 : speedAfterStep;
      }
      const point = pointAt(runIn, parked ? 1 : distance / length);
      return { point, yaw, speed, parked, phase: parked ? '停妥（模型估算）' : '進位（模型估算）' };
    },
  };
}

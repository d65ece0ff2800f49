import { deviceClock } from './device-clock';

/** Longest time step that motion is designed for. */
export const MAX_STEP_S = 0.1;

/** A step may exceed `MAX_STEP_S` by this share of it, so that rounding errors do not cause one more step. */
const STEP_TOLERANCE = 0.001;

/** By how many milliseconds both clocks below are set back. Always 0, except while `moveWithClocksSetBack` runs. */
let clockDelayMs = 0;

/** The moment that the current frame shows, in Unix seconds by the device's clock. */
export const frameNowS = (): number => (deviceClock.now() - clockDelayMs) / 1000;
/** The moment that the current frame shows, in milliseconds of the monotonic clock `performance.now()`. */
export const framePerformanceNow = (): number => performance.now() - clockDelayMs;

/** Calls `move` with both clocks set back by `delayMs`, so that it sees an earlier moment. */
function moveWithClocksSetBack(delayMs: number, move: (dt: number) => void, dt: number): void {
  clockDelayMs = delayMs;
  try {
    move(dt);
  } finally {
    clockDelayMs = 0;
  }
}

const noDelayMs = () => 0;

/**
 * Simulates the time since the last frame. Divides a long time into short steps, so that movements are the same at a
 * low frame rate as at a high one. During each step, `frameNowS` and `framePerformanceNow` return the moment that the
 * step simulates.
 *
 * `getFrameDelayMs` returns how long ago the frame was due. It is not zero if the frame had to wait for a long task.
 */
export function advanceInSteps(elapsedS: number, move: (dt: number) => void, getFrameDelayMs = noDelayMs): void {
  const stepCount = Math.max(1, Math.ceil(elapsedS / MAX_STEP_S - STEP_TOLERANCE));
  const dt = elapsedS / stepCount;
  for (let stepsAfterThis = stepCount - 1; stepsAfterThis >= 0; stepsAfterThis--) {
    const msSinceEndOfStep = getFrameDelayMs() + stepsAfterThis * dt * 1000;
    moveWithClocksSetBack(msSinceEndOfStep, move, dt);
  }
}

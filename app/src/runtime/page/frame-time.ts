import { deviceClock } from './device-clock';

/** Longest time step that motion is designed for. */
export const MAX_STEP_S = 0.1;

/** A step may exceed `MAX_STEP_S` by this share of it, so that rounding errors do not cause one more step. */
const STEP_TOLERANCE = 0.001;

/** How many milliseconds ago the simulated moment was. Always 0, except while `moveAtEarlierTime` runs. */
let simulationLagMs = 0;

/** The moment that the current frame shows, in Unix seconds by the device's clock. */
export const frameNowS = (): number => (deviceClock.now() - simulationLagMs) / 1000;
/** The moment that the current frame shows, in milliseconds of the monotonic clock `performance.now()`. */
export const framePerformanceNow = (): number => performance.now() - simulationLagMs;

/** Calls `move` while `frameNowS` and `framePerformanceNow` return the moment that was `msAgo` milliseconds ago. */
function moveAtEarlierTime(msAgo: number, move: (dt: number) => void, dt: number): void {
  simulationLagMs = msAgo;
  try {
    move(dt);
  } finally {
    simulationLagMs = 0;
  }
}

const zeroMs = () => 0;

/**
 * Simulates the time since the last frame. Divides a long time into short steps, so that movements are the same at a
 * low frame rate as at a high one. During each step, `frameNowS` and `framePerformanceNow` return the moment that the
 * step simulates.
 *
 * `getFrameAgeMs` returns the time since the frame's timestamp. It is long if the frame had to wait for a long task.
 */
export function advanceInSteps(elapsedS: number, move: (dt: number) => void, getFrameAgeMs = zeroMs): void {
  const stepCount = Math.max(1, Math.ceil(elapsedS / MAX_STEP_S - STEP_TOLERANCE));
  const dt = elapsedS / stepCount;
  for (let stepsAfterThis = stepCount - 1; stepsAfterThis >= 0; stepsAfterThis--) {
    const msSinceEndOfStep = getFrameAgeMs() + stepsAfterThis * dt * 1000;
    moveAtEarlierTime(msSinceEndOfStep, move, dt);
  }
}

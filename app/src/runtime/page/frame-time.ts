import { deviceClock } from './device-clock';

/** Longest time step that motion is designed for. */
export const MAX_STEP_S = 0.1;

/** A step may exceed `MAX_STEP_S` by this share of it, so that rounding errors do not cause one more step. */
const STEP_TOLERANCE = 0.001;

/** How far both clocks below are set back, in milliseconds. Always 0, except while `simulateEarlierMoment` runs. */
let setBackMs = 0;

/** The moment that the current frame shows, in Unix seconds by the device's clock. */
export const frameNowS = (): number => (deviceClock.now() - setBackMs) / 1000;
/** The moment that the current frame shows, in milliseconds of the monotonic clock `performance.now()`. */
export const framePerformanceNow = (): number => performance.now() - setBackMs;

/** Calls `move` with both clocks set back by `msAgo`. */
function simulateEarlierMoment(msAgo: number, move: (dt: number) => void, dt: number): void {
  setBackMs = msAgo;
  try {
    move(dt);
  } finally {
    setBackMs = 0;
  }
}

const zeroMs = () => 0;

/**
 * Simulates the time since the last frame. Divides a long time into several steps, so that everything moves as on a
 * fast page and is only drawn less often. During each step, `frameNowS` and `framePerformanceNow` return the moment that
 * the step simulates.
 *
 * `getFrameAgeMs` returns how long ago the frame was due. It is not zero if the frame had to wait for a long task.
 */
export function advanceInSteps(elapsedS: number, move: (dt: number) => void, getFrameAgeMs = zeroMs): void {
  const stepCount = Math.max(1, Math.ceil(elapsedS / MAX_STEP_S - STEP_TOLERANCE));
  const dt = elapsedS / stepCount;
  for (let stepsAfterThis = stepCount - 1; stepsAfterThis >= 0; stepsAfterThis--) {
    const stepEndedMsAgo = getFrameAgeMs() + stepsAfterThis * dt * 1000;
    simulateEarlierMoment(stepEndedMsAgo, move, dt);
  }
}

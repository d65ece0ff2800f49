import { deviceClock } from './device-clock';

/** Longest time step that motion is designed for. */
export const MAX_STEP_S = 0.1;

/** A step may exceed `MAX_STEP_S` by this share of it, so that rounding errors do not cause one more step. */
const STEP_TOLERANCE = 0.001;

/**
 * Age of the moment that is being simulated. Both clocks below return that moment. 0 while `simulateEarlierMoment` does
 * not run.
 */
let simulatedAgeMs = 0;

/** The moment that the current frame shows, in Unix seconds by the device's clock. */
export const frameNowS = (): number => (deviceClock.now() - simulatedAgeMs) / 1000;
/** The moment that the current frame shows, in milliseconds of the monotonic clock `performance.now()`. */
export const frameMonotonicMs = (): number => performance.now() - simulatedAgeMs;

/** Calls `move`. Meanwhile both clocks return the moment `ageMs` ago. */
function simulateEarlierMoment(ageMs: number, move: (dt: number) => void, dt: number): void {
  simulatedAgeMs = ageMs;
  try {
    move(dt);
  } finally {
    simulatedAgeMs = 0;
  }
}

const noAge = () => 0;

/**
 * Simulates the time since the last frame. Divides a long time into several steps, so that everything moves as on a
 * fast page and is only drawn less often. During each step, `frameNowS` and `frameMonotonicMs` return the moment of
 * that step.
 *
 * `frameAgeMs` returns the age of the moment that the frame shows. It is not zero if the frame had to wait for a long
 * task.
 */
export function advanceInSteps(elapsedS: number, move: (dt: number) => void, frameAgeMs = noAge): void {
  const stepCount = Math.max(1, Math.ceil(elapsedS / MAX_STEP_S - STEP_TOLERANCE));
  const dt = elapsedS / stepCount;
  for (let stepsAfterThis = stepCount - 1; stepsAfterThis >= 0; stepsAfterThis--) {
    const stepAgeMs = frameAgeMs() + stepsAfterThis * dt * 1000;
    simulateEarlierMoment(stepAgeMs, move, dt);
  }
}

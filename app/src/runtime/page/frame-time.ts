import { deviceClock } from './device-clock';

/** Longest time step that motion is designed for. */
export const MAX_STEP_S = 0.1;

/** A step may exceed `MAX_STEP_S` by this share of it, so that rounding errors do not cause one more step. */
const STEP_TOLERANCE = 0.001;

/** Age of the moment that `advanceInSteps` is simulating. 0 while it is not running. */
let currentStepAgeMs = 0;
const timeOfCurrentStep = (nowMs: number): number => nowMs - currentStepAgeMs;

/** The moment that the current frame shows, in Unix seconds by the device's clock. */
export const frameNowS = (): number => timeOfCurrentStep(deviceClock.now()) / 1000;
/** The moment that the current frame shows, in milliseconds of the monotonic clock `performance.now()`. */
export const frameMonotonicMs = (): number => timeOfCurrentStep(performance.now());

const noDelay = () => 0;

/**
 * Simulates the time since the last frame. Divides a long time into several steps, so that everything moves as on a
 * fast page and is only drawn less often. During each step, `frameNowS` and `frameMonotonicMs` return the moment of
 * that step.
 *
 * `frameAgeMs` returns the age of the moment that the frame shows. It is not zero if the frame had to wait for a long
 * task.
 */
export function advanceInSteps(elapsedS: number, move: (dt: number) => void, frameAgeMs = noDelay): void {
  const stepCount = Math.max(1, Math.ceil(elapsedS / MAX_STEP_S - STEP_TOLERANCE));
  const dt = elapsedS / stepCount;
  try {
    for (let remainingSteps = stepCount - 1; remainingSteps >= 0; remainingSteps--) {
      currentStepAgeMs = frameAgeMs() + remainingSteps * dt * 1000;
      move(dt);
    }
  } finally {
    currentStepAgeMs = 0;
  }
}

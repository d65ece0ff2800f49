import { deviceClock } from './device-clock';

/** Longest time step that motion is designed for. */
export const MAX_STEP_S = 0.1;

/** How far the moment that is being simulated lies before now. */
let behindMs = 0;

/** The moment that the current frame shows, in Unix seconds by the device's clock. */
export const frameNowS = (): number => (deviceClock.now() - behindMs) / 1000;
/** The same moment on the monotonic clock of `performance.now()`, milliseconds. */
export const frameSteadyMs = (): number => performance.now() - behindMs;

const noLatenessMs = () => 0;

/**
 * Simulates the time since the last frame. A slow page does it in several steps, and both clocks above return the moment of
 * each step. So everything moves as on a fast page, and is only drawn less often. `lateMs` returns how long ago the moment
 * of the frame was, because a frame that had to wait for a long task shows the time before that task.
 */
export function advanceInSteps(elapsedS: number, move: (dt: number) => void, lateMs = noLatenessMs): void {
  const steps = Math.max(1, Math.ceil(elapsedS / MAX_STEP_S - 0.001));
  const dt = elapsedS / steps;
  try {
    for (let remainingSteps = steps - 1; remainingSteps >= 0; remainingSteps--) {
      behindMs = lateMs() + remainingSteps * dt * 1000;
      move(dt);
    }
  } finally {
    behindMs = 0;
  }
}

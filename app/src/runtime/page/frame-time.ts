import { deviceClock } from './device-clock';

/** What moves is made for ten steps a second and more. */
export const MAX_STEP_S = 0.1;

/** How long before now the moment lies that is being played. */
let behindMs = 0;

/** Unix seconds by the device's clock: at the moment that a frame plays. */
export const frameNowS = (): number => (deviceClock.now() - behindMs) / 1000;
/** A steady clock, milliseconds, at the moment that a frame plays. */
export const frameSteadyMs = (): number => performance.now() - behindMs;

/** None: played up to now. */
const notLate = () => 0;

/**
 * Plays the time since the last picture. A slow page plays it in several steps, and in each of them both clocks tell its
 * moment: so whatever moves does the same there as on a fast page, and is only drawn less often. `lateMs` tells how long
 * ago the moment of the picture was: a display frame that had to wait for a long task shows the time before that.
 */
export function advanceInSteps(elapsedS: number, move: (dt: number) => void, lateMs = notLate): void {
  const steps = Math.max(1, Math.ceil(elapsedS / MAX_STEP_S - 0.001));
  const dt = elapsedS / steps;
  try {
    for (let left = steps - 1; left >= 0; left--) {
      behindMs = lateMs() + left * dt * 1000;
      move(dt);
    }
  } finally {
    behindMs = 0;
  }
}

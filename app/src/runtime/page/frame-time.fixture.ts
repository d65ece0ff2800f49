import { vi } from 'vitest';
import { advanceInSteps } from './frame-time';

/**
 * Plays so many seconds of a page that draws a picture every `frameS`. A test with fake timers has them moved along:
 * `vi.useFakeTimers({ toFake: ['Date', 'performance'], now })` leaves requests real.
 */
export function advanceFrames(seconds: number, frameS: number, move: (dt: number) => void): void {
  for (let left = Math.round(seconds / frameS); left > 0; left--) {
    if (vi.isFakeTimers()) vi.advanceTimersByTime(frameS * 1000);
    advanceInSteps(frameS, move);
  }
}

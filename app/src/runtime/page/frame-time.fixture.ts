import { vi } from 'vitest';
import { advanceInSteps } from './frame-time';

/**
 * Simulates some seconds of a page that draws a frame every `frameS`. Fake timers advance with it. A test that needs
 * real requests fakes only the clocks: `vi.useFakeTimers({ toFake: ['Date', 'performance'], now })`.
 */
export function advanceFrames(seconds: number, frameS: number, move: (dt: number) => void): void {
  for (let left = Math.round(seconds / frameS); left > 0; left--) {
    if (vi.isFakeTimers()) vi.advanceTimersByTime(frameS * 1000);
    advanceInSteps(frameS, move);
  }
}

import { vi } from 'vitest';
import { playInSteps } from './played-time';

/**
 * Plays so many seconds of a page that draws a picture every `frameS`. Date and performance must be fake: they move with
 * the pictures alone, as `vi.useFakeTimers({ toFake: ['Date', 'performance'], now })` has them, where requests stay real.
 */
export function playPictures(seconds: number, frameS: number, move: (dt: number) => void): void {
  for (let left = Math.round(seconds / frameS); left > 0; left--) {
    vi.advanceTimersByTime(frameS * 1000);
    playInSteps(frameS, move);
  }
}

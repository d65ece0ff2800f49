import { isNumber } from '../motion-units';

/** Seconds by which the scene is drawn late, so that there are usually reports before and after the drawn moment. */
export const OBSERVATION_DISPLAY_DELAY = 30;
const CATCH_UP = 1.25;

/** Returns the next render time. It never goes back, and runs at most a quarter faster than real time to catch up. */
function advanceRenderClock(current: number | null | undefined, target: number, dt: number): number {
  if (!isNumber(current)) return target;
  return Math.max(current, Math.min(target, current + CATCH_UP * Math.max(0, dt)));
}

type DelayedRenderClock = {
  /**
   * Moves the clock on, and returns the moment to draw, which follows `serverTime` (seconds) at the delay. `nowSeconds`
   * comes from a steady clock, and only measures the time between calls.
   */
  advance(serverTime: number, nowSeconds: number): number;
  /** Lets the next call return the delayed server time at once, without catching up. */
  reset(): void;
};

export function createDelayedRenderClock(delay = OBSERVATION_DISPLAY_DELAY): DelayedRenderClock {
  let time: number | null = null;
  let previousSeconds: number | null = null;
  return {
    advance(serverTime, nowSeconds) {
      const dt = previousSeconds === null ? 0 : Math.max(0, nowSeconds - previousSeconds);
      previousSeconds = nowSeconds;
      time = advanceRenderClock(time, serverTime - delay, dt);
      return time;
    },
    reset() {
      time = null;
      previousSeconds = null;
    },
  };
}

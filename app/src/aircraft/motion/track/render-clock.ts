import { isNumber } from '../motion-units';

/** Seconds: the scene shows what was observed this long ago, so that it moves between two reports. */
export const OBSERVATION_DISPLAY_DELAY = 30;
const CATCH_UP = 1.25;

/** The next render time: it never runs backwards, and catches up at most a quarter faster than real time. */
function advanceRenderClock(current: number | null | undefined, target: number, dt: number): number {
  if (!isNumber(current)) return target;
  return Math.max(current, Math.min(target, current + CATCH_UP * Math.max(0, dt)));
}

type DelayedRenderClock = {
  /** `target` is the page clock, `nowSeconds` a steady clock that measures the step. */
  advance(target: number, nowSeconds: number): number;
  /** The next call starts again at the delayed target. */
  reset(): void;
};

export function createDelayedRenderClock(delay = OBSERVATION_DISPLAY_DELAY): DelayedRenderClock {
  let time: number | null = null;
  let reading: number | null = null;
  return {
    advance(target, nowSeconds) {
      const dt = reading === null ? 0 : Math.max(0, nowSeconds - reading);
      reading = nowSeconds;
      time = advanceRenderClock(time, target - delay, dt);
      return time;
    },
    reset() {
      time = null;
      reading = null;
    },
  };
}

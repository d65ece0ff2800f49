/** Less does no harm, and the next answer of a server puts it right. */
const LEAP_MS = 30_000;

/**
 * The device's time, epoch milliseconds. It runs on evenly when somebody sets the clock back, so that neither a pause
 * lasts an hour longer nor new data count as of the future. Ahead it leaps along: a sleeping phone halts its steady
 * clock, and only a server can tell that from a clock that was set.
 */
export function createDeviceClock(calendar = () => Date.now(), steady = () => performance.now()) {
  let aheadMs = Number.NaN;
  let setBackMs = 0;
  let leaps = 0;
  return {
    now(): number {
      const now = calendar();
      const ahead = now - steady();
      const leap = ahead - aheadMs;
      aheadMs = ahead;
      if (Math.abs(leap) > LEAP_MS) {
        setBackMs = Math.max(0, setBackMs - leap);
        leaps += 1;
      }
      return now + setBackMs;
    },
    /** How often the calendar leapt, either way: a reason to ask a server for the time. */
    get leaps(): number {
      return leaps;
    },
    /** As on a new page. */
    restart(): void {
      aheadMs = Number.NaN;
      setBackMs = 0;
    },
  };
}

/** The page's own. Pauses are measured by it; what a server says is compared with `pageNow`. */
export const deviceClock = createDeviceClock();

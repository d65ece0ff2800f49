/**
 * Minimum change of the device's clock, compared with the monotonic clock, that counts as a jump. Smaller ones do no
 * harm, and the next server response corrects them.
 */
const MIN_JUMP_MS = 30_000;

/**
 * The device's time in Unix milliseconds. Jumps of the device's clock are found by comparison with a monotonic clock.
 *
 * - When the device's clock is set back, this one runs on, so that waits do not become longer and new data do not seem
 *   to be from the future.
 * - When the device's clock jumps forward, this one follows. The phone may simply have slept: the monotonic clock stops
 *   meanwhile, so sleep looks like a jump.
 */
export function createDeviceClock(calendarNow = () => Date.now(), steadyNow = () => performance.now()) {
  let lastOffsetMs = Number.NaN;
  let correctionMs = 0;
  let jumpCount = 0;
  return {
    now(): number {
      const now = calendarNow();
      const offsetMs = now - steadyNow();
      const jumpMs = offsetMs - lastOffsetMs;
      lastOffsetMs = offsetMs;
      if (Math.abs(jumpMs) > MIN_JUMP_MS) {
        correctionMs = Math.max(0, correctionMs - jumpMs);
        jumpCount += 1;
      }
      return now + correctionMs;
    },
    /**
     * How often the device's clock has jumped, forward or back. After a jump, the time should be requested from a
     * server.
     */
    get jumpCount(): number {
      return jumpCount;
    },
    /** Follows the device's clock again, without corrections for earlier jumps. Does not reset `jumpCount`. */
    restart(): void {
      lastOffsetMs = Number.NaN;
      correctionMs = 0;
    },
  };
}

/** The clock for durations on this device. It is not set to the server's time: compare server times with `pageNow`. */
export const deviceClock = createDeviceClock();

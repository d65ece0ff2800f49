import { expect, test } from 'vitest';
import { createDeviceClock } from './device-clock';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

test('runs on when the clock is set back and corrected again, and follows it when it is set forward', () => {
  let [calendar, steady] = [HOUR, 0];
  const clock = createDeviceClock(
    () => calendar,
    () => steady,
  );
  /** The minutes since its start, and the number of jumps. */
  function after(minutes: number, { set = 0, asleep = 0 }): [number, number] {
    calendar += (minutes + set + asleep) * MINUTE;
    steady += minutes * MINUTE;
    return [(clock.now() - HOUR) / MINUTE, clock.jumpCount];
  }
  expect(after(0, {})).toEqual([0, 0]);
  expect(after(1, {})).toEqual([1, 0]);
  expect(after(1, { set: -60 })).toEqual([2, 1]);
  expect(after(30, {})).toEqual([32, 1]);
  expect(after(1, { set: 60 })).toEqual([33, 2]);
  expect(after(1, { asleep: 480 })).toEqual([514, 3]);
});

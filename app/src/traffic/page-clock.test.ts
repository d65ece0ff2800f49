import { expect, test } from 'vitest';
import { createPageClock } from './page-clock';

test('it runs on evenly while answers tell whole seconds, and follows a server whose clock is another', () => {
  let device = 1000.9;
  const clock = createPageClock(() => device);
  clock.follow(1000);
  device = 1015.1;
  clock.follow(1015);
  expect(clock.now()).toBe(1015.1);
  clock.follow(1022);
  expect(clock.now()).toBeCloseTo(1022);
  clock.follow(5000);
  expect(clock.now()).toBeCloseTo(1030.1);
});

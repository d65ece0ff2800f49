/*
 * Drives a bus through `stepGuidedMotion` with hand-made states and targets. The table checks
 * where the bus ends up, and the last test covers the cases in which smooth driving is given up.
 */
import { expect, test } from 'vitest';
import {
  type GuidedMotionState,
  type GuidedMotionTarget,
  guidedMotionProfiles,
  stepGuidedMotion,
} from './guided-motion';

const { bus } = guidedMotionProfiles;
const rolling = (speed: number): GuidedMotionState => ({
  key: '',
  sign: 1,
  distance: 0,
  speed,
  time: 0,
  correcting: false,
});

test.each<[string, number, Partial<GuidedMotionTarget>, number]>([
  ['reaches an estimate that stands still', 0, { distance: 10 }, 10],
  ['brakes and stops when it is not active', 9, { distance: 500, speed: 9, active: false }, 9 ** 2 / (2 * bus.braking)],
  ['stops at the end of its path', 9, { distance: 500, speed: 9, end: 40 }, 40],
])('a vehicle %s', (_, speed, target, end) => {
  const state = rolling(speed);
  // Simulates 120 seconds. Checking every frame also catches a bus that overshoots and then comes
  // back.
  for (let frame = 1; frame <= 1200; frame++) {
    stepGuidedMotion(state, { distance: 0, ...target, now: frame / 10 }, 0.1, bus);
    expect(state.distance).toBeLessThan(end + 0.01);
  }
  expect(state.distance).toBeCloseTo(end, 1);
});

test('a vehicle jumps only when its trip changes, and starts from rest after a pause', () => {
  const target = { distance: 900, speed: 10, now: 3 };
  expect(stepGuidedMotion(rolling(10), target, 0.1, bus)).toMatchObject({ distance: 0, speed: 0 });
  // The lag of 900 m caps the correction at 2 m/s, so 12 m/s is desired, but acceleration allows
  // only 10 + 1.2 × 0.1 = 10.12.
  expect(stepGuidedMotion(rolling(10), { ...target, now: 0.1 }, 0.1, bus)).toMatchObject({
    speed: 10.12,
    correcting: true,
  });
  expect(stepGuidedMotion(rolling(10), { ...target, key: 'next' }, 0.1, bus)).toMatchObject({
    distance: 900,
    speed: 0,
  });
});

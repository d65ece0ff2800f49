/*
 * Checks the tracker's state changes and `locationBoundsOf` without a real receiver.
 * `createTracker` passes in a fake geolocation that keeps the tracker's two callbacks, so a test
 * plays the receiver through `locate` and `fail` once `start` has run. Fake timers drive both
 * `Date.now` and the expiry timer, so advancing them ages a fix and also fires the timer that
 * marks it stale.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PositionFailure, PositionFix } from './device-location';
import { createLocationTracker, type LocationState, locationBoundsOf } from './tracker';

const frame = { lat: 25, lon: 121, bearing: 90 }; // +x is east, -z north
const DEGREE_M = 111320;

function createTracker(options: { secure?: boolean } = {}) {
  let succeed = (_fix: PositionFix) => {};
  let fail = (_failure: PositionFailure) => {};
  const changes: LocationState[] = [];
  const geolocation = {
    watchPosition(success: typeof succeed, failure: typeof fail = () => {}) {
      // The callbacks are kept even after `clearWatch`, so a test can deliver a late position from
      // a watch that has ended.
      succeed = success;
      fail = failure;
      return 1;
    },
    clearWatch: vi.fn(),
  };
  const tracker = createLocationTracker({
    frame,
    bounds: [-500, 500, -500, 500],
    geolocation,
    secure: true,
    onChange: (state) => changes.push(state),
    ...options,
  });
  // Moves only along the meridian of the frame's origin: `locate(100)` gives a z of about -100,
  // and `locate(501)` lies just beyond the bound of -500.
  const locate = (northM: number, more: Partial<PositionFix['coords']> = {}, timestamp = Date.now()) =>
    succeed({ coords: { latitude: 25 + northM / DEGREE_M, longitude: 121, accuracy: 4, ...more }, timestamp });
  return { tracker, changes, geolocation, locate, fail: (code: number) => fail({ code }) };
}

beforeEach(() => vi.useFakeTimers({ now: 1_800_000_000_000 }));
afterEach(() => vi.useRealTimers());

test('a fix becomes stale at the age of two minutes', () => {
  const { tracker, locate } = createTracker();
  tracker.start();
  expect(tracker.state).toEqual({ status: 'locating', active: true });
  locate(100);
  expect(tracker.state.status).toBe('inside');
  expect(tracker.state.point![1]).toBeCloseTo(-100);
  vi.advanceTimersByTime(119_999);
  expect(tracker.state.status).toBe('inside');
  vi.advanceTimersByTime(1);
  expect(tracker.state).toMatchObject({ status: 'stale', active: true, waiting: false });

  locate(501);
  expect(tracker.state.status).toBe('outside');
  locate(0, {}, Date.now() - 1); // older than the current fix
  expect(tracker.state.status).toBe('outside');

  // Starting again drops the shown fix; otherwise the next position would be ignored as older than
  // it.
  tracker.start();
  locate(0, {}, Date.now() - 120_000);
  expect(tracker.state.status).toBe('stale');
});

test('keeps the last fix for two minutes of failures, then clears it, and stops if permission is denied', () => {
  const { tracker, locate, fail, geolocation } = createTracker();
  tracker.start();
  locate(0);
  vi.advanceTimersByTime(30_000);
  fail(3);
  expect(tracker.state).toMatchObject({ status: 'inside', waiting: true });
  // The fix is now 30 + 90 = 120 s old, which no longer counts as recent, so the next failure
  // removes it.
  vi.advanceTimersByTime(90_000);
  fail(3);
  expect(tracker.state).toEqual({ status: 'timeout', active: true });
  locate(0, { accuracy: Number.NaN });
  expect(tracker.state.status).toBe('unavailable');
  // A lead of 5000 ms is still accepted; this is 1 ms more.
  locate(0, {}, Date.now() + 5001);
  expect(tracker.state.status).toBe('unavailable');
  locate(0);
  fail(1);
  expect(tracker.state).toEqual({ status: 'denied', active: false });
  expect(geolocation.clearWatch).toHaveBeenCalledWith(1);
  // Long enough for the expiry timer of the last fix to fire if the denial had not cancelled it.
  vi.advanceTimersByTime(200_000);
  expect(tracker.state.status).toBe('denied');
});

test('ignores positions of a watch that has ended', () => {
  const { tracker, locate } = createTracker();
  tracker.start();
  tracker.pause();
  locate(0);
  expect(tracker.state).toMatchObject({ status: 'paused', active: false });
  tracker.resume();
  expect(tracker.state.status).toBe('locating');
  tracker.stop();
  locate(0);
  expect(tracker.state).toEqual({ status: 'idle', active: false });
});

test("uses the receiver's heading while it moves, otherwise the direction between two distant fixes", () => {
  const { tracker, locate } = createTracker();
  tracker.start();
  const courseAfter = (delayMs: number, ...fix: Parameters<typeof locate>) => {
    vi.advanceTimersByTime(delayMs);
    locate(...fix);
    return tracker.state.fix!.course;
  };
  expect(courseAfter(0, 0, { heading: 200, speed: 0.5 })).toEqual({ bearing: 200, source: 'gps' });
  expect(courseAfter(1000, 5.9, { heading: 200, speed: 0.2 })).toBeUndefined(); // needs at least 1.5 x 4 m
  // Measured from the fix before, although that one had no course: 5.9 to -0.2 is 6.1 m south,
  // just over the 6 m needed.
  expect(courseAfter(1000, -0.2, { heading: 200, speed: 0.2 })).toMatchObject({ source: 'movement', bearing: 180 });
  // One millisecond over the longest interval, so the 50 m do not count.
  expect(courseAfter(30_001, 50)).toBeUndefined();
  // The worse accuracy decides: 1.5 x 20 m asks for 30 m, and the fixes are 20 m apart.
  expect(courseAfter(1000, 70, { accuracy: 20 })).toBeUndefined();
  // A heading must be below 360, so this one is dropped, and the position has not moved.
  expect(courseAfter(1000, 70, { heading: 360 })).toBeUndefined();
});

test('does not request the position in an insecure context', () => {
  const { tracker } = createTracker({ secure: false });
  tracker.start();
  expect(tracker.state).toEqual({ status: 'insecure', active: false });
});

test('the bounds cover the airport and its surroundings', () => {
  const scene = { meta: { bounds: [0, 10, 0, 10] }, context_meta: { bounds: [-5, 5, 2, 20] } };
  expect(locationBoundsOf(scene)).toEqual([-5, 10, 0, 20]);
  // Valid bounds of the separate file replace the scene's own boxes instead of being merged with
  // them.
  expect(locationBoundsOf(scene, { meta: { bounds: [-90, 90, -60, 60] } })).toEqual([-90, 90, -60, 60]);
  // Bounds without width or depth are invalid, so the box around the outline's points is used.
  const outline = { points: [[3, 4], [-1, 9], [2, 0]] }; // biome-ignore format: one outline
  expect(locationBoundsOf({ meta: { bounds: [1, 1, 0, 0], airport_boundary: outline } })).toEqual([-1, 3, 0, 9]);
  expect(() => locationBoundsOf({ meta: {} })).toThrow('目前場景沒有可用的定位範圍');
});

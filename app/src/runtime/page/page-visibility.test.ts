// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { trackAppForeground } from '../native/app-foreground';
import { nativeApp } from '../native/native-bridge';
import type { AirportAppRuntime } from '../runtime-object';
import { createForegroundInterval, isAppForeground } from './page-visibility';

// Vitest moves this call above the imports, so trackAppForeground already gets the mocked
// addListener when its module loads.
vi.mock('../native/native-bridge', () => ({ nativeApp: { addListener: vi.fn() } }));

/**
 * Shared and changed in place. The interval reads it through a function at each check, so a new
 * value counts without any event.
 */
const runtime = { native: true, foreground: true };
let hidden = false;
const announce = (event: string) => document.dispatchEvent(new Event(event));

beforeEach(() => {
  vi.useFakeTimers();
  hidden = false;
  runtime.foreground = true;
  // The getter reads the variable at each access, so a test hides the page by assigning to it. It
  // must be configurable, because it is defined again before each test.
  Object.defineProperty(document, 'hidden', { configurable: true, get: () => hidden });
});
afterEach(() => vi.useRealTimers());

test('treats a browser page as being in the foreground, and the app only while it is visible and active', () => {
  hidden = true;
  expect(isAppForeground()).toBe(true);
  expect(isAppForeground({ runtime })).toBe(false);
  hidden = false;
  expect(isAppForeground({ runtime })).toBe(true);
  expect(isAppForeground({ runtime: { ...runtime, foreground: false } })).toBe(false);
});

test('pauses polling while the page is hidden, and restarts it with a full period', () => {
  const poll = vi.fn();
  const interval = createForegroundInterval(poll, 1000, { runtime: () => runtime });
  expect(poll).not.toHaveBeenCalled();
  // Ticks fall at 1000 and 2000 ms. The remaining 500 ms are lost when the page is hidden, since
  // the timer is cancelled and not paused midway.
  vi.advanceTimersByTime(2500);
  expect(poll).toHaveBeenCalledTimes(2);

  hidden = true;
  announce('visibilitychange');
  expect(interval.active).toBe(false);
  vi.advanceTimersByTime(5000);
  hidden = false;
  announce('visibilitychange');
  announce('airport-app-visibility'); // Must not start a second timer.
  vi.advanceTimersByTime(999);
  expect(poll).toHaveBeenCalledTimes(2);
  vi.advanceTimersByTime(1);
  expect(poll).toHaveBeenCalledTimes(3);

  // No event is sent here, so tick itself has to notice the background. It stops the timer and
  // skips the callback, which leaves the count at 3.
  runtime.foreground = false; // The timer runs before the event arrives.
  vi.advanceTimersByTime(1000);
  expect(poll).toHaveBeenCalledTimes(3);
  expect(interval.active).toBe(false);
  runtime.foreground = true;
  announce('airport-app-visibility');
  expect(interval.active).toBe(true);

  // The pagehide event already disposes the interval, so the explicit call shows that a second
  // disposal does no harm. The later event must not start the timer again.
  window.dispatchEvent(new Event('pagehide'));
  interval.dispose();
  announce('visibilitychange');
  vi.advanceTimersByTime(5000);
  expect([interval.active, poll.mock.calls.length, vi.getTimerCount()]).toEqual([false, 3, 0]);
});

test('updates the runtime before the page is notified, and stops the entry sound', async () => {
  const handle = { remove: vi.fn(async () => {}) };
  vi.mocked(nativeApp.addListener).mockResolvedValue(handle);
  globalThis.airportAppRuntime = runtime as AirportAppRuntime;
  document.body.innerHTML = '<audio id="airport-loading-sound"></audio>';
  const pause = vi.spyOn(document.querySelector('audio')!, 'pause');
  const heard: boolean[] = [];
  // Records what a listener sees during the event. If the event came before the update, the list
  // would be true, false and not false, true.
  document.addEventListener('airport-app-visibility', () => heard.push(isAppForeground()));

  trackAppForeground();
  trackAppForeground();
  expect(nativeApp.addListener).toHaveBeenCalledTimes(1);
  const onChange = vi.mocked(nativeApp.addListener).mock.calls[0][1] as (state: { isActive: boolean }) => void;
  onChange({ isActive: false });
  onChange({ isActive: true });
  expect(heard).toEqual([false, true]);
  expect(pause).toHaveBeenCalledTimes(1);

  window.dispatchEvent(new Event('pagehide'));
  // The mocked addListener delivers its handle through a promise, so pending promise callbacks
  // have to run before the removal can be counted.
  await vi.runAllTimersAsync();
  expect(handle.remove).toHaveBeenCalledTimes(1);
  globalThis.airportAppRuntime = undefined;
});

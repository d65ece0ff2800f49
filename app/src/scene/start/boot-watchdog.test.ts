// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installBootWatchdog } from './boot-watchdog';

// The fake clock has to be in place before the watchdog sets its deadline. The load state sits on
// `body` itself, so new inner HTML does not remove it, and it would leak into the next test.
beforeEach(() => {
  vi.useFakeTimers();
  delete document.body.dataset['sceneLoadState'];
  document.body.innerHTML = `<div id="loading"></div><section id="error-panel" hidden><p id="error-message"></p>
    <button id="scene-error-retry"></button></section><i id="scene-entry"></i>`;
});
afterEach(() => vi.useRealTimers());

/**
 * Returns null while the panel is hidden, so one check covers both the visibility and the message.
 */
const shownError = () =>
  document.getElementById('error-panel')!.hidden ? null : document.getElementById('error-message')!.textContent;

test.each([
  [false, 45_000, '場景程式載入逾時，請檢查連線後重試。'],
  [true, 20_000, '此機場的必要程式尚未下載，請連線後重試。'],
])('gives the modules time to start (offline: %s, %i ms)', (offline, limit, message) => {
  const events = new EventTarget();
  const reload = vi.fn();
  installBootWatchdog({ events, isOffline: () => offline, reload });
  // Stops 1 ms before the limit, then takes the last step, which pins the deadline exactly.
  vi.advanceTimersByTime(limit - 1);
  expect(shownError()).toBeNull();
  vi.advanceTimersByTime(1);
  expect(shownError()).toBe(message);
  expect(document.getElementById('loading')!.hidden).toBe(true);
  expect(document.body.dataset['sceneLoadState']).toBe('error');
  document.getElementById('scene-error-retry')!.click();
  expect(reload).toHaveBeenCalledTimes(1);
});

test('shows no error if a module starts in time', () => {
  installBootWatchdog({ events: new EventTarget(), isOffline: () => false });
  // The mark is set after the installation, so the deadline has to look at it when it fires.
  document.getElementById('loading')!.dataset['booted'] = 'true';
  vi.advanceTimersByTime(60_000);
  expect(shownError()).toBeNull();
});

test('shows an error at once if a module file is missing', () => {
  installBootWatchdog({ isOffline: () => false });
  // Neither event bubbles, but the capturing listener on `window` sees both. The id of the target
  // tells them apart.
  document.getElementById('error-panel')!.dispatchEvent(new Event('error')); // as from a picture
  expect(shownError()).toBeNull();
  document.getElementById('scene-entry')!.dispatchEvent(new Event('error'));
  expect(shownError()).toBe('場景程式無法載入，請重新載入。');
});

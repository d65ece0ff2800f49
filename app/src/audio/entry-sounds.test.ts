// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bindEntrySound, playLoadingSound } from './entry-sounds';

const KEY = 'airport-entry-sound-v1';
/**
 * Resolves in a timer task, after the promise callbacks that follow play() have run.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));
let play: ReturnType<typeof vi.fn<() => Promise<void>>>;

beforeEach(() => {
  document.body.innerHTML = '<div id="loading"></div><audio id="airport-loading-sound" src="/beep.mp3" loop></audio>';
  play = vi.fn(async () => undefined);
  Object.assign(document.querySelector('audio')!, { play, pause: vi.fn(), load: vi.fn() });
});
afterEach(() => {
  // Makes a chime that the test has started remove its listeners from the document, which all
  // tests share; otherwise the next test's gestures would reach it too.
  window.dispatchEvent(new Event('pagehide'));
  localStorage.clear();
});

async function touch(isTrusted: boolean): Promise<void> {
  const event = new Event('pointerup', { bubbles: true });
  // Events dispatched by scripts are untrusted, so a real gesture has to be imitated.
  Object.defineProperty(event, 'isTrusted', { value: isTrusted });
  document.dispatchEvent(event);
  await settled();
}

// Only the exact text 'false' switches the chime off; a missing value and '0' leave it on.
test.each([
  [null, 1],
  ['true', 1],
  ['0', 1],
  ['false', 0],
])('with the stored setting %s, the chime plays %i times', async (stored, times) => {
  if (stored) localStorage.setItem(KEY, stored);
  playLoadingSound();
  await settled();
  // If the chime has already played, this gesture must not play it again: the count stays at 1.
  await touch(true);
  expect(play).toHaveBeenCalledTimes(times);
});

test('a blocked chime starts with a trusted gesture, but only while the loading screen is shown', async () => {
  play.mockRejectedValue(new Error('NotAllowedError'));
  playLoadingSound();
  await touch(false);
  // The one call is the immediate attempt; the untrusted event adds none.
  expect(play).toHaveBeenCalledTimes(1);
  await touch(true);
  expect(play).toHaveBeenCalledTimes(2);
  document.getElementById('loading')!.remove();
  await touch(true);
  document.dispatchEvent(new Event('visibilitychange'));
  expect(play).toHaveBeenCalledTimes(2);
});

test('leaving the page stops and unloads the chime', async () => {
  play.mockRejectedValue(new Error('NotAllowedError'));
  playLoadingSound();
  window.dispatchEvent(new Event('pagehide'));
  await touch(true);
  // The single call is the blocked attempt before pagehide.
  expect([play.mock.calls.length, document.querySelector('audio')!.hasAttribute('src')]).toEqual([1, false]);
});

test('the switch stores the choice, and follows changes made in other pages', () => {
  document.body.innerHTML = '<button id="airport-entry-sound"></button>';
  const control = document.querySelector('button')!;
  const { dispose } = bindEntrySound();
  expect([control.textContent, control.getAttribute('aria-checked')]).toEqual(['開啟', 'true']);
  control.click();
  expect([control.textContent, localStorage.getItem(KEY)]).toEqual(['關閉', 'false']);
  // A null key is what clearing the storage in another page sends. The new value is then null too,
  // which means "on".
  window.dispatchEvent(new StorageEvent('storage', { key: null }));
  expect(control.textContent).toBe('開啟');
  dispose();
  // Without dispose(), this click would change the label to '關閉'.
  control.click();
  expect(control.textContent).toBe('開啟');
});

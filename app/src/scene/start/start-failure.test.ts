// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { createSceneLoadStatus } from '../contracts/load-status';
import { showSceneFailure } from './start-failure';

// The first reason contains 'WebGL' and is replaced by a hint about hardware acceleration. The
// second does not, so it reaches the user unchanged.
test.each([
  ['Error creating WebGL context.', '瀏覽器無法啟用 WebGL。請開啟硬體加速後重新載入。'],
  ['機場建模器尚未接入：songshan', '機場建模器尚未接入：songshan'],
])('shows "%s" in the error panel', (reason, message) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  document.body.innerHTML =
    '<div id="loading"></div><section id="error-panel" hidden><p id="error-message"></p></section>';
  // The status and `showSceneFailure` both send to this target, so an error event from either
  // would be recorded.
  const events = new EventTarget();
  const failures: unknown[] = [];
  events.addEventListener('airport-scene-error', (event) => failures.push((event as CustomEvent).detail));
  const dispose = vi.fn();
  const towerSoundPreparation = { prepared: undefined, enabled: true, dispose } as never;
  const status = createSceneLoadStatus({ events, yieldControl: async () => {} });

  showSceneFailure(new Error(reason), { status, towerSoundPreparation }, { events });

  expect(document.getElementById('error-message')!.textContent).toBe(message);
  expect(document.getElementById('error-panel')!.hidden).toBe(false);
  expect(document.getElementById('loading')!.hidden).toBe(true);
  expect(document.body.dataset).toMatchObject({ sceneLoadState: 'error', sceneLoadMessage: message });
  // Exactly one 'airport-scene-error' arrives, although the status is told of the failure too and
  // 'airport-scene-load' is sent by both.
  expect(failures).toEqual([{ message }]);
  expect(dispose).toHaveBeenCalled();
});

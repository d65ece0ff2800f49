// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { createSceneLoadStatus, type SceneLoadDetail, withTimeout } from './load-status';

// Each test needs fresh elements, because an existing status line is reused by its id and would
// carry over text from the test before.
beforeEach(() => {
  document.body.innerHTML = '<div id="loading"><p id="loading-message"></p></div>';
});

test('work that takes too long is rejected with the given message', async () => {
  vi.useFakeTimers();
  const slow = withTimeout(new Promise(() => undefined), { timeout: 3000, message: '太久了' });
  // The expectation is attached before the clock advances, so that the rejection already has a
  // handler when it happens.
  const outcome = expect(slow).rejects.toThrow('太久了');
  await vi.advanceTimersByTimeAsync(3000);
  await outcome;
  await expect(withTimeout(Promise.resolve(7))).resolves.toBe(7);
  // The default timeout must be cleared even though the work finished first.
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

/**
 * Builds a status with its own event target and a switchable network flag. The listener is added
 * before the status is created, so `reports` also holds the report sent during creation.
 */
function setUp() {
  const events = new EventTarget();
  const network = { online: true };
  const reports: SceneLoadDetail[] = [];
  events.addEventListener('airport-scene-load', (event) => reports.push((event as CustomEvent).detail));
  const status = createSceneLoadStatus({ events, online: () => network.online, yieldControl: async () => undefined });
  const line = () => {
    const element = document.getElementById('scene-load-status')!;
    return element.hidden ? null : element.textContent;
  };
  const message = () => document.getElementById('loading-message')!.textContent;
  return { events, line, message, network, reports, status };
}

test('the loading screen shows the current stage; afterwards a line says which data are old or missing', async () => {
  const { events, line, message, network, reports, status } = setUp();
  expect(message()).toBe('讀取機場地圖資料…');
  await status.stage('scene', '建立航廈…');
  // The expected text is formatted with `toLocaleString` too, so the test passes in any locale.
  status.progress({ done: 1234, total: 5678, kind: 'filter-buildings' });
  expect(message()).toBe(`整理建物輪廓 ${(1234).toLocaleString()}／${(5678).toLocaleString()}`);
  expect(document.body.dataset['sceneLoadPhase']).toBe('scene');

  status.missingSurroundings();
  expect(line()).toBeNull(); // not before the scene is ready
  status.ready();
  expect(line()).toBe('部分周邊地景未載入');
  network.online = false;
  // Changing the flag alone reports nothing; the event makes the status read it again.
  events.dispatchEvent(new Event('offline'));
  expect(line()).toBe('離線模式・即時資訊暫停 · 部分周邊地景未載入');
  expect(reports.at(-1)).toMatchObject({ state: 'ready', offline: true, limited: true, cached: false });
});

test('nothing changes after a failure', () => {
  const { events, line, reports, status } = setUp();
  status.fail(new Error(''));
  // Counted after the failure: any later call that still got through would add a report. The
  // "online" event is ignored because failing removes the listeners.
  const count = reports.length;
  expect(reports.at(-1)).toMatchObject({ state: 'error', message: '場景資料無法載入' });
  status.ready();
  status.usedCache();
  status.fail(new Error('again'));
  events.dispatchEvent(new Event('online'));
  expect(reports).toHaveLength(count);
  expect(line()).toBeNull();
});

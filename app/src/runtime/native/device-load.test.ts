// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';

/**
 * The mock factory below is moved above the imports, so the object it reads has to be hoisted too.
 * The mocked functions read its fields at each call, so a test can switch platform or plugin by
 * assigning to them.
 */
const bridge = vi.hoisted(() => ({ native: true, available: true, plugin: {} as object }));
vi.mock('./native-bridge', () => ({
  isNativePlatform: () => bridge.native,
  isPluginAvailable: () => bridge.available,
  registerPlugin: () => bridge.plugin,
}));

type Report = { level?: unknown; lowPower?: unknown };

/** Installs the bridge on a new page. The plugin's `getState` settles when `resolveState` is called. */
async function openPage() {
  // The bridge keeps its installation promise in module scope. Without a fresh module, a second
  // page would get the first page's promise and would not call `addListener` on the new plugin.
  vi.resetModules();
  let resolveState: (state: Report) => void = () => undefined;
  let emitChange: (state: Report) => void = () => undefined;
  const remove = vi.fn(async () => undefined);
  const addListener = vi.fn(async (_name: string, listener: typeof emitChange) => {
    emitChange = listener;
    return { remove };
  });
  // It rejects so that the bridge has to swallow the failure itself; an unhandled rejection would
  // fail the test run.
  const recordQuality = vi.fn(async () => Promise.reject(new Error('full')));
  const getState = () => new Promise<Report>((done) => (resolveState = done));
  bridge.plugin = { addListener, getState, recordQuality };
  const { installDeviceLoadBridge } = await import('./device-load');
  const installed = installDeviceLoadBridge();
  // A second call must share the first installation, so `addListener` is still expected only once.
  void installDeviceLoadBridge();
  await vi.waitFor(() => expect(addListener).toHaveBeenCalledTimes(1));
  // Lets the installation get past `addListener` to `getState()`, which puts the real resolver in
  // place of the no-op.
  await Promise.resolve();
  return {
    // Wrapped, because both variables are reassigned later; returning their values could hand out
    // the initial no-ops.
    resolveState: (state: Report) => resolveState(state),
    emitChange: (state: Report) => emitChange(state),
    installed,
    remove,
    recordQuality,
  };
}

beforeEach(() => {
  // Disposes the bridge of the previous test. Its listeners sit on the shared document and would
  // survive a module reset.
  window.dispatchEvent(new Event('pagehide'));
  Object.assign(bridge, { native: true, available: true });
  globalThis.airportDeviceLoad = undefined;
  document.body.innerHTML = '<p>words</p><input /><div contenteditable=""><b>text</b></div>';
});

const suppressed = (selector: string) => {
  // It must bubble to reach the listener on the document, and be cancelable for `defaultPrevented`
  // to become true.
  const event = new Event('copy', { bubbles: true, cancelable: true });
  document.querySelector(selector)!.dispatchEvent(event);
  return event.defaultPrevented;
};

test('publishes the clamped state, and ignores a getState() result that is older than a change event', async () => {
  const { resolveState, emitChange, installed } = await openPage();
  const listener = vi.fn();
  window.addEventListener('airport-device-load', listener);
  // Arrives while `getState()` is pending, so the change count goes from 0 to 1 and the later
  // result with level 0 is dropped. Level 7 is clamped to 3, and 1 becomes true.
  emitChange({ level: 7, lowPower: 1 });
  resolveState({ level: 0 });
  await installed;
  expect(globalThis.airportDeviceLoad).toEqual({ level: 3, lowPower: true });
  expect(listener).toHaveBeenCalledTimes(1);
  // '2' is converted to 2, -1 is raised to 0, undefined and 'hot' give NaN and so fall back to 0,
  // and 1.5 is kept without rounding.
  const levels = ['2', -1, undefined, 'hot', 1.5].map((level) => {
    emitChange({ level });
    return globalThis.airportDeviceLoad?.level;
  });
  expect(levels).toEqual([2, 0, 0, 0, 1.5]);
});

test('publishes nothing after pagehide', async () => {
  const { resolveState, installed, remove } = await openPage();
  window.dispatchEvent(new Event('pagehide'));
  resolveState({ level: 2 });
  await installed;
  expect(remove).toHaveBeenCalled();
  expect(globalThis.airportDeviceLoad).toBeUndefined();
  expect(suppressed('p')).toBe(false);
});

test('in the app, text can be copied only from fields', async () => {
  const { resolveState, installed, recordQuality } = await openPage();
  resolveState({});
  await installed;
  // `b` is not editable itself, but `closest` finds the contenteditable element around it.
  expect(['p', 'input', 'b'].map(suppressed)).toEqual([true, false, false]);
  globalThis.airportQualityDiagnostic!({ ratio: 1 });
  expect(recordQuality).toHaveBeenCalledWith({ sample: '{"ratio":1}' });
});

test('in a browser, all text can be copied', async () => {
  bridge.native = false;
  // This test does not use `openPage`, so it needs its own reset; otherwise an installation
  // finished by an earlier test would be reused and `native` would not be read again.
  vi.resetModules();
  await (await import('./device-load')).installDeviceLoadBridge();
  expect(suppressed('p')).toBe(false);
});

// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';

const bridge = vi.hoisted(() => ({ native: true, available: true, plugin: {} as object }));
vi.mock('./native-bridge', () => ({
  isNativePlatform: () => bridge.native,
  isPluginAvailable: () => bridge.available,
  registerPlugin: () => bridge.plugin,
}));

type Report = { level?: unknown; lowPower?: unknown };

/** Installs the bridge of a fresh page; the plugin answers `getState` when told. */
async function open() {
  vi.resetModules();
  let answer: (state: Report) => void = () => undefined;
  let change: (state: Report) => void = () => undefined;
  const remove = vi.fn(async () => undefined);
  const addListener = vi.fn(async (_name: string, listener: typeof change) => {
    change = listener;
    return { remove };
  });
  const recordQuality = vi.fn(async () => Promise.reject(new Error('full')));
  const getState = () => new Promise<Report>((done) => (answer = done));
  bridge.plugin = { addListener, getState, recordQuality };
  const { installDeviceLoadBridge } = await import('./device-load');
  const installed = installDeviceLoadBridge();
  void installDeviceLoadBridge();
  await vi.waitFor(() => expect(addListener).toHaveBeenCalledTimes(1));
  await Promise.resolve();
  return {
    answer: (state: Report) => answer(state),
    change: (state: Report) => change(state),
    installed,
    remove,
    recordQuality,
  };
}

beforeEach(() => {
  window.dispatchEvent(new Event('pagehide'));
  Object.assign(bridge, { native: true, available: true });
  globalThis.airportDeviceLoad = undefined;
  document.body.innerHTML = '<p>words</p><input /><div contenteditable=""><b>text</b></div>';
});

const suppressed = (selector: string) => {
  const event = new Event('copy', { bubbles: true, cancelable: true });
  document.querySelector(selector)!.dispatchEvent(event);
  return event.defaultPrevented;
};

test('the page learns the state, within its bounds; a newer change wins over the first answer', async () => {
  const { answer, change, installed } = await open();
  const heard = vi.fn();
  window.addEventListener('airport-device-load', heard);
  change({ level: 7, lowPower: 1 });
  answer({ level: 0 });
  await installed;
  expect(globalThis.airportDeviceLoad).toEqual({ level: 3, lowPower: true });
  expect(heard).toHaveBeenCalledTimes(1);
  const levels = ['2', -1, undefined, 'hot', 1.5].map((level) => {
    change({ level });
    return globalThis.airportDeviceLoad?.level;
  });
  expect(levels).toEqual([2, 0, 0, 0, 1.5]);
});

test('a page that was left hears no more', async () => {
  const { answer, installed, remove } = await open();
  window.dispatchEvent(new Event('pagehide'));
  answer({ level: 2 });
  await installed;
  expect(remove).toHaveBeenCalled();
  expect(globalThis.airportDeviceLoad).toBeUndefined();
  expect(suppressed('p')).toBe(false);
});

test('only fields let their text be copied in the app', async () => {
  const { answer, installed, recordQuality } = await open();
  answer({});
  await installed;
  expect(['p', 'input', 'b'].map(suppressed)).toEqual([true, false, false]);
  globalThis.airportQualityDiagnostic!({ ratio: 1 });
  expect(recordQuality).toHaveBeenCalledWith({ sample: '{"ratio":1}' });
});

test('a browser keeps its own ways', async () => {
  bridge.native = false;
  vi.resetModules();
  await (await import('./device-load')).installDeviceLoadBridge();
  expect(suppressed('p')).toBe(false);
});

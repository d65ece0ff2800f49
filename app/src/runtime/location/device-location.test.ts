// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setPageVisible } from '../page/page-visibility.fixture';
import { type AppLocationPlugin, createGeolocation, createLocationSettings, type PositionFix } from './device-location';

const DENIED = '未允許位置存取，請在 Android 的 App 權限設定中允許定位。';
const fix: PositionFix = { coords: { latitude: 25, longitude: 121, accuracy: 8 }, timestamp: 1000 };
/**
 * Lets pending promise callbacks run without moving the clock, so that the timeouts of watches
 * stay where they are.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

/** Mocks a phone: its native location session, its permissions and the user's confirmation. */
function createPhone({ coarse = 'granted', precise = 'granted', confirmed = true } = {}) {
  const listeners = new Set<(event: never) => void>();
  // Both permission calls give this same answer, so a denied permission is still denied after the
  // request.
  const granted = { location: precise, coarseLocation: coarse };
  const plugin = {
    // The event's name is ignored: `emit` reaches the listeners of the settings and of the
    // geolocation alike.
    addListener: async (_name: string, listener: (event: never) => void) => {
      listeners.add(listener);
      return { remove: async () => void listeners.delete(listener) };
    },
    setEnabled: vi.fn(async (_options: { enabled: boolean }): Promise<{ error?: number }> => ({})),
    status: vi.fn(async () => ({ initialized: false, enabled: false, background: false })),
  } as unknown as AppLocationPlugin & { setEnabled: ReturnType<typeof vi.fn>; status: ReturnType<typeof vi.fn> };
  const permissions = { checkPermissions: vi.fn(async () => granted), requestPermissions: vi.fn(async () => granted) };
  const maps = {
    confirmLocationTracking: vi.fn(async () => ({ confirmed })),
    confirmRailGuidanceTracking: vi.fn(async () => ({ confirmed })),
  };
  const emit = (event: object) => {
    for (const listener of [...listeners]) listener(event as never);
  };
  return { plugin, permissions, maps, emit, listeners, isForeground: () => true };
}

beforeEach(() => {
  vi.useFakeTimers();
  // New settings read the switch from storage, so a value left by an earlier test would change
  // their first state.
  localStorage.clear();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  // The settings and geolocation objects of a test listen on the shared window. This event makes
  // them clean up, so that they do not react during the next test.
  window.dispatchEvent(new Event('pagehide'));
  vi.useRealTimers();
});

test('asks once for confirmation, stays on across pages, and goes off when the user ends the session', async () => {
  const phone = createPhone();
  const settings = createLocationSettings(phone);
  await settle();
  // The second call comes while the first confirmation is pending and must share its answer, hence
  // one dialog below.
  const answers = await Promise.all([settings.requestTracking(), settings.requestTracking()]);
  expect(answers).toEqual([
    { confirmed: true, enabled: true },
    { confirmed: true, enabled: true },
  ]);
  expect(phone.maps.confirmLocationTracking).toHaveBeenCalledTimes(1);
  // A second instance stands for another page: it starts switched on because it reads the stored
  // choice.
  expect(createLocationSettings(phone).state).toEqual({ enabled: true, busy: false, error: '' });

  await settle();
  phone.emit({ session_enabled: false });
  expect(settings.state.enabled).toBe(false);
  // Ending the session has also stored the choice, so a page opened afterwards starts switched
  // off.
  expect(createLocationSettings(phone).state.enabled).toBe(false);
});

// A row without a code tests the answer of the permission check. A row with a code makes the check
// itself fail, and 'X' has no text of its own, so the general one appears.
test.each([
  ['no permission', { coarse: 'denied', precise: 'denied' }, undefined, DENIED],
  ['location services off', {}, 'OS-PLUG-GLOC-0007', '裝置定位服務已關閉，請開啟 Android 定位服務後重試。'],
  ['any other failure', {}, 'X', '無法開啟定位，請確認裝置定位服務及 App 權限。'],
])('stays off and shows the reason: %s', async (_name, answers, code, error) => {
  const phone = createPhone(answers);
  if (code) phone.permissions.checkPermissions.mockRejectedValue(Object.assign(new Error(), { code }));
  const settings = createLocationSettings(phone);
  await settle();
  expect(await settings.setEnabled(true)).toBe(false);
  expect(settings.state).toEqual({ enabled: false, busy: false, error });
});

test('switches off if the session lacks the permission or fails to start', async () => {
  const phone = createPhone();
  const settings = createLocationSettings(phone);
  // The check at page start also calls the plugin's `setEnabled`. Without this wait, it could use
  // up the one-time answer set next.
  await settle();
  phone.plugin.setEnabled.mockResolvedValueOnce({ error: 1 });
  expect(await settings.setEnabled(true)).toBe(false);
  expect(settings.state.error).toBe(DENIED);
  // The denial above has already triggered its own call that switches the session off, so this
  // rejection is kept for the next attempt to switch on.
  phone.plugin.setEnabled.mockRejectedValueOnce(new Error());
  expect(await settings.setEnabled(true)).toBe(false);
  expect(settings.state.error).toBe('無法開始持續定位，請回到 App 檢查位置權限。');
});

test('stays off if the user switches off while the permission request is pending', async () => {
  const phone = createPhone();
  const settings = createLocationSettings(phone);
  await settle();
  let grant = (_answer: { location: string; coarseLocation: string }) => {};
  // Holds the permission check open until `grant` is called, so that the user can switch off in
  // between.
  phone.permissions.checkPermissions.mockReturnValueOnce(new Promise((resolve) => (grant = resolve)));
  const request = settings.setEnabled(true);
  // The confirmation has to resolve first. Only then does the switch become busy.
  await settle();
  expect(settings.state.busy).toBe(true);
  await settings.setEnabled(false);
  // The permission arrives too late: switching off has made the request outdated, so it must leave
  // the state alone.
  grant({ location: 'granted', coarseLocation: 'granted' });
  expect(await request).toBe(false);
  expect(settings.state).toEqual({ enabled: false, busy: false, error: '' });
});

test('accepts an approximate position for the map, but not for station recognition', async () => {
  // The approximate permission is enough to switch tracking on, so the switch stays on although
  // the guidance request resolves with false.
  const settings = createLocationSettings(createPhone({ precise: 'denied' }));
  await settle();
  expect(await settings.requestGuidanceTracking()).toBe(false);
  expect(settings.state).toMatchObject({
    enabled: true,
    error: '自動辨識車站需要精確位置，請開啟精確定位或使用手動修正。',
  });
});

test('compares the switch with the session when the app returns to the foreground', async () => {
  const phone = createPhone();
  const settings = createLocationSettings(phone);
  await settings.setEnabled(true);
  const comeBack = async (status: object) => {
    phone.plugin.status.mockResolvedValueOnce(status);
    setPageVisible(false);
    setPageVisible(true);
    await settle();
  };
  // Forgets the calls made while switching on, so that the next expectation sees just the one
  // caused by the return.
  phone.plugin.setEnabled.mockClear();
  await comeBack({ initialized: true, enabled: true, background: false });
  expect(phone.plugin.setEnabled.mock.calls).toEqual([[{ enabled: true }]]);
  // An initialized session that is no longer enabled has ended, so the switch follows it instead
  // of restarting it.
  await comeBack({ initialized: true, enabled: false, background: false });
  expect(settings.state.enabled).toBe(false);
});

test('watches receive fixes, timeouts and errors, and end when location is switched off', async () => {
  const phone = createPhone();
  const settings = createLocationSettings(phone);
  await settings.setEnabled(true);
  const geolocation = createGeolocation({ ...phone, settings });
  // The watch asks for the session's status when it starts, and this position becomes its first
  // fix.
  phone.plugin.status.mockResolvedValueOnce({ position: fix });
  const outcomes: unknown[] = [];
  const watch = () =>
    geolocation.watchPosition(
      (position) => outcomes.push(position.timestamp),
      ({ code }) => outcomes.push(`failed ${code}`),
    );
  watch();
  await settle();
  await vi.advanceTimersByTimeAsync(10_000);
  phone.emit({ error: 2 });
  await vi.advanceTimersByTimeAsync(60_000);
  // The fix arrives at 0 s and starts the timeout, which fires at 10 s. Error 2 follows, and the
  // next 60 s stay silent because neither failure starts a new timeout.
  expect(outcomes.splice(0)).toEqual([1000, 'failed 3', 'failed 2']);

  phone.emit({ error: 1 });
  phone.emit(fix);
  // The denial switches tracking off, which clears the watch, so the fix sent after it is not
  // delivered.
  expect(outcomes.splice(0)).toEqual(['failed 1']);
  expect(settings.state.error).toBe(DENIED);

  watch();
  expect(outcomes).toEqual([]); // callbacks never run during watchPosition()
  await settle();
  expect(outcomes).toEqual(['failed 1']);
});

test('removes all listeners and timers at pagehide', async () => {
  const phone = createPhone();
  const settings = createLocationSettings(phone);
  await settings.setEnabled(true);
  createGeolocation({ ...phone, settings }).watchPosition(() => {});
  await settle();
  // One listener belongs to the settings and waits for the end of the session. The other belongs
  // to the geolocation.
  expect(phone.listeners.size).toBe(2);
  window.dispatchEvent(new Event('pagehide'));
  // The native listeners are removed through promises, so the count drops only after these have
  // run.
  await settle();
  expect(phone.listeners.size).toBe(0);
  expect(vi.getTimerCount()).toBe(0);
});

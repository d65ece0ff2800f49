// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { EntryLoadingAction, MapPackageStatus } from '../../runtime/packages/map-packages';
import { type AirportPageSteps, bootAirportPage } from './page-bootstrap';

/**
 * Passes the checks by default, because its contract equals the one that `rendererContractFor`
 * returns in `setUp`. Tests override single fields through `installed`.
 */
const INSTALLED: MapPackageStatus = {
  status: 'ready',
  resources: {},
  rendererContract: 'airport-scene-v3',
  packageVersion: '12',
};
/**
 * A timer of 0 ms fires after the promise callbacks that are already queued, so their effects are
 * visible to the assertions. It needs real timers.
 */
const tick = () => new Promise((done) => setTimeout(done, 0));
/**
 * Stands for a step that hangs, so that only a timeout can end the wait for it.
 */
const never = () => new Promise<never>(() => undefined);

beforeEach(() => {
  document.documentElement.removeAttribute('data-scene-ready');
  // The tests share one document, and a `sceneLoadState` left on the body by an earlier one would
  // look like a failed load. `getAttributeNames` returns an array, so removing attributes during
  // the loop skips none.
  for (const name of document.body.getAttributeNames()) document.body.removeAttribute(name);
  document.body.dataset['airport'] = 'RCTP';
  document.body.innerHTML = `<div id="loading"><p id="loading-message"></p></div>
    <section id="error-panel" hidden><p id="error-message"></p></section>`;
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
});

/**
 * Builds a page start in which every step succeeds, with fake map packages and an event target of
 * its own. A test replaces only the steps or package fields it is about, then calls `boot` and
 * sends events or native actions.
 */
function setUp({ steps = {}, installed = {} }: { steps?: Partial<AirportPageSteps>; installed?: object } = {}) {
  const events = new EventTarget();
  // Does nothing until `addListener` stores the listener of the page here.
  let act: (action: EntryLoadingAction) => void = () => undefined;
  const maps = {
    addListener: vi.fn(async (_name: string, listener: typeof act) => {
      act = listener;
      return { remove: async () => undefined };
    }) as never,
    entryLoading: vi.fn(async (_request: { visible: boolean; token: string }) => undefined),
    inspect: vi.fn(async () => ({ ...INSTALLED, ...installed })),
    markOpened: vi.fn(async () => undefined),
    rollback: vi.fn(async () => undefined),
  };
  const all: AirportPageSteps = {
    syncSystemBars: vi.fn(),
    wrapDetailShell: () => undefined,
    returnToHome: vi.fn(),
    waitForLoadingArt: async () => undefined,
    installBackNavigation: async () => undefined,
    markLoadingStatuses: vi.fn(),
    loadAppConfig: async () => ({}) as never,
    installSceneRuntime: async () => undefined,
    bindPageControls: vi.fn(),
    rendererContractFor: () => 'airport-scene-v3',
    installSelectSheets: vi.fn(),
    startMemberPreferenceSync: vi.fn(),
    loadEntrySound: async () => undefined,
    loadScene: vi.fn(async () => undefined),
    signalLaunchFinished: vi.fn(async () => undefined),
    ...steps,
  };
  const boot = () => bootAirportPage({ steps: all, maps, events });
  // `act` is wrapped, because the variable is replaced during `boot`. Returning it directly would
  // hand out the initial function that does nothing.
  return { boot, events, maps, steps: all, act: (action: EntryLoadingAction) => act(action) };
}
/**
 * Returns null while the panel is hidden, so a message that was written but not shown does not
 * count.
 */
const shownError = () =>
  document.getElementById('error-panel')!.hidden ? null : document.getElementById('error-message')!.textContent;
const fail = (message: string) => async () => Promise.reject(new Error(message));

// Each row has a name, the setup that differs from a successful start, and the expected message.
// The first two rows show the message of the rejected step itself, while the last two get theirs
// from a timeout.
test.each<[string, Parameters<typeof setUp>[0], string]>([
  ['no configuration', { steps: { loadAppConfig: fail('無法讀取 App 設定。') } }, '無法讀取 App 設定。'],
  [
    'no package',
    { steps: { installSceneRuntime: fail('地圖尚未完成安裝，請返回下載。') } },
    '地圖尚未完成安裝，請返回下載。',
  ],
  ['a package half loaded', { installed: { status: 'downloading' } }, '地圖尚未下載完成'],
  [
    'a package of another contract',
    { installed: { rendererContract: 'airport-scene-v2' } },
    '請返回更多 → 下載管理，更新機場地圖後再開啟。',
  ],
  ['no way back', { steps: { installBackNavigation: never } }, '頁面初始化逾時，請重新載入。'],
  ['a runtime that hangs', { steps: { installSceneRuntime: never } }, '本機地圖檢查逾時，請重試或返回下載管理。'],
])('shows the error panel and leaves the map package alone: %s', async (_case, setup, message) => {
  vi.useFakeTimers();
  const { boot, maps, steps } = setUp(setup);
  // Not awaited yet, because the steps that hang end only when the fake clock moves.
  const booting = boot();
  // Long enough for the timeouts of both hanging steps. Rows that fail at once are not affected by
  // the extra time.
  await vi.advanceTimersByTimeAsync(40_000);
  await booting;
  // `tick` would wait forever on the fake clock, so the real timers must be back before it.
  vi.useRealTimers();
  await tick();
  expect(shownError()).toBe(message);
  expect(document.documentElement.dataset['sceneReady']).toBe('error');
  expect(steps.loadScene).not.toHaveBeenCalled();
  expect(steps.signalLaunchFinished).toHaveBeenCalled();
  expect(maps.rollback).not.toHaveBeenCalled();
});

test("keeps the watchdog's message", async () => {
  // Set before `boot`, as if loading had already failed. All steps would succeed here, so the
  // message can only come from these attributes.
  document.body.dataset['sceneLoadState'] = 'error';
  document.body.dataset['sceneLoadMessage'] = '場景程式載入逾時，請檢查連線後重試。';
  const { boot, maps, steps } = setUp();
  await boot();
  await tick();
  expect(shownError()).toBe('場景程式載入逾時，請檢查連線後重試。');
  expect(steps.loadScene).not.toHaveBeenCalled();
  expect(maps.rollback).not.toHaveBeenCalled();
});

test('marks the map package as working when the scene opens, and rolls it back once when the scene fails', async () => {
  const good = setUp();
  await good.boot();
  expect(document.documentElement.dataset['appPackage']).toBe('12');
  expect(document.getElementById('loading-message')!.textContent).toBe('檢查離線地圖與交通工具…');
  good.events.dispatchEvent(new CustomEvent('airport-scene-ready', { detail: { airport: 'RCTP' } }));
  // An error after the scene has opened must not undo a package that has just been marked as
  // working.
  good.events.dispatchEvent(new CustomEvent('airport-scene-error', { detail: { message: 'late' } }));
  await tick();
  expect(good.maps.markOpened).toHaveBeenCalledWith({ airport: 'RCTP' });
  expect(good.maps.rollback).not.toHaveBeenCalled();
  expect(good.maps.entryLoading).toHaveBeenLastCalledWith(expect.objectContaining({ visible: false }));

  // A second setup has its own event target and mocks, so the events and calls of the first do not
  // count here.
  const bad = setUp();
  await bad.boot();
  // One failure may be reported by both events, and the second must not roll back another version.
  bad.events.dispatchEvent(new CustomEvent('airport-scene-load', { detail: { state: 'error' } }));
  bad.events.dispatchEvent(new CustomEvent('airport-scene-error', { detail: { message: 'x' } }));
  await tick();
  expect(bad.maps.rollback).toHaveBeenCalledTimes(1);
  expect(bad.maps.markOpened).not.toHaveBeenCalled();
});

test("the back button of the native overlay returns to the home page, but only for this page's overlay", async () => {
  const { act, boot, maps, steps } = setUp();
  await boot();
  // The page creates the token itself, so the test reads it from the first call that shows the
  // overlay.
  const { token } = maps.entryLoading.mock.calls[0][0];
  act({ cancelled: true, token: 'another page' });
  expect(steps.returnToHome).not.toHaveBeenCalled();
  act({ cancelled: true, token });
  // Repeats the same action to check that a second press does not navigate again.
  act({ cancelled: true, token });
  expect(steps.returnToHome).toHaveBeenCalledTimes(1);
});

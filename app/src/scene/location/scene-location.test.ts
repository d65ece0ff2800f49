// @vitest-environment happy-dom
import { PerspectiveCamera, Scene, Vector3 } from 'three';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LocationSettings, LocationSwitchState, PositionFix } from '../../runtime/location/device-location';
import { renderSettingsDialog } from '../../runtime/settings/settings-dialog';
import { renderCameraControls } from '../page/scene-controls';
import { accuracyText, headingText } from './panel';
import { createDeviceLocationLayer } from './scene-location';

/**
 * Metres per degree of latitude. `locate` uses it to turn a distance north into degrees.
 */
const DEGREE_M = 111320;
const $ = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;
/**
 * Advancing the fake clock by 0 ms asynchronously lets waiting promise callbacks run, such as
 * those after a click on the locate button.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

/** An airport whose +x is east, seen from 500 m above its middle. */
function openScene(service?: LocationSettings) {
  // The elements must exist before the layer is created, because its panel and marker look them up
  // by id.
  document.body.innerHTML = `<div id="labels"></div><div id="detail"></div>${renderCameraControls()}${renderSettingsDialog({})}`;
  const camera = new PerspectiveCamera(40, 1, 1, 10_000);
  camera.position.set(0, 500, 0);
  // The camera looks straight down, parallel to the default up vector, which would leave its
  // rotation undefined. With -z as up, north is at the top of the screen.
  camera.up.set(0, 0, -1);
  camera.lookAt(0, 0, 0);
  // No renderer runs here, so the matrices that the marker's projection reads have to be updated
  // by hand.
  camera.updateMatrixWorld();
  // These do nothing until the tracker calls `watchPosition`, which puts the tracker's own
  // callbacks in their place.
  let succeed = (_fix: PositionFix) => {};
  let fail = (_failure: { code: number }) => {};
  const toasts: string[] = [];
  const focused: number[] = [];
  const layer = createDeviceLocationLayer({
    geolocation: {
      watchPosition(success, failure) {
        succeed = success;
        fail = failure!;
        return 1;
      },
      clearWatch() {},
    },
    service,
    data: { meta: { origin: { lat: 25, lon: 121 }, bearing: 90, bounds: [-900, 900, -900, 900] } } as never,
    context: undefined,
    scene: new Scene(),
    camera,
    // With the 1 m that the layer adds, the marker ends up at a height of 10.
    height: () => 9,
    viewport: () => ({ width: 800, height: 800 }),
    toast: (text) => toasts.push(text),
    onOpen() {},
    onFocus: (_point, distance) => focused.push(distance),
    secure: true,
  });
  // The longitude stays that of the origin, so a fix moves only along the scene's z axis, with
  // north as -z.
  const locate = (northM: number, accuracy = 10, heading: number | null = null) =>
    succeed({
      coords: { latitude: 25 + northM / DEGREE_M, longitude: 121, accuracy, heading },
      timestamp: Date.now(),
    });
  // In the Geolocation API, code 2 means that the position is unavailable.
  return { layer, locate, lose: () => fail({ code: 2 }), toasts, focused, camera };
}

/**
 * Keeps the app's switch in memory. Listeners run before the promise of `setEnabled` resolves, so
 * the layer has already reacted when a test continues. With `confirmed` false, a request leaves
 * the switch off.
 */
function createSwitch(confirmed = true): LocationSettings {
  let state: LocationSwitchState = { enabled: false, busy: false, error: '' };
  const listeners = new Set<(state: LocationSwitchState) => void>();
  const set = async (enabled: boolean) => {
    state = { ...state, enabled };
    for (const listener of listeners) listener(state);
    return enabled;
  };
  return {
    get state() {
      return state;
    },
    subscribe(listener) {
      listeners.add(listener);
      // A new listener hears the current state at once, while `subscribe` is still running.
      listener(state);
      return () => listeners.delete(listener);
    },
    requestTracking: async () => ({ confirmed, enabled: confirmed && (await set(true)) }),
    requestGuidanceTracking: async () => false,
    setEnabled: set,
    permissionDenied() {},
  };
}

let opened: ReturnType<typeof openScene>[] = [];
const open = (service?: LocationSettings) => {
  const scene = openScene(service);
  opened.push(scene);
  return scene;
};

beforeEach(() => {
  vi.useFakeTimers({ now: 1_800_000_000_000 });
  // The layer stores there whether tracking starts by itself, so a leftover value would start it
  // in the next test.
  sessionStorage.clear();
});
afterEach(() => {
  // Disposing removes the listeners on the shared window and document, which would otherwise still
  // react in later tests.
  for (const { layer } of opened) layer.dispose();
  opened = [];
  vi.useRealTimers();
});

test('the locate button asks for permission, starts tracking and shows position, accuracy and direction', async () => {
  const { layer, locate, focused } = open(createSwitch());
  expect($('location-status').textContent).toBe('定位已關閉');
  $('locate-me').click();
  await settle();
  locate(100, 500, 90);
  // Three times the accuracy of 500 m, which lies within the limits of 240 and 3000.
  expect(focused).toEqual([1500]);
  // The fix alone leaves the element hidden. It appears when `update` draws it.
  layer.update();
  expect(layer.marker.hidden).toBe(false);
  // The position is straight north of the middle, so x stays at half of the 800 pixels.
  const [x, y] = layer.marker.style.translate.split(' ').map(Number.parseFloat);
  expect(x).toBeCloseTo(400);
  expect(y).toBeLessThan(400); // north is up
  // The bearing is east and north is up on the screen, so the arrow is turned a quarter clockwise.
  expect(Number.parseFloat(layer.marker.querySelector<HTMLElement>('.user-location-arrow')!.style.rotate)).toBeCloseTo(
    90,
  );
  expect([layer.root.visible, layer.root.scale.x, layer.root.position.y]).toEqual([true, 500, 10]);
  expect($('location-accuracy').textContent).toBe('約 ±500 公尺');

  layer.pauseFollow();
  expect(layer.following).toBe(false);
  // One metre above the largest accuracy for which the disc is shown. The view is not focused
  // again either, as only the first fix of a run does that by itself.
  locate(100, 2001);
  expect([layer.root.visible, focused.length]).toEqual([false, 1]);
});

// Refusing is the user's own choice, so neither an error nor a toast follows.
test('nothing happens if the user refuses permission', async () => {
  const { layer, toasts } = open(createSwitch(false));
  $('locate-me').click();
  await settle();
  expect([layer.controller.state.status, toasts]).toEqual(['idle', []]);
});

test('the marker moves smoothly to a close position and jumps to a distant one, and the camera follows', async () => {
  const { layer, locate, camera } = open(createSwitch());
  $('locate-me').click();
  await settle();
  locate(0);
  const northOf = () => -layer.root.position.z;
  layer.update();
  locate(100);
  vi.advanceTimersByTime(100);
  layer.update();
  // 0.1 s at 10 per second covers 1 - e^-1 of the 100 m, about 63 m.
  expect(northOf()).toBeCloseTo(100 * (1 - Math.exp(-1)));
  const target = new Vector3();
  const height = camera.position.y;
  // The clock has not moved since `update`, so the marker stays where it is and only the view
  // moves: 0.1 s at 6 per second covers about 45 % of the way.
  layer.followCamera({ target }, 0.1);
  expect(-target.z).toBeCloseTo(northOf() * (1 - Math.exp(-0.6)));
  expect(camera.position.y - height).toBeCloseTo(target.y);
  expect(camera.position.z).toBeCloseTo(target.z);
  // About 337 m from the marker's present place, more than the 150 m up to which it glides, so it
  // jumps without waiting for `update`.
  locate(400);
  expect(northOf()).toBeCloseTo(400);
});

test('leaving the map is reported once, and the marker disappears', async () => {
  const { layer, locate, toasts } = open(createSwitch());
  $('locate-me').click();
  await settle();
  locate(0);
  layer.update();
  // The bounds end 900 m from the middle. The second fix repeats the status `outside`, which must
  // not cause a second toast.
  locate(901);
  locate(902);
  expect(toasts).toEqual(['您已超出地圖範圍']);
  // The readings stay visible although the marker and the disc are gone.
  expect([layer.marker.hidden, layer.root.visible, $('location-fields').hidden]).toEqual([true, false, false]);
});

test('a message tells if no position arrives, or none for two minutes', async () => {
  const { layer, locate, lose, toasts } = open(createSwitch());
  $('locate-me').click();
  await settle();
  lose();
  lose();
  expect(toasts).toEqual(['目前無法取得位置，請確認裝置定位服務已開啟']);
  locate(0);
  // Once there is a position, a single failure changes neither the status nor the toasts. Only the
  // two minutes without a new fix do.
  lose();
  expect([layer.controller.state.status, toasts.length]).toEqual(['inside', 1]);
  vi.advanceTimersByTime(120_000);
  expect(toasts.slice(1)).toEqual(['定位已逾時，請重新定位']);
});

test("switching tracking off in the system's notification ends it", async () => {
  const service = createSwitch();
  const { layer, locate } = open(service);
  $('location-retry').click();
  await settle();
  locate(0);
  // Calls the layer's listener directly, without a click in the page, as a change made outside it
  // would.
  await service.setEnabled(false);
  expect(layer.controller.state).toEqual({ status: 'idle', active: false });
  expect($('location-retry').getAttribute('aria-checked')).toBe('false');
});

test('a browser tab resumes tracking after a reload, and pauses while it is hidden', () => {
  const first = open();
  expect($('location-status').textContent).toBe('尚未啟用定位');
  $('location-retry').click();
  // Disposing leaves the stored flag in the session, which is what lets the second scene start by
  // itself.
  first.layer.dispose();
  const { layer } = open();
  expect(layer.controller.state.status).toBe('locating');
  // `document.hidden` has no setter, so the test defines its own property over it. `configurable`
  // allows the second definition below.
  Object.defineProperty(document, 'hidden', { configurable: true, value: true });
  document.dispatchEvent(new Event('visibilitychange'));
  expect(layer.controller.state.status).toBe('paused');
  Object.defineProperty(document, 'hidden', { configurable: true, value: false });
  document.dispatchEvent(new Event('visibilitychange'));
  expect(layer.controller.state.status).toBe('locating');
});

test('accuracy and direction are written in words', () => {
  expect([0.2, 999.6, 1000].map(accuracyText)).toEqual(['約 ±1 公尺', '約 ±1000 公尺', '約 ±1.0 公里']);
  const heading = (bearing: number) =>
    headingText({ status: 'inside', active: true, fix: { course: { bearing, source: 'gps' } } as never });
  // 359 checks the wrap back to north, and 22.5 the border between two compass words.
  expect([359, 22.5].map(heading)).toEqual(['行進方向：北 359°（GPS 回報）', '行進方向：東北 23°（GPS 回報）']);
});

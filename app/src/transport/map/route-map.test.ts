// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestLocation, fixAt, HOSTILE, NOW, offsetGeoPoint } from '../../journeys/transit/transit.fixture';
import type { AirportAppRuntime } from '../../runtime/runtime-object';
import * as basemap from './basemap';
import type { TransportRouteMap } from './map-types';
import { createTransportRouteMap, type RouteMapOptions } from './route-map';

/**
 * The first name contains markup, so the tests can tell whether names are shown as text or parsed
 * as HTML. The second stop lies 3000 east and 500 north of the first.
 */
const stops = [
  { id: 'a', name: HOSTILE, ...offsetGeoPoint(0, 0) },
  { id: 'b', name: '機場', ...offsetGeoPoint(3000, 500) },
];
/**
 * One section and two stops, which the street map draws as three strokes.
 */
const preview = {
  sections: [{ id: 's', points: [offsetGeoPoint(0, 0), offsetGeoPoint(1000, 900), offsetGeoPoint(3000, 500)], stops }],
  stops,
  source: HOSTILE,
};
const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
/**
 * Returns undefined while the note line is hidden, so `toBeUndefined()` below means that the user
 * sees no note.
 */
const note = () => all('[data-map-empty]:not([hidden])')[0]?.textContent;
let map: TransportRouteMap;

/**
 * The runtime must be in place before the map is created, because the location follower reads it
 * on creation. `update` comes before `preview`, since the map draws nothing until it has a state.
 * Advancing the timers by 0 ms lets the promise of `loadBasemap` settle.
 */
async function start(loadBasemap: RouteMapOptions['loadBasemap']) {
  const device = createTestLocation();
  globalThis.airportAppRuntime = { ...device, foreground: true } as unknown as AirportAppRuntime;
  document.body.innerHTML = '<section></section>';
  map = createTransportRouteMap(all('section')[0]!, { tiles: '/tiles/{z}/{x}/{y}.png', loadBasemap });
  map.update({ airport: 'RCTP' });
  map.preview(preview);
  await vi.advanceTimersByTimeAsync(0);
  return device;
}

// The map counts as visible only if its canvas has a width and a height above 0. The test DOM does
// no layout, so both are faked.
beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  vi.spyOn(HTMLElement.prototype, 'clientWidth', 'get').mockReturnValue(400);
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(800);
});
// The map is disposed of while the timers are still fake, so that its expiry timer is cleared by
// the same clock that created it.
afterEach(() => {
  map.dispose();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("shows the drawing with its own zoom if the street map can't be loaded", async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  await start(() => Promise.reject(new Error('no chunk')));
  expect(note()).toBe('街道底圖目前無法啟動，仍可查看已取得的路線；請重新開啟交通頁。');
  // The shortened name must appear as text in the drawing, and no image element may have been
  // created from it.
  expect([all('[data-map-drawing]:not([hidden]) text').map((one) => one.textContent), all('img')]).toEqual([
    ['<img src…', '機場'],
    [],
  ]);
  // The zoom carries over from one call to the next: the nine presses of "in" start from the 0.75
  // that the two presses of "out" left behind.
  const scaleAfter = (action: string, presses: number) => {
    for (let press = 0; press < presses; press += 1) all(`[data-map-action="${action}"]`)[0]!.click();
    return /scale\((.*?)\)/.exec(all('[data-map-drawing] g')[0]!.getAttribute('transform')!)![1];
  };
  expect([scaleAfter('out', 2), scaleAfter('in', 9), scaleAfter('fit', 1)]).toEqual(['0.75', '5', '1']);
  map.clear();
  expect(note()).toBe('帶入航班或選擇機場，開始規劃交通。');
});

test('keeps route and stops when all tiles fail, and escapes names in tooltips', async () => {
  await start(async () => basemap);
  for (const tile of all('.leaflet-tile')) tile.dispatchEvent(new Event('error'));
  expect(note()).toBe('街道底圖暫時無法載入，請確認網路；已取得的路線與車站仍可查看。');
  // Skips the first stroke and takes the second, whose tooltip must show the name of the first
  // stop.
  const [, first] = all('.app-transport-map-stroke');
  first!.dispatchEvent(new MouseEvent('mouseover', { bubbles: true }));
  expect([all('.app-transport-map-stroke').length, all('.leaflet-tooltip')[0]?.textContent, all('[onerror]')]).toEqual([
    3,
    HOSTILE,
    [],
  ]);
});

test("explains why the user's position is missing, but only until the next plan", async () => {
  const device = await start(async () => basemap);
  const press = (action: string) => all(`[data-map-action="${action}"]`)[0]!.click();
  const { requestTracking, state } = device.location;
  const REFUSED = '未允許位置存取，請在 Android 的 App 權限設定中允許定位。';
  // Acts like a user who refuses: location stays off and an error is set. The map must then show
  // this error instead of the follower's own status.
  device.location.requestTracking = async () => {
    state.error = REFUSED;
    return { confirmed: true, enabled: false };
  };
  // Switching location off also reports a status, but no note may appear, because the user has not
  // pressed the location button yet.
  await device.location.setEnabled(false);
  expect(note()).toBeUndefined();
  press('locate');
  await vi.advanceTimersByTimeAsync(0);
  document.dispatchEvent(new Event('airport-transport-sheet-change'));
  expect(note()).toBe(REFUSED);
  // The new airport changes the content, which dismisses the note. The event afterwards makes the
  // follower report again that location is off, and this must not bring the note back.
  map.update({ airport: 'RCKH' });
  document.dispatchEvent(new Event('airport-transport-sheet-change'));
  expect(note()).toBeUndefined();

  Object.assign(device.location, { requestTracking });
  press('locate');
  await vi.advanceTimersByTimeAsync(0);
  expect(note()).toBe('正在取得位置');
  device.send(fixAt(offsetGeoPoint(500, 0)));
  expect(note()).toBeUndefined();
  // No further position arrives, so the one just sent expires although the map still follows the
  // user.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(note()).toBe('等待可靠位置');
  press('fit');
  expect(note()).toBeUndefined();
});

test('removes the marker 15 s after its fix, and stops tiles and watch in the background', async () => {
  const device = await start(async () => basemap);
  all('[data-map-action="locate"]')[0]!.click();
  device.send(fixAt(offsetGeoPoint(500, 0)));
  await vi.advanceTimersByTimeAsync(14_999);
  expect([all('.app-transport-user-location').length, all('.leaflet-tile')[0]!.getAttribute('src')]).toEqual([
    1,
    expect.stringMatching(/^\/tiles\/17\//),
  ]);
  // The last millisecond completes the 15 s: at 14,999 ms the marker was still there.
  await vi.advanceTimersByTimeAsync(1);
  expect([
    all('.app-transport-user-location'),
    all('[data-map-action="locate"]')[0]!.getAttribute('aria-label'),
  ]).toEqual([[], '等待可靠位置']);

  globalThis.airportAppRuntime!.foreground = false;
  document.dispatchEvent(new Event('airport-app-visibility'));
  // Redrawing in the background must not load tiles again.
  map.preview(null);
  expect([all('.leaflet-tile'), device.watches.size]).toEqual([[], 0]);
});

test('zooms in on the user even if the street map loads after several positions', async () => {
  // `start` calls the loader before it returns, so by then `arrive` holds the real resolver and
  // the test decides when the street map is loaded.
  let arrive = (_: typeof basemap) => {};
  const device = await start(() => new Promise((done) => (arrive = done)));
  all('[data-map-action="locate"]')[0]!.click();
  // Only the first of these positions asks the map to zoom in. The map has to remember this
  // although the second one does not ask for it.
  for (const east of [500, 510]) device.send(fixAt(offsetGeoPoint(east, 0)));
  arrive(basemap);
  await vi.advanceTimersByTimeAsync(0);
  expect(all('.leaflet-tile')[0]!.getAttribute('src')).toMatch(/^\/tiles\/17\//);
});

test('zooms in on the user at the next position if there was none while the route was fitted', async () => {
  const device = await start(async () => basemap);
  all('[data-map-action="locate"]')[0]!.click();
  device.send(fixAt(offsetGeoPoint(500, 0)));
  await vi.advanceTimersByTimeAsync(15_000);
  map.preview(null);
  // The follower asked for the zoom with its first position only, so this one comes with
  // `shouldZoomIn` false. The map must zoom in nevertheless.
  device.send(fixAt(offsetGeoPoint(600, 0)));
  await vi.advanceTimersByTimeAsync(0);
  expect(all('.leaflet-tile')[0]!.getAttribute('src')).toMatch(/^\/tiles\/17\//);
});

test('shows the whole island by the "fit" button while there is no airport, and then ignores new positions', async () => {
  const device = await start(async () => basemap);
  const press = (action: string) => all(`[data-map-action="${action}"]`)[0]!.click();
  // Combines the tile addresses with the offset of the map pane, so that a change of either zoom
  // or centre shows up.
  const view = () =>
    all('.leaflet-map-pane, .leaflet-tile').map((one) => one.getAttribute('src') ?? one.style.transform);
  map.clear();
  press('fit');
  const island = view();
  press('in');
  press('in');
  expect(view()).not.toEqual(island);
  press('fit');
  expect(view()).toEqual(island);
  device.send(fixAt(offsetGeoPoint(0, 0)));
  expect(view()).toEqual(island);
});

test('shows the whole island after the map was resized while it was hidden', async () => {
  await start(async () => basemap);
  const element = all('section')[0]!;
  const dispatch = (name: string) => document.dispatchEvent(new Event(name));
  const zoomOfIsland = () => {
    all('[data-map-action="fit"]')[0]!.click();
    return /^\/tiles\/(\d+)/.exec(all('.leaflet-tile')[0]!.getAttribute('src')!)![1];
  };
  map.clear();
  expect(zoomOfIsland()).toBe('7');

  element.setAttribute('inert', '');
  dispatch('airport-transport-sheet-change');
  // The size is swapped while the map is inert. The island is taller than wide, so half the height
  // costs one zoom level: 7 becomes 6.
  vi.spyOn(HTMLElement.prototype, 'clientWidth', 'get').mockReturnValue(800);
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(400);
  dispatch('airport-context-page-visibility');
  element.removeAttribute('inert');
  dispatch('airport-transport-sheet-change');
  expect(zoomOfIsland()).toBe('6');
});

test('zooms around the centre of the visible part, or around the followed user', async () => {
  const device = await start(async () => basemap);
  all('.app-transport-basemap')[0]!.style.setProperty('--transport-map-visible-bottom', '380px');
  const press = (action: string) => all(`[data-map-action="${action}"]`)[0]!.click();
  // Presses "in" six times and "out" twice, and tells for each press whether the mark stayed
  // within 3 pixels of its expected height.
  const afterPresses = (heightOf: () => number) =>
    ['in', 'in', 'in', 'in', 'in', 'in', 'out', 'out'].map((action) => {
      press(action);
      return Math.abs(heightOf()) < 3;
    });

  // With no sections and a single stop, the only stroke is that stop, and `stopY` reads its height
  // from the path. 0 means exactly the expected height.
  map.preview({ sections: [], stops: stops.slice(1), source: '' });
  const stopY = () => Number(/,(-?\d+)/.exec(all('.app-transport-map-stroke')[0]!.getAttribute('d')!)?.[1]) - 240;
  expect(stopY()).toBe(0);
  expect(afterPresses(stopY)).not.toContain(false);

  press('locate');
  device.send(fixAt(offsetGeoPoint(500, 0)));
  const userY = () => Number.parseFloat(all('.app-transport-user-location')[0]!.style.top) - 256;
  expect(userY()).toBe(0);
  expect(afterPresses(userY)).not.toContain(false);
});

// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { createTestLocation } from '../../journeys/transit/transit.fixture';
import type { TransportRouteMap } from '../map/map-types';
import { elementFromMarkup } from '../page/elements';
import { createControlRegistry } from './controls';
import { createNativeTransportMap } from './native-map';
import { svgShapePaths } from './pictures';
import type { NativeTransportMapPlugin, NativeTransportPage, TransportAction } from './records';
import { createNativeRowReader } from './sheet-rows';

/**
 * Kept outside the tests so that the map is disposed of even if a test fails.
 */
let map: TransportRouteMap | undefined;
afterEach(() => {
  map?.dispose();
  vi.useRealTimers();
});

/**
 * Advances the fake clock and lets pending promises continue, which the asynchronous calls of the
 * native API need.
 */
const turns = (ms = 5) => vi.advanceTimersByTimeAsync(ms);

/**
 * Shows the given markup as the transport page, connects a map to a fake native app and waits for
 * the first message. The returned ids are those of the rows in that message, in page order. With
 * `accepts` set to false, the fake app refuses each message until a test changes `native.accepts`.
 */
async function mirror(sheet: string, accepts = true) {
  // Must run before the map is created, so that the map uses the fake timers. `Date` stays real,
  // so the time stamps of position fixes are current.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'requestAnimationFrame'] });
  const page = elementFromMarkup(`<section><div class="app-transport-sheet-scroll">${sheet}</div></section>`);
  document.body.replaceChildren(page);
  document.documentElement.dataset.contextPage = 'transport';
  const native = { accepts, records: [] as NativeTransportPage[], positions: [] as unknown[], closes: 0 };
  let listener: (action: TransportAction) => void;
  const api: NativeTransportMapPlugin = {
    async addListener(_, heard) {
      listener = heard;
      return { remove: async () => undefined };
    },
    async renderTransportPage(record) {
      native.records.push(record);
      return { presented: native.accepts };
    },
    positionTransportMap: async (message) => native.positions.push(message),
    headingTransportMap: async () => undefined,
    closeTransportPage: async () => native.closes++,
  };
  const device = createTestLocation(false);
  map = createNativeTransportMap(page, { api, settings: device.location, geolocation: device.geolocation });
  await turns();
  // Sends a click in the current session by default. The given action comes last and can override
  // both values.
  const act = (action: Partial<TransportAction>) =>
    listener({ session: native.records[0]!.session, kind: 'click', ...action });
  return { page, native, device, act, map, ids: native.records[0]!.rows.map(({ id }) => id!) };
}

test('combines changes into one message, sends nothing without changes, and closes once', async () => {
  const { page, native, map } = await mirror('<p>一</p>');
  // This change and the next two calls happen before the clock moves, so they must end up in one
  // message. The `sync` after that finds nothing new and must send none.
  page.querySelector('p')!.textContent = '二';
  map.context!('key');
  map.clear('RCSS');
  await turns();
  map.sync!();
  await turns();
  expect(native.records.map(({ rows }) => rows[0]!.text)).toEqual(['一', '二']);
  // Hiding the page twice must close the native page only once. Showing it again sends the third
  // message, although its content is the same.
  for (const hidden of [true, true, false]) {
    page.hidden = hidden;
    map.sync!();
    await turns();
  }
  expect([native.records.length, native.closes]).toEqual([3, 1]);
});

test('repeats a refused message once per frame until it is accepted', async () => {
  const { native } = await mirror('<p>一</p>', false);
  await turns(160);
  // At about 16 ms per frame, the 165 ms so far allow about ten tries. The wide bounds rule out
  // both a missing retry and a retry without a pause.
  expect(native.records.length).toBeGreaterThan(4);
  expect(native.records.length).toBeLessThan(13);
  native.accepts = true;
  await turns(40);
  // Counted after the accepted try, so a single further message in the next 500 ms would fail the
  // test.
  const tries = native.records.length;
  await turns(500);
  expect(native.records).toHaveLength(tries);
});

test('applies only actions that the user could perform on the web control', async () => {
  const { page, act, ids } = await mirror(
    '<select><option>a</option><option disabled>b</option><option>c</option></select><input maxlength="3"><button type="button">按</button><button type="button" disabled>停</button>',
  );
  const heard: string[] = [];
  // A button without a value leaves only the event name after `trim`.
  for (const name of ['input', 'change', 'click'])
    page.addEventListener(name, ({ target }) => heard.push(`${name} ${(target as HTMLInputElement).value}`.trim()));
  // The disabled option b is ignored, while c causes both events. BR198 is cut to the three
  // allowed characters and causes no `change`, because `commit: false` means the user is still
  // typing. The clicks from another session, on the disabled button and in the hidden part do
  // nothing, so one click remains.
  act({ kind: 'value', id: ids[0], value: 'b' });
  act({ kind: 'value', id: ids[0], value: 'c' });
  act({ kind: 'value', id: ids[1], value: 'BR198', commit: false });
  act({ id: ids[2], session: 'another' });
  act({ id: ids[3] });
  act({ id: ids[2] });
  page.querySelector('div')!.hidden = true;
  act({ id: ids[2] });
  expect(heard).toEqual(['input c', 'change c', 'input BR1', 'click']);
});

// Both buttons have the same tag and action, so their path keys are equal and the registry adds a
// plus sign to the second. The name isn't part of the key.
test('tells two buttons with the same action apart, also after a redraw', async () => {
  const buttons = ['hall', 'parking']
    .map((name) => `<button type="button" data-transport-action="a" name="${name}">按</button>`)
    .join('');
  const { page, act, ids } = await mirror(buttons);
  // Replaces both elements with new ones. The ids from the first message must now lead to the new
  // buttons, in the same order.
  page.firstElementChild!.innerHTML = buttons;
  await turns();
  const pressed: string[] = [];
  page.addEventListener('click', ({ target }) => pressed.push((target as HTMLButtonElement).name));
  for (const id of ids) act({ id });
  expect(pressed).toEqual(['hall', 'parking']);
});

test('starts one watch by the location button, and clears the position after an inaccurate fix', async () => {
  const { act, device, native, map } = await mirror('');
  expect(native.positions.at(-1)).toMatchObject({ clear: true, status: '定位未開啟' });
  // The second press must not add another watch.
  act({ kind: 'location' });
  act({ kind: 'location' });
  await turns();
  expect(device.watches.size).toBe(1);
  const fix = (accuracy: number) => ({ coords: { latitude: 25, longitude: 121, accuracy }, timestamp: Date.now() });
  device.send(fix(10));
  expect(native.positions.at(-1)).toMatchObject({ status: '', position: { latitude: 25 } });
  // A fix with an accuracy of 500 m must also remove the good position from before, both in the
  // native app and in `currentPosition`.
  device.send(fix(500));
  expect([native.positions.at(-1), map.currentPosition()]).toMatchObject([{ clear: true }, null]);
});

// `toMatchObject` ignores extra properties, but arrays must have the same length, so these cases
// also prove that no further rows appear. A point with broken JSON gives no row. Of three actions
// in a card, the first two share a line and the third gets its own.
test.each([
  ['<button></button>', [{ type: 'button', text: '開啟' }]],
  [
    '<input type="hidden" data-trip-date><input type="hidden"><input>',
    [{ type: 'date' }, { type: 'field', maxLength: 160 }],
  ],
  ['<div aria-hidden="true"><button>一</button></div><div><option>二</option></div>', []],
  ['<li class="app-route-point" data-route-point="{"></li><b class="app-road-route-step"></b>', [{ type: 'roadStep' }]],
  [
    '<div class="app-guidance-access-card"><div class="app-transport-actions"><a>1</a><a>2</a><a>3</a></div></div>',
    [{ type: 'stack', children: [{ type: 'actions', children: [{ text: '1' }, { text: '2' }] }, { text: '3' }] }],
  ],
])('converts %s to %j', (markup, rows) => {
  const page = elementFromMarkup(`<div>${markup}</div>`);
  expect(createNativeRowReader(createControlRegistry(page)).childRows(page)).toMatchObject(rows);
});

test('converts only valid shapes to paths', () => {
  // The first three shapes must be dropped: a circle without a radius, a polygon with an odd
  // number of coordinates and a rectangle far outside the range. The last circle starts at x = 12
  // - 2 = 10 and is drawn as two half circles, each 4 wide, there and back.
  const shapes =
    '<circle r="0"/><polygon points="1 2 3"/><rect x="12000" width="1" height="1"/><circle cx="12" cy="12" r="2"/>';
  expect(svgShapePaths(elementFromMarkup(`<i><svg>${shapes}</svg></i>`))).toEqual([
    'M10 12a2 2 0 1 0 4 0a2 2 0 1 0 -4 0',
  ]);
});

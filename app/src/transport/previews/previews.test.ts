// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import type { GeoPoint } from '../../core/geo-frame';
import { readBusRouteList, validateBusRoute } from '../../journeys/routes/bus-responses';
import { fixAt, offsetGeoPoint } from '../../journeys/transit/transit.fixture';
import type { RouteMapPreview, TransportRouteMap } from '../map/map-types';
import { shareMapBetweenCards } from '../map/preview-turns';
import {
  enterValue,
  find,
  setForeground,
  settle,
  startTransportPage,
  stopTransportPage,
  tap,
  texts,
} from '../page/page-fixture.node';
import { transportPartFactories } from '../page/whole-page';

// This also runs after the tests that never open a page, such as the two that only call the bus
// readers.
afterEach(stopTransportPage);

/** Opens the real page with its cards. The map is replaced by one that only records its calls. */
async function start() {
  // `seen` keeps only the last value the cards passed to the map. `preview` is null both before
  // the first drawing and after a card has cleared the map. `pick` is the callback that waits for
  // a point, so a test calls it to play the user's tap on the map.
  const seen = { preview: null as RouteMapPreview | null, pick: null as ((point: GeoPoint) => void) | null };
  // The cast hides that just these three methods exist. As `currentPosition` returns null, the
  // road card opens without an origin and the tests must pick one.
  const map = {
    preview: (preview) => void (seen.preview = preview),
    pickPoint: (pick) => void (seen.pick = pick),
    currentPosition: () => null,
  } as TransportRouteMap;
  const page = await startTransportPage({
    ...transportPartFactories,
    // `map` comes after the spread so that it replaces the page's own map, while the card keeps
    // its other real options. Both cards write to the same `seen`, which therefore shows whichever
    // drew or cleared last.
    createBusRoutePreview: (options) => transportPartFactories.createBusRoutePreview!({ ...options, map }),
    createRoadRoutePreview: (options) => transportPartFactories.createRoadRoutePreview!({ ...options, map }),
  });
  return { ...page, seen };
}

/**
 * `as const` keeps the type of `direction` at the literal 0 instead of widening it to number.
 */
const key = { route_uid: 'R', subroute_uid: 'S', direction: 0 as const };
/**
 * The stop has no coordinates. That is why the valid response in the next test is accepted
 * although its result has an empty `stops`.
 */
const stop = (sequence: number) => ({ stop_uid: `s${sequence}`, name: '站', sequence });

// Each row holds the fields that are laid over a valid response and the message expected for them.
// The last row repeats sequence number 2.
test.each([
  [{ direction: 1 }, '公車路線與所選方向不符。'],
  [{ source: 'elsewhere' }, '公車路線與所選方向不符。'],
  [{ stops: null }, '公車站序格式不符。'],
  [{ stops: [1, 2, 2].map(stop) }, '公車站序不完整。'],
])('rejects a bus route with %j: %s', (fault, message) => {
  const asked = { ...key, airport: 'RCKH' };
  const sound = { ...asked, schema_version: 1, source: 'TDX 測試', navigation: false, stops: [stop(1)] };
  // The unchanged response must pass first. Otherwise the error below could come from something
  // other than the fault of the row.
  expect(validateBusRoute(sound, asked)).toMatchObject({ sections: [], stops: [] });
  expect(() => validateBusRoute({ ...sound, ...fault }, asked)).toThrow(message);
});

test('keeps the first position and the last name of a repeated route, and drops invalid ones', () => {
  // The route name is an object and the origin has 6000 characters. Neither is usable as a text,
  // so the label falls back to the `route_uid` and the general word for the first stop.
  const unnamed = { ...key, direction: 1, route: { a: null }, origin: '很長'.repeat(3000) };
  // The first and last entries share one key, so they merge: first place in the list, but with the
  // name '新'. The third has its direction as a string and is dropped. Four entries thus give two
  // labels.
  const routes = [key, unnamed, { ...key, direction: '1' }, { ...key, route: '新' }];
  const labels = readBusRouteList({ airport: 'RCKH', routes }, 'RCKH').map(({ label }) => label);
  expect(labels).toEqual(['新 · 起站 → 終站', 'R · 起站 → 終站']);
});

// The columns are the airport, the route name, the number of line sections, the number of stops,
// the expected status and the expected note about missing data. Sections and stops are counted in
// what reaches the map.
test.each([
  ['RCKH', '12A', 1, 54, '已顯示官方公車路線。', ''],
  ['RCMQ', '156', 0, 20, '目前未提供完整官方線形，僅顯示站點。', ''],
  ['RCTP', '706', 0, 2, '目前未提供完整官方線形，僅顯示站點。', '此路線只有機場站點的位置資料。'],
])('shows a bus route at %s on the map: %s, %i lines, %i stops', async (airport, name, lines, count, status, gap) => {
  const { openAt, server, seen } = await start();
  // The function edits the answer to the list request in place and leaves other requests alone.
  // With a single route left, its index is 0, which is the value chosen from the select below.
  server.changeResponse = ({ pathname }, answer: { routes: { route: string; origin: string }[] }) => {
    if (!pathname.endsWith('bus-routes')) return;
    const route = answer.routes.find((one) => one.route === name);
    // The names contain markup on purpose. They must appear in the option letter by letter, which
    // fails if the card inserts them unescaped.
    answer.routes = [{ ...route, route: '<b>1</b>', origin: '<i>甲</i>' }];
  };
  await openAt(airport, '', 'to');
  // The spy sits on the prototype because any element may be scrolled. `mock.contexts` holds the
  // element of each call, and the last one must be the status line.
  const bringIntoView = vi.spyOn(HTMLElement.prototype, 'scrollIntoView');
  await tap('[data-bus-preview="load"]');
  // Option 0 is the prompt, so the route is at position 1 even though its value is '0'.
  expect(texts('[data-bus-preview-field] option')[1]).toContain('<b>1</b> · <i>甲</i> → ');
  expect(bringIntoView.mock.contexts.at(-1)).toBe(find('[data-bus-status]'));
  // The sheet is opened fully first. The later change to 'half' then proves that choosing a route
  // makes room for the map.
  await tap('.app-transport-sheet-handle');
  const sheet = () => find('#app-transport-page').dataset.transportSheet;
  expect(sheet()).toBe('expanded');
  await enterValue('[data-bus-preview-field] select', '0');
  expect(sheet()).toBe('half');
  expect(texts('[data-bus-status]')[0]).toContain(status);
  expect(texts('[data-bus-gap]')).toEqual([gap]);
  expect([seen.preview!.sections.length, seen.preview!.stops.length]).toEqual([lines, count]);
  await enterValue('[data-bus-preview-field] select', '');
  expect([seen.preview, texts('[data-bus-gap]')]).toEqual([null, ['']]);
});

test('lets the user choose a bus route again that could not be loaded', async () => {
  const { openAt, server, seen } = await start();
  await openAt('RCKH', '', 'to');
  await tap('[data-bus-preview="load"]');
  const select = () => find<HTMLSelectElement>('[data-bus-preview-field] select');
  const choose = () => enterValue('[data-bus-preview-field] select', '1');
  const state = () => [select().value, texts('[data-bus-status]')[0]];

  // The answer is held back for 5 seconds, so the page goes to the background while the route is
  // still loading.
  server.changeResponse = () => new Promise((done) => setTimeout(done, 5000));
  await choose();
  expect(select().value).toBe('1');
  // Leaving the foreground cancels the request and unselects the route. After the 5 seconds, the
  // late answer must not change the select or the status.
  setForeground(false);
  setForeground(true);
  await settle(5000);
  expect(state()).toEqual(['', '請選擇路線與方向。']);

  // This time the request succeeds but validation fails. The error arises before anything is
  // drawn, so the card empties the select and shows the message.
  server.changeResponse = (_url, answer: { stops: unknown }) => void (answer.stops = null);
  await choose();
  expect(state()).toEqual(['', '公車站序格式不符。']);

  server.changeResponse = undefined;
  await choose();
  expect([select().value, seen.preview !== null]).toEqual(['1', true]);
});

test('keeps the focus on the button that requests a route, and sends one request', async () => {
  const { openAt, server, seen } = await start();
  await openAt('RCSS', 'T1', 'to', { entry: 'taxi' });
  await tap('[data-transport-action="road-preview"]');
  // The two points differ only in latitude. `seen.pick` is read anew after each tap, because the
  // card withdraws its callback once a point is chosen.
  for (const [end, latitude] of [
    ['origin', 25.052],
    ['destination', 25.0633],
  ] as const) {
    await tap(`[data-road-action="${end}"]`);
    seen.pick!({ latitude, longitude: 121.552 });
  }
  // The mock counts the requests, and its delay of 5 seconds makes the second press fall into the
  // time in which the first request is pending.
  const asked = vi.fn(() => new Promise((done) => setTimeout(done, 5000)));
  server.changeResponse = asked;
  const button = find('[data-road-action="query"]');
  button.focus();
  for (let press = 0; press < 2; press++) await tap('[data-road-action="query"]');
  // The button is marked with `aria-disabled` rather than disabled, so it can keep the focus. It
  // still receives clicks, and the card itself has to ignore the second one.
  expect([document.activeElement === button, button.getAttribute('aria-disabled')]).toEqual([true, 'true']);
  await settle(5000);
  // Comparing with the element found at the start also proves that the redraws kept the button
  // instead of replacing it.
  expect([document.activeElement === button, button.getAttribute('aria-disabled'), button.textContent]).toEqual([
    true,
    null,
    '更新路線',
  ]);
  expect(asked).toHaveBeenCalledOnce();
});

test('previews a ride and a walk between two chosen points, which stay after every failure', async () => {
  const { openAt, server, seen } = await start();
  const summaries: unknown[] = [];
  document.addEventListener('airport-transport-road-summary', (event) => summaries.push((event as CustomEvent).detail));
  const press = (action: string) => tap(`[data-road-action="${action}"]`);
  const status = () => find('[data-road-status]').textContent;
  const pick = async (end: string, latitude: number, longitude: number) => {
    await press(end);
    seen.pick!({ latitude, longitude });
  };
  await openAt('RCSS', 'T1', 'to', { entry: 'taxi' });
  await tap('[data-transport-action="road-preview"]');
  await pick('destination', 25.0633, 121.552);
  // Only the destination is set here, so the card asks for the missing point and sends nothing.
  await press('query');
  expect(status()).toBe('請點起點或終點，再於地圖上選擇位置。');

  await pick('origin', 25.052, 121.544);
  await press('query');
  // The page was entered for a taxi, and a ride is not announced to the guidance. `summaries`
  // therefore stays empty until the walk below.
  expect([status(), summaries]).toEqual([expect.stringMatching(/^約 \d{4} 公尺 · 約 \d+ 分鐘/), []]);
  expect(seen.preview!.sections[0]!.points.length).toBeGreaterThan(4);
  // A change of mode removes the route but keeps both points, so the next query needs no new
  // choice.
  await tap('[data-road-mode="walking"]');
  expect(seen.preview).toBeNull();
  await press('query');
  expect(summaries).toMatchObject([{ mode: 'walking', target: { latitude: 25.0633, longitude: 121.552 } }]);

  // The client gives up before the 21 seconds are over, which the card reports as a stopped query.
  server.changeResponse = () => new Promise((done) => setTimeout(done, 21_000));
  await press('query');
  await settle(21_000);
  expect(status()).toBe('路線查詢已停止，請重試。');
  await press('query');
  // Here the card cancels the request itself. Its message about the pause must survive the moment
  // at which the answer would have arrived.
  setForeground(false);
  await settle(21_000);
  expect(status()).toBe('已暫停查詢，請回到畫面後重新預覽。');
  setForeground(true);

  server.changeResponse = undefined;
  await pick('origin', 23.99, 121.6);
  await press('query');
  expect(status()).toBe('所選位置超出目前測試範圍，請使用外部地圖。');
  // The destination is still the one picked at the start, after a timeout, a pause and a rejected
  // query. Five decimals are shown, so 23.99 becomes 23.99000.
  expect(texts('.app-road-endpoints button')).toEqual(['起點 · 23.99000, 121.60000', '終點 · 25.06330, 121.55200']);
});

test('shows the duration of a previewed walk on the guidance card', async () => {
  const { openAt, seen } = await start();
  await openAt('RCSS', 'T1', 'from');
  await enterValue('[data-rail-station]', 'TRTC:BR10');
  for (const action of ['plan', 'start']) await tap(`.app-transport-fixed-actions [data-rail-action="${action}"]`);
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.includes('查看步行路線'))!.click();
  // Only the origin has to be picked, because the guidance opened the card with the destination
  // filled in.
  await tap('[data-road-action="origin"]');
  seen.pick!({ latitude: 25.058, longitude: 121.548 });
  await tap('[data-road-action="query"]');
  // The minutes are read from the card's status, so the test compares the two cards and does not
  // depend on a fixed duration.
  const [, minutes] = /(\d+) 分鐘/.exec(find('[data-road-status]').textContent!)!;
  expect(find('.app-guidance-access-card').textContent).toContain(`${minutes} 分`);
  // Clearing removes the points and the route but not the link to the map app, which belongs to
  // the opened trip.
  await tap('[data-road-action="clear"]');
  expect(texts('[data-road-action="external"]')).toEqual(['在外部地圖開啟']);
});

test('does not replace a newer plan by a road route that arrives late', async () => {
  const { openAt, server, seen } = await start();
  await openAt('RCSS', 'T1', 'from');
  await enterValue('[data-rail-station]', 'TRTC:BR10');
  for (const action of ['plan', 'start']) await tap(`.app-transport-fixed-actions [data-rail-action="${action}"]`);
  await tap('[data-guidance-action="access-route"]');
  await tap('[data-road-action="origin"]');
  seen.pick!({ latitude: 25.058, longitude: 121.548 });
  // Plan requests are answered at once and all others after 5 seconds. The new plan therefore
  // overtakes the road route requested before it.
  server.changeResponse = ({ pathname }) => !pathname.endsWith('plan') && new Promise((done) => setTimeout(done, 5000));
  await tap('[data-road-action="query"]');
  await tap('[data-guidance-action="end"]');
  await tap('[data-rail-action="plan"]');
  await settle(5000);
  // The card's previews carry a `source`, so undefined shows that the late route was not drawn.
  // The status is the one that the card sets when its route or request is removed.
  expect([seen.preview?.source, texts('[data-road-status]')]).toEqual([undefined, ['請確認起訖點，再按預覽路線。']]);
});

test('keeps both cards on the page while a guidance redraws and after it has ended', async () => {
  const { openAt, device } = await start();
  const leavers = new Set<Node>();
  // The observer also notices a card that is taken out and put back, which `isConnected` at the
  // end would miss.
  const watcher = new MutationObserver((changes) => {
    for (const { removedNodes } of changes) for (const node of removedNodes) leavers.add(node);
  });
  const guide = (action: string) => tap(`[data-guidance-action="${action}"]`);
  const walkOn = async (north: number) => {
    await settle(1000);
    device.send(fixAt(offsetGeoPoint(0, north, { latitude: 25.04, longitude: 121.565 })));
    await settle();
  };
  await openAt('RCTP', 'T2', 'to');
  await tap('[data-rail-action="use-rail"]');
  await enterValue('select[data-rail-station]', 'TRTC:BL18');
  for (const action of ['plan', 'start']) await tap(`[data-rail-action="${action}"]`);
  await guide('access-route');
  watcher.observe(document.body, { childList: true, subtree: true });
  // `road` is looked up once, to follow that very element. `bus` is a function because its card is
  // looked up later, after the way back through the pages.
  const [road, bus] = [find('.app-road-preview'), () => find('[data-bus-preview="load"]').closest('section')!];
  for (const north of [0, 50, 100]) await walkOn(north);
  expect([road.isConnected, leavers.has(road)]).toEqual([true, false]);

  await tap('#app-header-back');
  await tap('#app-header-back');
  const busCard = bus();
  // Going back removes nodes legitimately. They are forgotten here, so that only removals caused
  // by the next positions count.
  leavers.clear();
  for (const north of [150, 200, 250]) await walkOn(north);
  // This is stricter than the check above: the new positions may not remove a single node from the
  // page.
  expect([busCard.isConnected, leavers.size]).toEqual([true, 0]);

  await openAt('RCTP', 'T2', 'to');
  find('#app-dashboard').innerHTML = '<button data-guidance-resume></button>';
  await tap('[data-guidance-resume]');
  await guide('end');
  await tap('[data-item="taxi"]');
  await tap('[data-transport-action="road-preview"]');
  document.dispatchEvent(new Event('airport-place-search-availability')); // redraws the page
  expect(find('.app-road-preview')?.isConnected).toBe(true);
  watcher.disconnect();
});

test("shows the newest of two cards' routes, and lets only its card remove it", () => {
  const shown: string[] = [];
  const createMapForCard = shareMapBetweenCards({
    preview: (route) => void shown.push(route?.source ?? ''),
  } as TransportRouteMap);
  const [bus, road] = ['bus', 'road'].map((name) => createMapForCard({ onReplaced: () => shown.push(`${name} lost`) }));
  const route = (source: string): RouteMapPreview => ({ sections: [], stops: [], source });
  bus!.preview(route('12A'));
  road!.preview(null);
  road!.preview(route('walk'));
  bus!.preview(null);
  road!.preview(route('ride'));
  road!.preview(null);
  // Traced: the bus draws '12A'; clearing by the road card does nothing, as it shows no route yet.
  // Its 'walk' then replaces the bus route, and the bus card is told before the drawing. The bus
  // can no longer clear the map. 'ride' replaces the road card's own route without a notice, and
  // its last call clears the map, recorded as ''.
  expect(shown).toEqual(['12A', 'bus lost', 'walk', 'ride', '']);
});

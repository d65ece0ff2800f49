// @vitest-environment happy-dom
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { offlineMetroNetwork } from '../../journeys/transit/offline-network';
import type { TransitCatalog } from '../../journeys/transit/responses';
import { fixAt, HOSTILE, offsetGeoPoint } from '../../journeys/transit/transit.fixture';
import {
  enterValue,
  find,
  flightItem,
  isShown,
  setForeground,
  settle,
  startTransportPage,
  stopTransportPage,
  tap,
  texts,
} from '../page/page-fixture.node';
import { createMixedTripPlanner } from './mixed-trip-planner';
import { createNearbyAirportFinder } from './nearby-airport-finder';
import { searchTransportPlaces } from './place-search';

const { searchPlaces, confirmJourneyPlanning } = vi.hoisted(() => ({
  searchPlaces: vi.fn(),
  confirmJourneyPlanning: vi.fn(),
}));
vi.mock('../../runtime/native/native-bridge', async (original) => {
  const bridge = await original<typeof import('../../runtime/native/native-bridge')>();
  return {
    ...bridge,
    registerPlugin: (name: string) =>
      name === 'AppPlaces' ? { search: searchPlaces, confirmJourneyPlanning } : bridge.registerPlugin(name),
  };
});

afterEach(stopTransportPage);

const station = (id: string) => offlineMetroNetwork.stations[id]!;
const act = (action: string) => tap(`[data-rail-action="${action}"]`);
const times = () => texts('.app-rail-train-time strong');
const refuse = () => new Response(null, { status: 503 });

test('reports a missing catalogue and loads it again, and marks the invalid field', async () => {
  const { openAt, server } = await startTransportPage();
  server.changeResponse = refuse;
  await openAt('RCKH', 'INT', 'from');
  expect(texts('[data-rail-message]')).toEqual(['交通服務暫時無法更新；仍可嘗試混合交通或查看官方資訊。']);
  server.changeResponse = undefined;
  await act('reload');
  await act('plan');
  expect([texts('.app-rail-anchor strong'), texts('[data-rail-validation]')]).toEqual([
    ['高雄國際機場'],
    ['請選擇目的站。'],
  ]);
  expect(document.activeElement).toBe(find('select[data-rail-station][aria-invalid="true"]'));

  expect(texts('.app-rail-direction h4').length).toBe(2);
  await enterValue('[data-rail-station]', 'KRTC:R16');
  expect(texts('.app-rail-direction h4')).toEqual(['往 岡山車站方向']);
  await enterValue('[data-rail-station]', 'KRTC:O1');
  expect([texts('.app-rail-direction').length, texts('.app-rail-next > p')[0]]).toEqual([
    2,
    expect.stringContaining('目的站需轉乘'),
  ]);
});

test('loads the catalogue when the network is back', async () => {
  const { openAt, server } = await startTransportPage();
  server.changeResponse = refuse;
  await openAt('RCKH', 'INT', 'from');
  server.changeResponse = undefined;
  window.dispatchEvent(new Event('online'));
  await settle();
  expect([texts('[data-rail-message]'), texts('.app-rail-anchor strong')]).toEqual([[''], ['高雄國際機場']]);
});

test('ignores invalid services in the catalogue, and keeps the rest', async () => {
  const { openAt, server } = await startTransportPage();
  server.changeResponse = ({ pathname }, catalog: { patterns: unknown[] }) => {
    if (pathname.endsWith('catalog')) catalog.patterns.unshift(null, { id: 7, stations: ['KRTC:R4'] }, { id: 'x' });
  };
  await openAt('RCKH', 'INT', 'from');
  expect(texts('.app-rail-direction h4').length).toBe(2);
  await enterValue('[data-rail-station]', 'KRTC:R16');
  expect(texts('.app-rail-direction h4')).toEqual(['往 岡山車站方向']);
});

test('shows no times from cached plans and departures, and keeps the other rows if one service fails', async () => {
  const { openAt, server } = await startTransportPage();
  server.changeResponse = (url) => /SP[25]$/.test(url.searchParams.get('pattern_id') ?? '') && refuse();
  await openAt('RCTP', 'T2', 'from');
  await enterValue('[data-rail-station]', 'TYMC:A1');
  expect(times().sort()).toEqual([expect.stringMatching(/^10:\d\d$/), '待更新']);
  server.changeResponse = undefined;
  await settle(90_000);
  await act('plan');
  expect(texts('.app-route-card-heading time')[0]).toMatch(/^約 1[01]:\d\d 抵達$/);

  server.changeResponse = refuse;
  await act('edit-stations');
  await act('plan');
  expect(new Set(texts('.app-route-card-heading time'))).toEqual(new Set(['抵達時間待更新']));
  expect(texts('[data-rail-results] > p')).toEqual(['離線參考資料，請以現場資訊為準。']);
  expect(texts('.app-route-timeline time').join('')).toBe('');
  await settle(90_000);
  expect(times()).toEqual(['離線', '離線']);
});

test('keeps showing the next trains while newer times are requested', async () => {
  const { openAt, server } = await startTransportPage();
  await openAt('RCSS', 'T1', 'from');
  const before = times();
  server.changeResponse = ({ pathname }) =>
    pathname.endsWith('departures') && new Promise((done) => setTimeout(done, 5000));
  await settle(91_000);
  expect([times().length, isShown('.app-rail-train-time .app-skeleton-bar')]).toEqual([before.length, false]);
  server.changeResponse = refuse;
  await settle(95_000);
  expect(new Set(times())).toEqual(new Set(['離線']));
});

test('ignores a plan that arrives after the user has chosen another station', async () => {
  const { openAt, server } = await startTransportPage();
  let release = () => {};
  await openAt('RCSS', 'T1', 'from');
  await enterValue('[data-rail-station]', 'TRTC:BL12');
  server.changeResponse = (url) => url.pathname.endsWith('plan') && new Promise<void>((done) => (release = done));
  await act('plan');
  expect(texts('.app-transport-fixed-actions')).toEqual(['正在規劃…']);
  await enterValue('[data-rail-station]', 'TRTC:BR01');
  release();
  await settle();
  expect([texts('.app-route-compact-card'), texts('.app-transport-fixed-actions')]).toEqual([[], ['規劃行程']]);
});

test('requests departures every 90 s, redraws only changed texts, and stops in the background', async () => {
  const { openAt, countRequests, device } = await startTransportPage();
  await device.location.setEnabled(true);
  await openAt('RCTP', 'T2', 'from');
  const batch = countRequests('departures');
  await enterValue('[data-rail-station]', 'TYMC:A1');
  await act('plan');
  await act('edit-stations');
  await act('locate');
  const [before, again] = [countRequests('departures'), countRequests('departures') - batch];

  const page = find('#app-transport-page');
  let changes = 0;
  new MutationObserver((records) => (changes += records.length)).observe(page, {
    subtree: true,
    childList: true,
    attributes: true,
    characterData: true,
  });
  for (let second = 1; second < 90; second += 1) {
    const [text, counted] = [page.textContent, changes];
    await settle(1000);
    expect(changes > counted).toBe(page.textContent !== text);
  }
  expect(countRequests('departures')).toBe(before);
  await settle(1000);
  expect([countRequests('departures'), device.watches.size]).toEqual([before + again, 1]);

  setForeground(false);
  await settle(300_000);
  expect([countRequests('departures'), device.watches.size]).toEqual([before + again, 0]);
  setForeground(true);
  await settle();
  expect(countRequests('departures')).toBe(before + 2 * again);
});

test('updates the suggested station with the position, but not from approximate ones or after a choice by hand', async () => {
  const { openAt, device } = await startTransportPage();
  const boarding = () => texts('[data-rail-origin-edit] summary')[0];
  await openAt('RCTP', 'T2', 'to');
  const select = find('select[data-rail-station]');
  await act('locate');
  device.send(fixAt(station('TRTC:BL18'), { accuracyAuthorization: 'reduced' }));
  expect([boarding(), texts('[data-origin-status]')[0]]).toEqual([
    '選擇上車站',
    '出發地定位需要精確位置，請在 Android 設定開啟精確位置。',
  ]);
  for (const id of ['TRTC:BL18', 'TRTC:BL17']) {
    device.send(fixAt(offsetGeoPoint(40, 0, station(id))));
    expect(boarding()).toBe(`建議上車站：${station(id).name} · 變更`);
  }
  await settle(16_000);
  expect(texts('[data-origin-status]')).toEqual(['位置已過期，請更新定位']);

  await enterValue('select[data-rail-station]', 'TYMC:A8');
  device.send(fixAt(station('TRTC:BL18')));
  expect([boarding(), device.watches.size, find('select[data-rail-station]') === select]).toEqual([
    '上車站：長庚醫院 · 變更',
    0,
    true,
  ]);
});

test('locates the user for another terminal while the plan for the previous one waits for a position', async () => {
  const { openAt, device } = await startTransportPage({ createMixedTripPlanner });
  let agree = (_: { approved: boolean }) => {};
  confirmJourneyPlanning.mockReturnValue(new Promise((done) => (agree = done)));
  await openAt('RCTP', 'T2', 'to');
  await act('locate');
  device.send(fixAt(station('TRTC:BL18')));
  await act('plan');
  await settle(20_000); // the position is now too old
  agree({ approved: true });
  await settle();
  await openAt('RCTP', 'T1', 'to');
  device.send(fixAt(station('TRTC:BL18')));
  expect(texts('[data-origin-status]')).toEqual(['已使用目前位置']);
});

test('uses a searched place as origin, keeps the field while typing, and escapes names', async () => {
  const { openAt, server } = await startTransportPage();
  server.changeResponse = (url, catalog: TransitCatalog) => {
    if (!url.pathname.endsWith('catalog')) return;
    for (const one of catalog.stations) one.name = HOSTILE;
    for (const one of catalog.patterns!) one.destination = HOSTILE;
  };
  searchPlaces.mockResolvedValue({
    places: [{ ...offsetGeoPoint(100, 0, station('KRTC:R16')), id: 'p', name: HOSTILE, address: HOSTILE }],
  });
  await openAt('RCKH', 'INT', 'to');
  const field = find<HTMLInputElement>('[data-rail-origin-query]');
  field.focus();
  for (const typed of ['ㄗ', '左ㄧ', '左營']) await enterValue('[data-rail-origin-query]', typed);
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing: true, bubbles: true }));
  expect([document.activeElement === field, searchPlaces.mock.calls]).toEqual([true, []]);

  const bringIntoView = vi.spyOn(HTMLElement.prototype, 'scrollIntoView');
  await act('locate');
  expect(find('[data-origin-status]').closest('div')).toBe(bringIntoView.mock.contexts.at(-1));
  bringIntoView.mockClear();
  await enterValue('[data-rail-origin-query]', '左營');
  await act('search-origin');
  expect(texts('.app-origin-result strong')).toEqual([HOSTILE]);
  expect(find('.app-origin-result').closest('div')).toBe(bringIntoView.mock.contexts.at(-1));
  await act('choose-origin');
  expect([
    field.value,
    find<HTMLSelectElement>('select[data-rail-station]').value,
    texts('.app-rail-direction h4'),
  ]).toEqual([HOSTILE, 'KRTC:R16', [`往 ${HOSTILE}方向`]]);
  expect([isShown('.app-rail-next'), document.querySelector('[onerror]')]).toEqual([true, null]);
});

test('removes search results and their message when the app goes to the background', async () => {
  const { openAt } = await startTransportPage();
  searchPlaces.mockResolvedValue({
    places: [{ ...offsetGeoPoint(100, 0, station('KRTC:R16')), id: 'p', name: '左營' }],
  });
  await openAt('RCKH', 'INT', 'to');
  await enterValue('[data-rail-origin-query]', '左營');
  await act('search-origin');
  expect(texts('[data-origin-status]')).toEqual(['請選擇一個地點以確認位置。']);
  setForeground(false);
  setForeground(true);
  await settle();
  expect([texts('.app-origin-result'), texts('[data-origin-status]')]).toEqual([[], ['請搜尋並選擇地點']]);
});

test('asks for a station if there is none near the origin', async () => {
  const { openAt } = await startTransportPage();
  searchPlaces.mockResolvedValue({
    places: [{ id: 'p', name: '新竹市', address: '', latitude: 24.807, longitude: 120.969 }],
  });
  await openAt('RCTP', 'T1', 'to');
  await enterValue('[data-rail-origin-query]', '新竹市');
  await act('search-origin');
  await act('choose-origin');
  await act('plan');
  expect(texts('[data-rail-validation]')).toEqual(['出發地附近沒有捷運站，請選擇上車站。']);
});

test('keeps the origin when only the terminal changes, and asks for a missing terminal', async () => {
  const { openAt } = await startTransportPage();
  searchPlaces.mockResolvedValue({
    places: [{ ...offsetGeoPoint(100, 0, station('TYMC:A8')), id: 'p', name: '家', address: '桃園' }],
  });
  await openAt('RCTP', 'T1', 'to');
  await enterValue('[data-rail-origin-query]', '桃園的家');
  await act('search-origin');
  await act('choose-origin');
  await openAt('RCTP', 'T2', 'to');
  expect(find<HTMLInputElement>('[data-rail-origin-query]').value).toBe('家');
  await openAt('RCTP', '', 'to');
  await act('plan');
  expect(texts('[data-rail-validation]')).toEqual(['請先選擇航廈。']);
  const marked = () => find('#app-transport-terminal[aria-invalid="true"]');
  expect(document.activeElement).toBe(marked());
  await tap('#app-transport-page [data-map-airport="RCMQ"]'); // this airport has no route planner in the test
  expect(marked()).toBeNull();
});

test('keeps the chosen stations for other times and terminals and after other views, but not for another flight', async () => {
  const { openAt, runtime, countRequests } = await startTransportPage();
  const chosen = () =>
    ['boarding', 'station'].map((name) => find<HTMLSelectElement>(`select[data-rail-${name}]`)?.value);
  await openAt('RCTP', 'T1', 'from');
  await enterValue('select[data-rail-station]', 'TYMC:A1');
  await enterValue('[data-trip-time]', '18:00');
  await enterValue('#app-transport-terminal', 'T2');
  expect([texts('.app-rail-anchor strong'), chosen()[1]]).toEqual([['機場第二航廈'], 'TYMC:A1']);
  await act('change-anchor');
  await enterValue('select[data-rail-boarding]', 'TYMC:A8');
  await enterValue('#app-transport-terminal', 'T1');
  expect([texts('.app-rail-anchor strong'), chosen()[1], countRequests('catalog')]).toEqual([
    ['長庚醫院'],
    'TYMC:A1',
    1,
  ]);

  await tap('#app-transport-tab-flight');
  await tap('#app-transport-tab-manual');
  expect([texts('.app-rail-anchor strong'), chosen()[1]]).toEqual([['長庚醫院'], 'TYMC:A1']);

  for (const code of ['BR198', 'CI100']) {
    runtime.openTransport!(flightItem({ kind: 'arrival', terminal: '2', code }));
    await settle();
    expect(chosen()[1]).toBe('');
    await enterValue('select[data-rail-station]', 'TYMC:A1');
  }
});

test('keeps a station chosen by hand when the time changes, even without place search', async () => {
  const { openAt, device } = await startTransportPage();
  searchTransportPlaces.available = false;
  onTestFinished(() => void delete searchTransportPlaces.available);
  await device.location.setEnabled(true);
  await openAt('RCTP', 'T1', 'to');
  await enterValue('select[data-rail-station]', 'TYMC:A8');
  await enterValue('[data-trip-time]', '18:00');
  device.send(fixAt(station('TRTC:BL18')));
  expect([find<HTMLSelectElement>('select[data-rail-station]').value, device.watches.size]).toEqual(['TYMC:A8', 0]);
});

test("finds the nearby terminal, or says why it can't", async () => {
  const { runtime, device, server } = await startTransportPage();
  const heard: unknown[] = [];
  const finder = createNearbyAirportFinder({
    runtime,
    onMatch: (match) => heard.push(match),
    onStatus: (text) => heard.push(text),
  });
  server.changeResponse = refuse;
  for (const force of [false, false, true]) await finder.start(force);
  server.changeResponse = undefined;
  await finder.start(true);
  device.send(fixAt({ latitude: 25.0777, longitude: 121.2322 }, { accuracy: 5 }));
  expect(heard.filter((one) => one !== '正在確認附近機場…')).toEqual([
    '可使用 GPS 帶入附近機場與航廈。',
    '目前無法取得機場位置資料，請手動選擇。',
    { airport: 'RCTP', terminal: 'T2', confidence: 'terminal' },
    '已依附近航廈預填，交通情境為離開機場。',
  ]);
  expect(device.watches.size).toBe(0);
});

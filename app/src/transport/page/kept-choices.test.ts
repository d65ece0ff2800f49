// @vitest-environment happy-dom
import { afterEach, expect, test } from 'vitest';
import type { JourneyTrack, TransportChoice } from '../../journeys/journey-state';
import { offlineMetroNetwork } from '../../journeys/transit/offline-network';
import { fixAt } from '../../journeys/transit/transit.fixture';
import { createControlRegistry } from '../native/controls';
import { createNativeRowReader, sheetRows } from '../native/sheet-rows';
import {
  enterValue,
  find,
  flightItem,
  isShown,
  setForeground,
  settle,
  startTransportPage,
  stopTransportPage,
  TEST_START_MS,
  tap,
  texts,
} from './page-fixture.node';
import { transportPartFactories } from './whole-page';

/** Tests that the user's routes and choices are kept as long as they are valid. */

afterEach(stopTransportPage);

/**
 * Despite the type argument, this also reads selects, such as the terminal field, because they
 * have a `value` too.
 */
const value = (selector: string) => find<HTMLInputElement>(selector).value;
const act = (action: string) => tap(`[data-rail-action="${action}"]`);
const mapKind = () => find('[data-map-kind]').textContent;
const terminal = () => value('#app-transport-terminal');
const title = () => find('#app-header-title').textContent;
const back = () => tap('#app-header-back');

/**
 * Chooses the station before pressing the plan button, because the plan starts from the station
 * that is selected at that moment.
 */
async function planFrom(station: string): Promise<void> {
  await enterValue('select[data-rail-station]', station);
  await act('plan');
}

/**
 * The select for the route is only filled in after the preview was loaded, so the order of the two
 * steps matters.
 */
async function showBus(): Promise<void> {
  await tap('[data-bus-preview="load"]');
  await enterValue('[data-bus-preview-field] select', '0');
}

// Covers two ways of losing choices. First, 31 minutes pass and the flight is delivered again as
// stale, which must neither close the routes nor change terminal or map. Then the page is closed
// and restored from a capture, which must bring back terminal T2.
test("keeps the plan when its flight's data is outdated, and the terminal after a visit to an airport page", async () => {
  const { runtime, navigation } = await startTransportPage();
  const item = flightItem({ terminal: '2' });
  navigation.openFlightDetail();
  runtime.openTransport!(item);
  await settle();
  await planFrom('TYMC:A8');
  await settle(31 * 60_000);
  runtime.updateTransportFlight!({ ...item, payloadStatus: 'stale' });
  expect([title(), terminal(), mapKind()]).toEqual(['乘車路線', 'T2', '所選路線 · 官方座標']);

  // The round trip through JSON makes sure that the capture is plain data. Anything that JSON
  // drops, such as functions or undefined fields, cannot be relied on by `restoreTransport`.
  const capture = JSON.parse(JSON.stringify(runtime.captureTransport!()));
  navigation.closeContextPage();
  runtime.captureFlightDetail = () => item as never;
  runtime.restoreTransport!(capture);
  expect([terminal(), find('[data-planning-terminal-label]').textContent]).toEqual(['T2', '規劃航廈']);
});

// Without a scheduled time, the flight offers no fixed time to plan for. The update differs from
// the first item only in `fetched_at`, one minute later, and that alone must not discard the
// routes.
test('keeps the plan of a flight without a time as the minutes pass', async () => {
  const { runtime, navigation } = await startTransportPage();
  const item = flightItem({ terminal: '2', scheduled: undefined });
  navigation.openFlightDetail();
  runtime.openTransport!(item);
  await settle();
  await planFrom('TYMC:A8');
  await settle(60_000);
  runtime.updateTransportFlight!({ ...item, fetched_at: new Date(TEST_START_MS + 60_000).toISOString() });
  expect(title()).toBe('乘車路線');
});

test('keeps the plan for an immediate departure after midnight', async () => {
  const { openAt, runtime } = await startTransportPage();
  setForeground(false);
  // Passes the remaining milliseconds, so that the clock stands at 23:59 in Taiwan when the page
  // is opened. The 120 seconds after planning then lead to 00:01 on the next day, and the date
  // changes while the plan is shown.
  await settle(Date.parse('2026-12-30T23:59:00+08:00') - Date.now());
  setForeground(true);
  await openAt('RCTP', 'T2', 'from');
  await planFrom('TYMC:A8');
  await settle(120_000);
  runtime.transportGuidance!.end(); // redraws the page
  expect(title()).toBe('乘車路線');
});

// The bus preview and the planned metro route compete for one map. Whichever was requested last is
// shown, and when the metro route wins, the bus status returns to its prompt. The test switches
// bus, metro, bus, metro to check both directions.
test('shows the latest request on the map, and nothing of a closed page', async () => {
  const { openAt, navigation } = await startTransportPage(transportPartFactories);
  await openAt('RCKH', 'INT', 'from');
  await showBus();
  expect(mapKind()).toBe('道路路線預覽');
  await planFrom('KRTC:R16');
  const busStatus = () => texts('[data-bus-status]')[0];
  expect([mapKind(), busStatus()]).toEqual(['所選路線 · 官方座標', '請選擇路線與方向。']);
  await enterValue('[data-bus-preview-field] select', '0');
  expect([mapKind(), busStatus()]).toEqual(['道路路線預覽', expect.stringContaining('已顯示官方公車路線。')]);
  await act('select-route');
  expect([mapKind(), busStatus()]).toEqual(['所選路線 · 官方座標', '請選擇路線與方向。']);

  await back();
  await showBus();
  navigation.closeContextPage();
  await openAt('RCKH', 'INT', 'from');
  // The status is empty here instead of showing the prompt or the loaded route, so nothing of the
  // preview from before the closing has survived.
  expect([mapKind(), busStatus()]).toEqual(['所選路線 · 官方座標', '']);
});

test('plans trips from the airport from its station, wherever the device is', async () => {
  const { openAt, device } = await startTransportPage();
  await device.location.setEnabled(true);
  await openAt('RCTP', 'T2', 'from');
  const inTown = fixAt(offlineMetroNetwork.stations['TRTC:BL18']!);
  device.send(inTown);
  expect(texts('.app-rail-anchor strong')).toEqual(['機場第二航廈']);
  // The first fix from the town left the airport's station in place although location was enabled.
  // Only after this explicit request does the same fix move the starting point to the station in
  // town.
  await act('locate');
  device.send(inTown);
  expect(texts('.app-rail-anchor strong')).toEqual(['市政府']);
});

test('takes the time from a new flight', async () => {
  const { runtime, server } = await startTransportPage();
  server.findsFlightsAtOnce = true;
  runtime.openTransport!(null);
  const choose = async (code: string, date: string) => {
    await enterValue('#app-transport-flight-code', code);
    await enterValue('#app-transport-flight-date', date);
    // The event is dispatched directly on the form. It bubbles, so that listeners on ancestors
    // receive it, and is cancelable, so that a handler can prevent the browser's own submission.
    find('.app-transport-flight-form').dispatchEvent(new Event('submit', { bubbles: true, cancelable: true }));
    await settle();
    await tap('.app-transport-flight-result');
  };
  await choose('CI100', '2026-12-30');
  // Sets a time by hand for the first flight. If it were carried over, the last check would find
  // 06:30 instead of 11:00 for the second flight.
  await enterValue('[data-trip-time]', '06:30');
  await tap('[data-transport-action="reselect-flight"]');
  await choose('CI108', '2026-12-31');
  expect(['date', 'time'].map((name) => value(`[data-trip-${name}]`))).toEqual(['2026-12-31', '11:00']);
});

test('keeps the terminal that the user chose, but follows the schedule otherwise', async () => {
  const { runtime, navigation } = await startTransportPage();
  const [before, moved] = ['1', '2'].map((number) => flightItem({ terminal: number }));
  const track = { key: 'k', flight: before!.flight } as JourneyTrack;
  // The item, the saved choice and the reopened page all share this one `track` object. What
  // `saveJourneyTransport` writes to it is therefore what the next opening finds.
  runtime.journeyTransportItem = () => ({ ...before!, t: track });
  runtime.saveJourneyTransport = async (_key, choice: TransportChoice) => Object.assign(track, { transport: choice });
  // Opens the page again with the flight moved to terminal 2, unless another item is passed, and
  // returns the terminal and the notice next to it.
  const reopened = (item = moved!) => {
    runtime.openTransport!({ ...item, t: track });
    return [terminal(), texts('#app-planning-terminal-status')[0]];
  };
  navigation.openFlightDetail();
  runtime.openTransport!({ ...before!, t: track });
  await settle();
  await planFrom('TYMC:A8');
  // Planning alone saves T1 with the flight, but not as the user's own choice. So the schedule's
  // T2 wins at the next opening, while a schedule without a terminal falls back to the saved T1.
  expect(track.transport?.terminal).toBe('T1');
  expect(reopened()).toEqual(['T2', '']);
  expect(reopened(flightItem({ terminal: '' }))).toEqual(['T1', '']);

  // T1 is already selected, but choosing it by hand marks it as the user's choice. From then on it
  // is kept against the schedule's T2, and a notice points out the difference.
  await enterValue('#app-transport-terminal', 'T1');
  expect(reopened()).toEqual(['T1', '班表航廈與目前規劃航廈不同，請確認；已保留您的規劃。']);
});

test('does not count the terminal of a resumed guidance as chosen by the user', async () => {
  const { runtime, navigation } = await startTransportPage(transportPartFactories);
  const item = flightItem({ terminal: '1' });
  navigation.openFlightDetail();
  runtime.openTransport!(item);
  await settle();
  await planFrom('TYMC:A8');
  await act('start');
  navigation.closeContextPage();
  runtime.transportGuidance!.resume();
  // Resuming brings back the guidance with T1. If that counted as a manual choice, this change of
  // the schedule would be ignored and the terminal would stay T1.
  runtime.updateTransportFlight!({ ...item, flight: { ...item.flight, terminal: '2' } });
  expect(terminal()).toBe('T2');
});

test('shows the planner in Taichung, which has no metro, only for complete journeys', async () => {
  const { openAt, runtime } = await startTransportPage(transportPartFactories);
  // Returns whether the planner and its reload button are visible. The button must stay hidden
  // even in the first case, where the planner is shown.
  const offered = () => [isShown('[data-rail-planner]'), isShown('[data-rail-action="reload"]')];
  await openAt('RCMQ', 'INT', 'to');
  expect(offered()).toEqual([true, false]);
  await enterValue('#app-transport-mode', 'from');
  expect(offered()).toEqual([false, false]);
  await enterValue('#app-transport-mode', 'to');
  await enterValue('[data-trip-time]', '18:00');
  expect(offered()).toEqual([false, false]);
  runtime.openTransport!(flightItem({ airport: 'RCMQ', terminal: '1' }));
  expect([offered(), texts('.app-transport-bus-guide h3')]).toEqual([[false, false], ['公車與客運路線']]);
});

type Row = { type: string; text?: string; children?: Row[] };
/**
 * Lists each row directly before its children, at any depth, so the order on the page is kept and
 * `titles` can check what comes below what.
 */
const flat = (rows: Row[]): Row[] => rows.flatMap((row) => [row, ...flat(row.children ?? [])]);

test('shows the bus guide below the planner on the native page, and separates a station from its label', async () => {
  const { openAt } = await startTransportPage(transportPartFactories);
  const page = find('#app-transport-page');
  const rows = () =>
    flat(
      sheetRows(page, createNativeRowReader(createControlRegistry(page)), { hasAirport: true, notice: '' }) as Row[],
    );
  const titles = () =>
    rows()
      .filter(({ type }) => type === 'title')
      .map(({ text }) => text);
  await openAt('RCMQ', 'INT', 'to');
  expect(titles()).toEqual(['臺中市公車', '規劃路線', '官方資訊', '公車與客運路線']);
  await openAt('RCTP', 'T2', 'from');
  expect(titles()).toEqual(['規劃搭車路線', '下一班車', '公車與客運路線']);
  // Ignores other rows and the order. What counts is that label and station are two rows of
  // different types, not one row with the joined text.
  expect(rows()).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ type: 'note', text: '上車站' }),
      expect.objectContaining({ type: 'emphasis', text: '機場第二航廈' }),
    ]),
  );
});

// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ScheduleRow } from '../flights/schedule-payload';
import { setPageVisible } from '../runtime/page/page-visibility.fixture';
import { dispatchIfSchedule } from '../runtime/requests/live-responses';
import type { AirportAppRuntime } from '../runtime/runtime-object';
import { emptyJourneyState, type JourneyView } from './journey-state';
import { FLIGHT, openHomePage, trackOf } from './journeys.fixture';

/**
 * Vitest moves `vi.mock` calls above the imports, so what their factories use must be hoisted as
 * well. `view` is the object that the controller hands to its pages, and `pages` counts how often
 * they are drawn.
 */
const drawn = vi.hoisted(() => ({ view: undefined as unknown, pages: 0 }));
// Replaces the real pages and keeps their view, so the tests can read the controller's state
// without any markup.
vi.mock('./journey-pages', () => ({
  bindJourneyPages: ({ view }: { view: JourneyView }) => {
    drawn.view = view;
    return { render: () => drawn.pages++, dispose() {} };
  },
}));
// These functions do nothing, because the tests check which flight is selected rather than how it
// is drawn.
vi.mock('./detail/page', () => ({
  bindFlightDetailPage: () => ({
    renderFlightDetail() {},
    renderFlightSettingsDialog() {},
    removeShownFlight() {},
    dispose() {},
  }),
}));
/**
 * Reads the view on each call, since every `openHomePage` creates a new one.
 */
const view = () => drawn.view as JourneyView;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  // The fixed time matches the `fetched_at` values below, so "12:01" is one minute newer than the
  // start of a test.
  vi.useFakeTimers({ now: Date.parse('2026-03-09T12:00:00+08:00') });
  // Must exist before `openHomePage`, because the controller looks up the runtime once and adds
  // its functions to that object.
  globalThis.airportAppRuntime = { native: true, foreground: true } as AirportAppRuntime;
});
afterEach(() => {
  window.dispatchEvent(new Event('pagehide')); // Removes the page's listeners.
  vi.restoreAllMocks();
  vi.useRealTimers();
  localStorage.clear();
  sessionStorage.clear();
  document.body.innerHTML = '';
});

describe('the owner of the trips', () => {
  test('sets a new owner first, and makes all other calls in order', async () => {
    const rows = [{ airport: 'RCKH', name: '高雄', version: '2', installed: '1', updateAvailable: true }];
    const page = openHomePage({ owner: null });
    // Reported before there is an owner. The rows have to wait and then follow `scope` and the
    // first `state`.
    page.controller.maps(rows);
    await page.report('a@a.tw');
    // A new array with equal content. The expected list still holds a single `mapUpdates` call.
    page.controller.maps([...rows]);
    await page.settle();
    expect(page.asked).toEqual([
      'scope {"owner":"a@a.tw"}',
      'state',
      'update {"action":"settings","data":{"network":true}}',
      `mapUpdates ${JSON.stringify({ rows })}`,
      'refresh',
    ]);
    expect([view().ready, view().owner]).toEqual([true, 'a@a.tw']);
  });

  test('saves a recent airport for the member that the service reports afterwards', async () => {
    const page = openHomePage({ owner: null });
    // Not awaited here, because the owner it needs is reported only further down.
    const noted = page.controller.recent('RCSS');
    await page.settle();
    await page.report('a@a.tw');
    await noted;
    // `scope` comes first, so the airport cannot be saved for whoever owned the trips before.
    expect(page.asked[0]).toBe('scope {"owner":"a@a.tw"}');
    expect(page.asked).toContain('update {"action":"recent","data":{"airport":"RCSS"}}');
  });

  test('uses the last of several owners, and hides failures for earlier ones', async () => {
    const page = openHomePage({ owner: null });
    let fail: (cause: Error) => void = () => undefined;
    // Holds the first `scope` call open until `fail` is called, so the next two owners arrive
    // while it is pending.
    page.journeys.scope.mockImplementationOnce(() => new Promise((_, reject) => (fail = reject)));
    await page.report('a@a.tw');
    await page.report('b@a.tw');
    await page.report('c@a.tw');
    page.answerWith({ tracks: [trackOf('of c')] });
    fail(new Error('太晚了。'));
    await page.settle();
    // The second owner is skipped: by the time the first call ends, the third has already replaced
    // it.
    expect(page.journeys.scope.mock.calls).toEqual([[{ owner: 'a@a.tw' }], [{ owner: 'c@a.tw' }]]);
    // The late failure of the first owner shows no notice, because it no longer concerns the
    // current one.
    expect([page.notice(), view().state.tracks.map(({ key }) => key)]).toEqual(['', ['of c']]);
  });

  test("hides the previous owner's trips if the native app refuses the new one", async () => {
    const page = openHomePage({ owner: 'a@a.tw', state: { tracks: [trackOf('of a')] } });
    await page.settle();
    expect(view().state.tracks).toHaveLength(1);

    page.journeys.scope.mockRejectedValueOnce(new Error());
    await page.report('b@a.tw');
    expect(page.notice()).toBe('目前無法完成操作，請稍後重試。');
    // Empties the log, so that the check below sees only the calls made after the refusal.
    page.asked.length = 0;
    // Hiding and showing the page normally reloads the trips. Here it must not, as the native app
    // still works for the previous owner.
    setPageVisible(false);
    setPageVisible(true);
    page.journeys.scope.mockRejectedValueOnce(new Error());
    // Reporting null makes the controller try the refused owner again, and this attempt is refused
    // too.
    await page.report(null);
    await expect(page.controller.recent('RCTP')).rejects.toThrow();
    // Apart from `scope`, nothing may be asked while the owner is not accepted: neither reading
    // nor saving.
    expect([page.asked.filter((call) => !call.startsWith('scope')), view().ready]).toEqual([[], false]);

    // The third attempt succeeds. The trips of the new owner appear without that member being
    // reported again.
    page.answerWith({ tracks: [trackOf('of b')] });
    await page.report(null);
    expect(page.asked[0]).toBe('scope {"owner":"b@a.tw"}');
    expect(view().state.tracks.map(({ key }) => key)).toEqual(['of b']);
  });

  test("shows the device's last trips if the member service is unavailable", async () => {
    const page = openHomePage({ owner: null, state: { accountScoped: true, tracks: [trackOf('kept')] } });
    await page.report(null);
    expect([page.asked[0], view().ready, view().state.tracks.length]).toEqual(['state', true, 1]);
    // The owner is then some text without "@", which cannot be mistaken for a member's email.
    expect(view().owner).toMatch(/^[^@]+$/);
  });
});

test('shows a reminder that the phone gives while the app is open within a minute', async () => {
  const page = openHomePage();
  await page.settle();
  page.answerWith({ events: [{ id: 'r1', title: 'BR198', body: '', read: false, at: Date.now() }] });
  // One full period of the controller's minute timer, which reloads the trips.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(view().state.events).toHaveLength(1);
});

test('checks flights at most every two minutes, and not while hidden or offline', async () => {
  const page = openHomePage();
  await page.settle();
  // Simulates busy use: each minute brings a page change, which asks for a check. Returns how many
  // of these led to a `refresh`.
  const refreshes = async (minutes: number) => {
    page.journeys.refresh.mockClear();
    for (let minute = 0; minute < minutes; minute++) {
      document.dispatchEvent(new Event('airport-home-page-change'));
      await vi.advanceTimersByTimeAsync(60_000);
    }
    return page.journeys.refresh.mock.calls.length;
  };
  // Ten requests in ten minutes, with at least two minutes between checks, give five.
  expect(await refreshes(10)).toBe(5);
  // With the clock an hour back, the last check seems to lie in the future. Checks must go on at
  // the same pace instead of pausing for that hour.
  vi.setSystemTime(Date.now() - 3_600_000); // The user or the network changes the clock.
  expect(await refreshes(10)).toBe(5);
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  expect(await refreshes(4)).toBe(0);
  hidden.mockRestore();
  // The native app can be in the background although the document is not hidden, so this case is
  // tested separately.
  globalThis.airportAppRuntime!.foreground = false;
  expect(await refreshes(4)).toBe(0);
  globalThis.airportAppRuntime!.foreground = true;
  localStorage.setItem('airport-app-online', 'false');
  document.dispatchEvent(new Event('airport-app-network-change'));
  expect(await refreshes(4)).toBe(0);
  expect(page.asked.at(-1)).toBe('update {"action":"settings","data":{"network":false}}');
});

// `at` is an age in milliseconds relative to the test's clock. The rows with 119 and 121 seconds
// lie on either side of the limit.
test.each<[string, string | null, boolean]>([
  ['119 s old', JSON.stringify({ flight: FLIGHT, at: -119_000, verified: true, sceneAirport: 'RCKH' }), true],
  ['121 s old', JSON.stringify({ flight: FLIGHT, at: -121_000, verified: true, sceneAirport: 'RCKH' }), false],
  ['without a time', JSON.stringify({ flight: FLIGHT }), false],
  ['without a flight', JSON.stringify({ at: 0 }), false],
  ['unreadable', '{', false],
])('opens a flight that an airport page has passed on: %s', async (_name, stored, opens) => {
  // The table is built before the fake clock starts, so ages become times only here: -119000 turns
  // into 11:58:01 on the test's day.
  const at = (text: string) => text.replace(/"at":(-?\d+)/, (_all, age) => `"at":${Date.now() + Number(age)}`);
  sessionStorage.setItem('airport-journey-add-v1', at(stored!));
  const replace = vi.spyOn(location, 'replace').mockReturnValue();
  globalThis.airportAppRuntime!.airportDestination = (icao) => `/airports/${icao}.html`;
  const page = openHomePage();
  await page.settle();
  expect(page.navigation.openFlightDetail.mock.calls).toEqual(opens ? [['BR198']] : []);
  // The entry is removed in every case, even if it is too old or unreadable, so it cannot open a
  // flight later.
  expect(sessionStorage.length).toBe(0);
  // The first step back goes to the airport page and forgets it, so the second is left to the
  // normal navigation.
  expect([page.pressBack(), page.pressBack()]).toEqual([opens, false]);
  expect(replace.mock.calls).toEqual(opens ? [['/airports/RCKH.html']] : []);
});

test('opens the map or trip of a tapped notification, and explains if the trip is gone', async () => {
  const page = openHomePage();
  await page.settle();
  // The recorded calls are pairs of event name and handler, so a `Map` made from them finds the
  // handler for a tap.
  const tapped = new Map(page.journeys.addListener.mock.calls as unknown as [string, () => void][]).get('openJourney')!;
  const open = async (pending: string) => {
    // Only the next `state` call carries the target. Later answers lack it, as they would once the
    // tap has been handled.
    page.journeys.state.mockResolvedValueOnce({ ...emptyJourneyState(), pending, tracks: [trackOf('kept')] });
    page.answerWith({ tracks: [trackOf('kept')] });
    tapped();
    await page.settle();
  };
  await open('map:RCKH');
  expect(page.navigation.openAirportMap.mock.calls).toEqual([['RCKH']]);
  await open('kept');
  expect(page.navigation.openReminders).toHaveBeenCalledOnce();
  expect(view().detail?.t?.key).toBe('kept');
  await open('gone');
  expect(page.notice()).toBe('此航班已停止追蹤。');
  await vi.advanceTimersByTimeAsync(4500);
  expect(page.notice()).toBe('');
});

test('updates an open flight from newer boards, unless two rows match equally well', async () => {
  const page = openHomePage();
  await page.settle();
  // Available only after `openHomePage`, which adds it to the runtime.
  const { rememberJourneyFlight } = globalThis.airportAppRuntime!;
  const payload = { airport: 'RCTP', fetched_at: '2026-03-09T12:00:00+08:00' };
  const ref = rememberJourneyFlight!(FLIGHT, 'RCTP', payload);
  await page.click(`<div data-j-action="flight" data-ref="${ref}"></div>`);
  // Sends a board fetched at the given minute and returns the gate that the open flight has
  // afterwards.
  const gateAfter = async (minute: string, ...services: object[]) => {
    const detail = { ...payload, fetched_at: `2026-03-09T${minute}:00+08:00`, services };
    document.dispatchEvent(new CustomEvent('airport-app-schedule', { detail }));
    await page.settle();
    return view().detail?.flight.gate;
  };
  // 11:59 is older than the 12:00 of the open flight, so its gate is ignored.
  expect(await gateAfter('11:59', { ...FLIGHT, gate: 'old' })).toBeUndefined();
  // Both rows fit the flight but name different gates, so neither is used.
  expect(await gateAfter('12:01', { ...FLIGHT, gate: 'A1' }, { ...FLIGHT, gate: 'A2' })).toBeUndefined();
  expect(await gateAfter('12:01', { ...FLIGHT, gate: 'B7' })).toBe('B7');
  // Each board still goes to the native app, including the two that did not change the open
  // flight.
  expect(page.journeys.ingest).toHaveBeenCalledTimes(3);
});

test('keeps the code, direction and gate of a display row when a newer board arrives', async () => {
  const page = openHomePage();
  await page.settle();
  // One row can name two flight codes. The listed row below stands for the first of them.
  const published = {
    flight_display: 'UO192 CX5192',
    direction: 'arrival',
    scheduled_clock: '12:30',
    route_place: { iata: 'HKG' },
  };
  const board = (minute: string, gate: string) => ({
    airport: 'RCMQ',
    contract: 'official-display-schedule-v1',
    fetched_at: `2026-03-09T${minute}:00+08:00`,
    rows: [{ ...published, service_date: '2026-03-09', boarding_gate_display: gate }],
  });
  const listed: ScheduleRow = {
    ...published,
    date: '2026-03-09',
    code: 'UO192',
    kind: 'arrival',
    direction: 'arrival',
  };
  const ref = globalThis.airportAppRuntime!.rememberJourneyFlight!(listed, 'RCMQ', board('12:00', '4') as never);
  await page.click(`<div data-j-action="flight" data-ref="${ref}"></div>`);
  // Passes through the handling of live responses instead of sending the event directly, so the
  // conversion of the board is tested as well.
  dispatchIfSchedule(new URL('https://app.invalid/api/schedule?airport=RCMQ'), {
    status: 200,
    data: board('12:01', '5'),
  } as Parameters<typeof dispatchIfSchedule>[1]);
  await page.settle();
  // The gate comes from the newer board, while code and kind stay those of the row that was
  // opened.
  expect(view().detail?.flight).toMatchObject({ airport: 'RCMQ', code: 'UO192', kind: 'arrival', gate: '5' });
});

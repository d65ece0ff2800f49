// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { AirportAppRuntime } from '../runtime/runtime-object';
import type { JourneyState, JourneyView } from './journey-state';
import { FLIGHT, openHomePage, trackOf } from './journeys.fixture';

/**
 * Vitest moves `vi.mock` calls above the imports, so variables that their factories use have to be
 * hoisted as well. `view` is what the controller hands to the pages, and `switches` counts how
 * often it asks them to render.
 */
const drawn = vi.hoisted(() => ({ view: undefined as unknown, switches: 0 }));
vi.mock('./journey-pages', () => ({
  bindJourneyPages: ({ view }: { view: JourneyView }) => {
    drawn.view = view;
    return { render: () => drawn.switches++, dispose() {} };
  },
}));
vi.mock('./detail/page', () => ({
  bindFlightDetailPage: () => ({
    renderFlightDetail() {},
    renderFlightSettingsDialog() {},
    removeShownFlight() {},
    dispose() {},
  }),
}));
/**
 * Read again at each call, because each opened page binds a new view.
 */
const view = () => drawn.view as JourneyView;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList); // Without animations.
  // The clock stands still unless a test advances it, so the time left before the flight's
  // departure, on which reminders depend, is the same in each run.
  vi.useFakeTimers({ now: Date.parse('2026-03-09T12:00:00+08:00') });
  globalThis.airportAppRuntime = { native: true, foreground: true } as AirportAppRuntime;
});
// The event is sent first, while the fake timers and the page's markup are still there for its
// listeners.
afterEach(() => {
  window.dispatchEvent(new Event('pagehide'));
  vi.restoreAllMocks();
  vi.useRealTimers();
  document.body.innerHTML = '';
});

const TRACK = trackOf('k1');

/**
 * Forgets the calls made while the page was loading, so that `asked` holds only what the test
 * itself causes and `asked[0]` is the first of these.
 */
async function openPage(state: Partial<JourneyState> = {}) {
  const page = openHomePage({ owner: 'a@a.tw', state });
  await page.settle();
  page.asked.length = 0;
  return page;
}
/**
 * Returns the attributes as text for use inside a tag. Works only after a page has been opened,
 * because `beforeEach` installs a runtime without this function.
 */
const listFlight = (row: object, payload?: object) =>
  globalThis.airportAppRuntime!.journeyFlightAttributes!({ ...FLIGHT, ...row }, 'RCTP', payload as never);
const act = (name: string, data = '') => `<button data-j-action="${name}" ${data}></button>`;

describe('a listed flight', () => {
  test('is opened by keyboard and touch, added to the trips and removed again', async () => {
    const page = await openPage();
    document.body.insertAdjacentHTML('beforeend', `<div tabindex="0" ${listFlight({})}><b>BR198</b></div>`);
    const row = document.body.lastElementChild as HTMLElement;
    row.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
    expect(page.navigation.openFlightDetail).toHaveBeenCalledWith('BR198');
    expect(view().detail).toMatchObject({ flight: { code: 'BR198' }, verified: true });

    page.answerWith({ tracks: [TRACK], selectedKey: 'k1' });
    await page.click(act('add'));
    // Fixes the action and the shape of the request, but leaves the flight's other fields open, so
    // that more fields in the fixture do not break the test.
    expect(page.asked[0]).toMatch(/^update {"action":"add","data":{"flight":{.*"code":"BR198".*},"fetched_at":""}}$/);
    expect([page.notice(), view().detail?.t]).toEqual(['已加入追蹤，可設定搭乘或接送用途。', TRACK]);

    page.answerWith({});
    await page.click(act('remove', 'data-key="k1"'));
    expect([page.notice(), view().detail?.t]).toEqual(['已取消追蹤及尚未送出的行程提醒。', undefined]);
    // Removing the trip takes away only the track. The detail stays open with its flight, which
    // can then be added again.
    expect(view().detail?.flight.code).toBe('BR198');

    page.navigation.closeFlightDetail();
    // The focus comes back asynchronously, so the fake clock has to be moved before it is checked.
    await vi.advanceTimersByTimeAsync(50);
    expect(document.activeElement).toBe(row);
  });

  test('returns the focus to the visible page, although hidden ones list it, too', async () => {
    const page = await openPage({ tracks: [TRACK] });
    const button = act('track', 'data-key="k1"');
    // The hidden copy has the same attributes and comes first in the document, so a plain search
    // for the pressed button would find the wrong one.
    document.body.insertAdjacentHTML('beforeend', `<section inert>${button}</section>`);
    await page.click(button);
    const pressed = document.body.lastElementChild;
    page.navigation.closeFlightDetail();
    await vi.advanceTimersByTimeAsync(50);
    expect(document.activeElement).toBe(pressed);
  });

  test.each<[string, object, object | undefined, string]>([
    [
      'of an unconfirmed day',
      {},
      { airport: 'RCTP', service_date_verified: false },
      '航班資訊持續更新中，請稍後再設定行程提醒。',
    ],
    ['that carries cargo', { is_cargo: true }, undefined, '已加入貨運航班追蹤，可設定提醒。'],
  ])('%s', async (_name, row, payload, notice) => {
    const page = await openPage();
    await page.click(`<p ${listFlight(row, payload)}></p>`);
    await page.click(act('add'));
    expect(page.notice()).toBe(notice);
    // Only the first case has a payload, and its service date is unverified: the notice replaces
    // the request. The cargo flight is added with one request.
    expect(page.asked.filter((call) => call.includes('"add"'))).toHaveLength(payload ? 0 : 1);
  });

  test('cannot be added before the trips have been loaded', async () => {
    // Opened without `openPage`, so `asked` is not emptied and also shows that nothing was
    // requested since the start.
    const page = openHomePage({ owner: null });
    await page.click(`<p ${listFlight({})}></p>`);
    await page.click(act('add'));
    expect([page.notice(), page.asked]).toEqual(['正在讀取帳戶行程，請稍後再試。', []]);
  });
});

test('marks all events as read when one is opened, and opens its trip', async () => {
  const record = { title: '', body: '', read: false, at: 0 };
  // One event for each outcome: a key that is still tracked opens the trip, an airport without a
  // key opens its map, and a key without a track leads only to a notice.
  const events = [
    { ...record, id: 'lead', key: 'k1' },
    { ...record, id: 'map|RCKH|2', airport: 'RCKH' },
    { ...record, id: 'old', key: 'gone' },
  ];
  const page = await openPage({ events, tracks: [TRACK] });
  await page.click(act('event', 'data-event="lead"'));
  // The request names no event, because opening one marks them all as read.
  expect([page.asked[0], view().detail?.t]).toEqual(['update {"action":"read","data":{}}', TRACK]);
  await page.click(act('event', 'data-event="map|RCKH|2"'));
  expect(page.navigation.openAirportMap).toHaveBeenCalledWith('RCKH');
  await page.click(act('event', 'data-event="old"'));
  expect(page.notice()).toBe('此航班已停止追蹤。');
});

describe('switches and choices', () => {
  const change = async (page: Awaited<ReturnType<typeof openPage>>, markup: string) => {
    document.body.insertAdjacentHTML('beforeend', markup);
    // Reset just before the event, so that only renders caused by this change are counted.
    drawn.switches = 0;
    document.body.lastElementChild!.dispatchEvent(new Event('change', { bubbles: true }));
    await page.settle();
  };
  const notifications = '<input type="checkbox" data-j-setting="notifications" checked>';

  test('explains refused notifications, and restores a switch after a failure', async () => {
    const page = await openPage({ permission: false });
    await change(page, notifications);
    // The setting itself is not saved: the request for permission is the only call.
    expect([page.asked, page.notice()]).toEqual([['enableNotifications'], '請允許通知後再開啟。']);

    page.journeys.update.mockRejectedValueOnce(new Error());
    const before = page.controller.state();
    await change(page, '<input type="checkbox" data-j-setting="background" checked>');
    expect(page.notice()).toBe('目前無法完成操作，請稍後重試。');
    // The state is still the same object, but one render is needed. The browser has already moved
    // the switch, and only drawing it again from the old state moves it back.
    expect([page.controller.state() === before, drawn.switches]).toEqual([true, 1]);
  });

  test('saves one reminder at a time and closes the dialog; cargo has no purpose', async () => {
    const page = await openPage({ tracks: [TRACK, trackOf('cargo', { flight: { ...FLIGHT, is_cargo: true } })] });
    await page.click(act('track', 'data-key="k1"'));
    await page.click(act('edit-lead'));
    const sheet = document.querySelector<HTMLDialogElement>('#app-flight-settings-dialog')!;
    expect([sheet.open, view().setting]).toEqual([true, 'lead']);
    const radio = (name: string, value: string) => `<input type="radio" name="${name}" value="${value}">`;
    // Not awaited on purpose. `change` runs up to its first `await`, so the event has been sent
    // and the save is under way when the second choice arrives.
    const first = change(page, radio('journey-lead', '60'));
    expect(view().saving).toBe(true);
    await change(page, radio('journey-lead', '120'));
    await first;
    await vi.advanceTimersByTimeAsync(500);
    // The choice of 120 is dropped, not queued: only the 60 from the first change is sent.
    expect(page.asked).toEqual(['update {"action":"edit","data":{"key":"k1","lead":60}}']);
    expect([sheet.open, view().setting, view().saving]).toEqual([false, null, false]);
    expect(page.notice()).toBe('');
    // 180 minutes before a departure in two hours was an hour ago, so the reminder could no longer
    // come.
    await change(page, radio('journey-lead', '180')); // The flight departs in two hours.
    expect(page.notice()).toBe('提醒時間已過，此設定不會再提醒。');

    await page.click(act('track', 'data-key="cargo"'));
    await page.click(act('edit-role'));
    expect(sheet.open).toBe(false);
  });
});

test('shows an error once if the transport choice cannot be saved', async () => {
  const page = await openPage({ tracks: [TRACK] });
  const choice = { airport: 'RCTP', entry: '', terminal: '1', place: '', mode: 'to' } as const;
  const save = () => globalThis.airportAppRuntime!.saveJourneyTransport!('k1', choice);
  page.journeys.update.mockRejectedValueOnce(new Error());
  await expect(save()).rejects.toThrow();
  expect(page.notice()).toBe('目前無法完成操作，請稍後重試。');

  // Gives the first notice time to go away. If it were still shown, the check for an empty notice
  // below could not tell it from a second one.
  await vi.advanceTimersByTimeAsync(4500);
  // The expectation is attached before the account changes, so the rejection already has a handler
  // when it comes. The caller still gets the error, but the new account sees no notice about it.
  const asked = expect(save()).rejects.toThrow();
  await page.report('b@a.tw'); // The member signs out while the change is being saved.
  await asked;
  expect(page.notice()).toBe('');

  // The request succeeds, but its answer no longer contains `k1`, so the save is rejected with the
  // same text that the notice shows.
  page.answerWith({ tracks: [] });
  await expect(save()).rejects.toThrow('此航班已停止追蹤。');
  expect(page.notice()).toBe('此航班已停止追蹤。');
});

test("merges the guest's trips only into those of the signed-in member", async () => {
  const page = await openPage({ accountScoped: true, mergeAdded: 2 });
  await page.click(act('merge-guest'));
  expect(page.notice()).toBe('已合併 2 班行程，重複航班保留會員原設定。');
  await page.report(null);
  // The first merge is recorded here too, and would hide whether the signed-out tap sent anything.
  page.asked.length = 0;
  await page.click(act('merge-guest'));
  expect(page.asked).toEqual([]);
});

test.each(['remove', 'schedule'])('a double tap that closes a sheet does not press "%s" below it', async (name) => {
  const page = await openPage({ tracks: [TRACK] });
  document.body.insertAdjacentHTML('beforeend', `<button></button>${act(name, 'data-key="k1"')}`);
  // The last two buttons are the ones just added: the first stands for the sheet's, the second
  // lies below it. Both clicks have `detail` 1, so the click count does not reveal the double tap,
  // and no time is advanced between them.
  for (const button of [...document.querySelectorAll('button')].slice(-2))
    button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  await page.settle();
  expect([page.asked, vi.mocked(page.navigation.openFlights).mock.calls]).toEqual([[], []]);
});

test("merges the guest's trips once when the button is tapped twice", async () => {
  const page = await openPage({ accountScoped: true, mergeAdded: 2 });
  document.body.insertAdjacentHTML('beforeend', act('merge-guest'));
  const button = document.querySelector('[data-j-action="merge-guest"]')!;
  // Both taps are sent before anything is awaited, so the second arrives while the first merge is
  // still unfinished. Here `detail` counts up, as for a real double tap on one button.
  for (let tap = 0; tap < 2; tap += 1)
    button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: tap + 1 }));
  await page.settle();
  expect(page.asked.filter((call) => call.includes('merge-guest'))).toHaveLength(1);
});

test('restores filter and flight after a visit to an airport, before the trips are loaded', async () => {
  const page = openHomePage({ owner: null });
  // Taken from the runtime only after the page has been opened, which adds them.
  const { restoreTripFilter, restoreFlightDetail } = globalThis.airportAppRuntime!;
  restoreTripFilter!('pickup');
  restoreFlightDetail!({ flight: FLIGHT, verified: true });
  await page.report('a@a.tw');
  expect([view().filter, view().detail?.flight.code]).toEqual(['pickup', 'BR198']);
  // Loading the trips must not close the restored detail, although its flight is not among them.
  expect(page.navigation.closeFlightDetail).not.toHaveBeenCalled();
  // `others` is not a valid filter, so the restored one stays.
  await page.click(act('trip-filter', 'data-filter="others"'));
  expect(view().filter).toBe('pickup');
});

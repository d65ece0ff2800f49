// @vitest-environment happy-dom
import { Group } from 'three';
import { expect, test, vi } from 'vitest';
import type { ParkedAircraft } from '../stands/boarding-stands';
import { createFlightList } from './flight-list';
import { NOON, openFlightPage, testAircraft, testSchedule, testService } from './flight-page.fixture';

/**
 * Replaces the card panel, the selection and the schedule request with mocks, so the tests can
 * check what the list asks for without drawing a card or loading data.
 */
function open(page: Parameters<typeof openFlightPage>[0]) {
  const traffic = openFlightPage(page);
  const panel = { selectScheduleService: vi.fn() };
  const choose = vi.fn();
  const pollSchedule = vi.fn(async () => {});
  const list = createFlightList({ traffic, panel, selectEntity: choose, pollSchedule });
  return { traffic, panel, choose, list, pollSchedule };
}
const byId = (id: string) => document.getElementById(id)!;
/**
 * Reads the whole `strong` element, so the callsign mark inside it is part of the expected text.
 */
const rows = () => [...document.querySelectorAll('.flight-row strong')].map(({ textContent }) => textContent);
const openTab = (name: string) => document.querySelector<HTMLElement>(`[data-traffic-tab="${name}"]`)!.click();

async function show(): Promise<void> {
  // Clearing `hidden` is what triggers the draw. The list learns of it through a MutationObserver,
  // whose callback runs later, hence the wait.
  byId('flight-list').hidden = false;
  await vi.waitFor(() => expect(byId('flights-content').textContent).not.toBe(''));
}

/**
 * Holds just the fields that these tests need. The double cast spares filling in the rest of the
 * type.
 */
const parked = {
  object: new Group(),
  flight: { key: 'K', code: 'BR10', airline: '長榮航空', gate: 'C3' },
  model: 'B77W',
  gate: { ref: 'C3' },
} as never as ParkedAircraft;

test('the list is drawn when it opens, aircraft on the ground first; pressing a row selects it and closes the list', async () => {
  // `a` is the one in the air, `b` has a callsign but no flight code, and `d` was last observed
  // 400 s ago and is expected on neither tab.
  const aircraft = [
    testAircraft({ id: 'a', flight_code: 'BR5', on_ground: false, altitude_m: 900, speed_kmh: 301.6 }),
    testAircraft({ id: 'b', flight_code: undefined, callsign: 'EVA9' }),
    testAircraft({ id: 'c', flight_code: 'AE3' }),
    testAircraft({ id: 'd', observed_at: NOON - 400 }),
  ];
  const { choose, list } = open({ aircraft, parked: [parked] });
  // The list is still hidden, so this call must draw nothing.
  list.renderOpenTab();
  expect(rows()).toEqual([]);
  await show();
  expect(rows()).toEqual(['AE3', 'EVA9 呼號', 'BR5']);
  // 301.6 km/h is rounded up to 302.
  expect(document.querySelector('[data-flight="a"]')!.textContent).toContain('900 m · 302 km/h');

  openTab('stands');
  expect(rows()).toEqual(['AE3', 'EVA9', 'BR10 · C3']);
  // Clicks an element inside the button, which shows that the handler finds the row from a nested
  // target.
  document.querySelector<HTMLElement>('[data-arrived-flight="c"] strong')!.click();
  expect(choose).toHaveBeenCalledWith('flight', 'c');
  expect(byId('flight-list').hidden).toBe(true);
});

test('opening the schedule requests it again and names its source', async () => {
  // CI100 among the aliases is the flight's own code and must not reappear as a codeshare, so JL9
  // is the one expected below.
  const schedule = testSchedule([testService({ aliases: ['CI100', 'JL9'] })], { source_url: 'https://example.org/' });
  const { panel, pollSchedule } = open({ schedule });
  await show();
  expect(byId('flights-content').textContent).toBe('目前無航機位置資料。');
  openTab('schedule');
  expect(pollSchedule).toHaveBeenCalledTimes(1);
  // The schedule tab swaps the two lines: its status is shown and the note on positions is hidden.
  expect([byId('schedule-status').hidden, byId('traffic-coverage').hidden]).toEqual([false, true]);
  expect(document.querySelector('.flight-row')!.textContent).toContain('聯營航班 JL9');
  expect(byId('traffic-source')).toMatchObject({ textContent: '班表：測試官方班表 ↗', href: 'https://example.org/' });
  document.querySelector<HTMLElement>('.flight-row')!.click();
  expect(panel.selectScheduleService).toHaveBeenCalledWith('S1');
});

test('does not draw over the tab of the official board', async () => {
  const { list } = open({ aircraft: [testAircraft()] });
  byId('flight-list').classList.add('flight-board-active');
  // Drawing would set this flag anew through `showSource`, so a value that stays true shows that
  // the draw was refused.
  byId('traffic-source').hidden = true;
  byId('flight-list').hidden = false;
  // The direct call is needed because the observer's callback would not run before the assertion.
  list.renderOpenTab();
  expect(byId('traffic-source').hidden).toBe(true);
});

test('ten draws without new data do not change the document', async () => {
  const aircraft = [testAircraft(), testAircraft({ id: 'b', renderState: { predicted: true } })];
  const { list, traffic } = open({ aircraft, parked: [parked], schedule: testSchedule([testService()]) });
  traffic.known.snapshot = { serverTime: NOON, aircraft: [], last_seen: [], snapshot_at: NOON - 5, status: 'live' };
  await show();
  for (const tab of ['positions', 'stands', 'schedule']) {
    openTab(tab);
    // Runs once before observation starts, so that changes caused by switching tabs are not
    // counted.
    list.refreshStatusAndList();
    const changes = new MutationObserver(() => {});
    changes.observe(document.body, { attributes: true, characterData: true, childList: true, subtree: true });
    for (let draw = 0; draw < 10; draw += 1) {
      // Moves the clock by 0.1 s over ten draws, so the draws do not pass merely because the time
      // stands still.
      traffic.known.now += 0.01;
      list.refreshStatusAndList();
      list.renderOpenTab();
    }
    // `takeRecords` returns the queued changes at once, so the test need not wait for the
    // callback. Even rewriting the same text or attribute would be recorded.
    expect(changes.takeRecords()).toEqual([]);
    changes.disconnect();
  }
});

// A feed that calls itself live still counts as offline when its snapshot is 60 s old, while a
// delayed feed with a snapshot of 5 s does not.
test.each([
  ['live', 5, '位置每 15 秒更新 · 軌跡緩衝 30 秒', false],
  ['delayed', 5, '來源連線中斷 · 保留最近觀測', false],
  ['live', 60, '航機位置暫無資料', true],
  ['unavailable', 5, '航機位置暫無資料', true],
] as const)('status of a feed that is %s and %d s old', (status, age, text, offline) => {
  // At 90 s this aircraft counts as a last position and not as an observation, which gives one of
  // each in the count below.
  const lost = testAircraft({ id: 'b', observed_at: NOON - 90 });
  const { list, traffic } = open({ aircraft: [testAircraft(), lost] });
  traffic.known.snapshot = { serverTime: NOON, aircraft: [], last_seen: [], snapshot_at: NOON - age, status };
  list.refreshStatusAndList();
  expect(byId('traffic-status').textContent).toBe(text);
  expect(byId('traffic-dot').classList.contains('offline')).toBe(offline);
  expect(byId('flight-count').textContent).toBe('1 架觀測 · 1 架最後位置');
});

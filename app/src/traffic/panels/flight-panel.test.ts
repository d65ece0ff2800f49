// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import { openTestSelection } from '../../scene/selection/entity-selection.fixture';
import { NOON, openFlightPage, testAircraft, testSchedule, testService } from './flight-page.fixture';
import { createFlightPanel } from './flight-panel';

type Page = Parameters<typeof openFlightPage>[0];

/**
 * Connects a real panel to a selection, so that the tests go through the same calls as a user's
 * click: select, find the entity, fill the card.
 */
function open(page: Page) {
  const traffic = openFlightPage(page);
  const panel = createFlightPanel({
    traffic,
    // Panel and selection need each other. This function reads `selection` only when it is called,
    // after the constant below has its value. Passing `selection.selectEntity` directly would
    // throw here.
    selectEntity: (kind, id) => selection.selectEntity(kind, id),
    onGate() {},
  });
  const selection = openTestSelection([{ kind: 'flight', find: panel.findEntity }]);
  let now = 0;
  // Gives the selection a time that is 1000 later at each call: 1000, then 2000. It is independent
  // of `known.now`, so a refresh does not make the aircraft's report older.
  const refresh = () => selection.update((now += 1000));
  return { traffic, panel, selection, refresh };
}
/**
 * Looked up at each call, because `openFlightPage` replaces the whole body.
 */
const card = () => document.getElementById('detail')!;
const press = (id: string) => card().querySelector<HTMLElement>(`#${id}`)!.click();

beforeEach(() => {
  document.body.innerHTML = '';
});

test('the card of an aircraft opens, is updated, and closes when the aircraft is gone', () => {
  const aircraft = testAircraft();
  const { traffic, selection, refresh } = open({ aircraft: [aircraft] });
  selection.selectEntity('flight', '899001');
  expect([card().hidden, card().className]).toEqual([false, 'detail glass flight-detail']);
  // Selecting also starts to follow the aircraft. The button names what a press will do, so it
  // offers to stop.
  expect([selection.followedName(), card().querySelector('#follow-flight')!.textContent]).toEqual([
    'CI100',
    '停止跟隨',
  ]);
  expect(aircraft.label.className).toContain('selected');
  press('follow-flight');
  expect([selection.followedName(), card().querySelector('#follow-flight')!.textContent]).toEqual([
    undefined,
    '跟隨航機',
  ]);

  // The record in `flights` is this same object, so the next refresh reads the new speed.
  aircraft.speed_kmh = 12;
  refresh();
  expect(card().querySelector('#selected-speed')!.textContent).toBe('12 km/h');
  expect(card().querySelector('#selected-phase')!.textContent).toBe('地面移動');
  // Follows again before the aircraft is removed. Otherwise the missing name below would only show
  // the effect of the earlier press.
  press('follow-flight');
  traffic.flights.clear();
  refresh();
  expect([card().hidden, selection.followedName(), selection.session.selection]).toEqual([true, undefined, null]);
});

test('an aircraft that has faded out cannot be selected', () => {
  // The report is five minutes old, so the aircraft is in the map but no longer shown. No schedule
  // row has this id either, so nothing is found.
  const { selection } = open({ aircraft: [testAircraft({ observed_at: NOON - 300 })] });
  selection.selectEntity('flight', '899001');
  expect([selection.session.selection, card().hidden]).toEqual([null, true]);
});

test('a scheduled flight selects its aircraft, unless there are two of them', () => {
  const row = testService();
  // The two aircraft are tied to the row through different fields, and both ways count as a match.
  const first = testAircraft({ matchedService: row });
  const second = testAircraft({ id: '899002', matchedRows: [row] });
  const page = open({ aircraft: [first, second], schedule: testSchedule([row]) });
  // Two matches do not tell which aircraft is meant, and none is parked, so the entry of the
  // schedule is selected.
  page.panel.selectScheduleService('S1');
  expect(page.selection.session.selection).toEqual({ kind: 'flight', id: 'SCHEDULE-S1' });
  expect([page.selection.followedName(), card().querySelector('#selected-code')!.textContent]).toEqual([
    undefined,
    'CI100',
  ]);

  // With one match left, the same call goes straight to that aircraft.
  page.traffic.flights.delete('899002');
  page.panel.selectScheduleService('S1');
  expect(page.selection.session.selection).toEqual({ kind: 'flight', id: '899001' });
  // The new row has the same service id but is another object with another gate. The selection
  // must not move to it.
  page.traffic.known.schedule = testSchedule([testService({ gate: 'B7' })]);
  page.refresh();
  expect(card().querySelector('#selected-phase')).not.toBeNull(); // the card still shows the aircraft
});

test('the card of a scheduled flight leaves out unknown values and follows the schedule', () => {
  const row = testService({
    terminal: '—',
    gate: ' N/A ',
    baggage_claim: '未提供',
    check_in_counter: '12',
    model: 'unknown',
  });
  const { panel, traffic, refresh } = open({ schedule: testSchedule([row]) });
  panel.selectScheduleService('S1');
  const labels = () => [...card().querySelectorAll('.detail-grid small')].map(({ textContent }) => textContent);
  expect(labels()).toEqual(['表訂起飛', '報到櫃檯（非登機門）', '服務日期', '更新時間']);

  // The gate was left out before because its value only said that it is unknown. Now it has a real
  // one.
  traffic.known.schedule = testSchedule([{ ...row, gate: 'B7', remark: '延誤' }]);
  refresh();
  expect(labels()).toContain('登機門（班表）');
  expect(card().textContent).toContain('延誤');
  // The row is gone, but the card keeps the markup that was built last, with gate B7.
  traffic.known.schedule = testSchedule([]);
  refresh();
  expect(labels()).toContain('登機門（班表）');
});

test('if the schedule has no dates, the card shows the age of its feed, and says when the flight is gone', () => {
  const row: Parameters<typeof testService>[0] = { date: '', scheduled_clock: '12:20', source_feed: 'INTDEP' };
  const clocks = { service_date_verified: false, feeds: [{ feed: 'INTDEP', status: 'stale', age_seconds: 90 }] };
  const { panel, traffic, refresh } = open({ schedule: testSchedule([testService(row)], clocks) });
  panel.selectScheduleService('S1');
  const status = () => card().querySelector('#schedule-detail-status')!.textContent;
  expect(status()).toBe('國際線出發：更新延遲 · 90 秒前');
  // Passes `clocks` again, because the card writes this message only for a schedule that has clock
  // times without dates.
  traffic.known.schedule = testSchedule([], clocks);
  refresh();
  expect(status()).toBe('這筆航班已更新，請從班表重新選取。');
});

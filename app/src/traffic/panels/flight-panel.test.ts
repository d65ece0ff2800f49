// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { NOON, openFlightPage, testAircraft, testSchedule, testService } from './flight-page.fixture';
import { createFlightPanel } from './flight-panel';

type Page = Parameters<typeof openFlightPage>[0];

function open(page: Page) {
  const traffic = openFlightPage(page);
  const calls = { onSelect: vi.fn(), onClose: vi.fn(), onFollow: vi.fn(), onGate: vi.fn(), moveCamera: vi.fn() };
  return { traffic, panel: createFlightPanel({ traffic, ...calls }), ...calls };
}
const card = () => document.getElementById('detail')!;
const press = (id: string) => card().querySelector<HTMLElement>(`#${id}`)!.click();

beforeEach(() => {
  document.body.innerHTML = '';
});

test('the card of an aircraft opens, follows, and keeps itself up to date', () => {
  const aircraft = testAircraft();
  const { panel, onSelect, onFollow, moveCamera } = open({ aircraft: [aircraft] });
  panel.select('899001');
  expect(onSelect).toHaveBeenCalledWith('899001', { trackable: true });
  expect(moveCamera).toHaveBeenCalledWith([900, 5.2, 500], 500);
  expect([card().hidden, card().className]).toEqual([false, 'detail glass flight-detail']);
  press('follow-flight');
  expect(onFollow).toHaveBeenCalledWith('899001');

  aircraft.speed_kmh = 12;
  panel.refresh();
  expect(card().querySelector('#selected-speed')!.textContent).toBe('12 km/h');
  expect(card().querySelector('#selected-phase')!.textContent).toBe('地面移動');
});

test('an aircraft that has faded out cannot be selected', () => {
  const { panel, onSelect } = open({ aircraft: [testAircraft({ observed_at: NOON - 300 })] });
  panel.select('899001');
  expect([panel.selectedAircraft, onSelect.mock.calls.length, card().hidden]).toEqual([null, 0, true]);
});

test('a service opens the one aircraft that flies it; of two it cannot choose', () => {
  const row = testService();
  const first = testAircraft({ matchedService: row });
  const second = testAircraft({ id: '899002', matchedRows: [row] });
  const page = open({ aircraft: [first, second], schedule: testSchedule([row]) });
  page.panel.selectScheduleService('S1');
  expect(page.onSelect.mock.calls).toEqual([['SCHEDULE-S1']]);
  expect([page.panel.selectedAircraft, card().querySelector('#selected-code')!.textContent]).toEqual([null, 'CI100']);

  page.traffic.flights.delete('899002');
  page.panel.selectScheduleService('S1');
  expect(page.panel.selectedAircraft).toBe('899001');
  page.traffic.known.schedule = testSchedule([testService({ gate: 'B7' })]);
  page.panel.refresh();
  expect(card().querySelector('#selected-phase')).not.toBeNull(); // still the aircraft's card
});

test('the card of a service leaves out what is not known, and follows the schedule', () => {
  const row = testService({
    terminal: '—',
    gate: ' N/A ',
    baggage_claim: '未提供',
    check_in_counter: '12',
    model: 'unknown',
  });
  const { panel, traffic } = open({ schedule: testSchedule([row]) });
  panel.selectScheduleService('S1');
  const labels = () => [...card().querySelectorAll('.detail-grid small')].map(({ textContent }) => textContent);
  expect(labels()).toEqual(['表訂起飛', '報到櫃檯（非登機門）', '服務日期', '更新時間']);

  traffic.known.schedule = testSchedule([{ ...row, gate: 'B7', remark: '延誤' }]);
  panel.refresh();
  expect(labels()).toContain('登機門（班表）');
  expect(card().textContent).toContain('延誤');
  traffic.known.schedule = testSchedule([]);
  panel.refresh();
  expect(labels()).toContain('登機門（班表）');
});

test('a flight of a board without dates says how old its feed is, and when it is gone', () => {
  const row: Parameters<typeof testService>[0] = { date: '', scheduled_clock: '12:20', source_feed: 'INTDEP' };
  const clocks = { service_date_verified: false, feeds: [{ feed: 'INTDEP', status: 'stale', age_seconds: 90 }] };
  const { panel, traffic } = open({ schedule: testSchedule([testService(row)], clocks) });
  panel.selectScheduleService('S1');
  const status = () => card().querySelector('#schedule-detail-status')!.textContent;
  expect(status()).toBe('國際線出發：更新延遲 · 90 秒前');
  traffic.known.schedule = testSchedule([], clocks);
  panel.refresh();
  expect(status()).toBe('這筆航班已更新，請從班表重新選取。');
});

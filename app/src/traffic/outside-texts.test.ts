// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { parseTrafficSnapshot } from '../aircraft/motion/track/position-snapshot';
import type { SelectEntity } from '../scene/contracts/entity';
import { openTestSelection } from '../scene/selection/entity-selection.fixture';
import { freshBoardingNotices } from './boarding/notices';
import { createFlightList } from './panels/flight-list';
import { NOON, openFlightPage, testAircraft, testSchedule, testService } from './panels/flight-page.fixture';
import { createFlightPanel } from './panels/flight-panel';
import { createOperationsBar } from './panels/operations-bar';

vi.mock('./boarding/notices', () => ({ freshBoardingNotices: vi.fn() }));

const MARKUP = '"><img src=x onerror=alert(1)>';
const SCRIPT = 'javascript:alert(1)';

test('cards, lists and the operations bar escape markup and scripts from the sources', async () => {
  const row = testService({
    service_id: MARKUP,
    code: MARKUP,
    airline: MARKUP,
    aliases: [MARKUP],
    codeshares: [{ code: MARKUP, airline: MARKUP }],
    route_place: { city: MARKUP, airport_name: MARKUP },
    terminal: MARKUP,
    gate: MARKUP,
    remark: MARKUP,
    model: MARKUP,
  });
  const texts = { flight_code: MARKUP, airline: MARKUP, registration: MARKUP, squawk: MARKUP, modelType: MARKUP };
  const aircraft = testAircraft({ ...texts, matchedService: row, schedule_gate: MARKUP });
  const schedule = testSchedule([row, testService({ service_id: 'S2', airline: MARKUP })], {
    source_url: SCRIPT,
    source: MARKUP,
    message: MARKUP,
    feeds: [{ feed: MARKUP, status: MARKUP }],
  });
  const notice = { ...row, key: MARKUP, aliases: [MARKUP], airlines: [MARKUP], state: MARKUP, scheduled: MARKUP };
  vi.mocked(freshBoardingNotices).mockReturnValue({ fresh: true, boards: [notice as never] });

  const traffic = openFlightPage({ aircraft: [aircraft], schedule });
  const server_time = new Date(NOON * 1000).toISOString();
  traffic.known.snapshot = parseTrafficSnapshot(
    { server_time, aircraft: [], source_url: SCRIPT, source: MARKUP },
    'RCTP',
  );
  const nothing = () => {};
  const selectEntity: SelectEntity = (kind, id) => selection.selectEntity(kind, id);
  const panel = createFlightPanel({ traffic, selectEntity, onGate: nothing });
  const selection = openTestSelection([{ kind: 'flight', find: panel.findEntity }]);
  const list = createFlightList({ traffic, panel, selectEntity, pollSchedule: async () => {} });
  const bar = createOperationsBar({ data: traffic.data, onFlight: nothing, onSchedule: nothing, onBoarding: nothing });
  const look = () => {
    expect(document.body.textContent).toContain(MARKUP);
    expect(document.querySelectorAll('[onerror], [src="x"]')).toHaveLength(0);
    for (const link of document.querySelectorAll('a[href]')) {
      expect(link.getAttribute('href')).toMatch(/^(https?:\/\/|\/)/);
    }
  };

  bar.draw([aircraft], schedule, NOON);
  look();
  selectEntity('flight', aircraft.id);
  look();
  panel.selectScheduleService('S2');
  look();
  document.getElementById('flight-list')!.hidden = false;
  for (const tab of ['positions', 'stands', 'schedule']) {
    document.querySelector<HTMLElement>(`[data-traffic-tab="${tab}"]`)!.click();
    list.renderOpenTab();
    expect(document.querySelector('.flight-row')).not.toBeNull();
    look();
  }
});

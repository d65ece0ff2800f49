// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { currentRuntime } from '../../runtime/runtime-object';
import {
  AIRPORTS,
  byId,
  choose,
  leavePage,
  openFlightsPage,
  passTime,
  respondAfter,
} from '../flights/flights-page.fixture';
import { bindRunwaysPage } from './page';

const seconds = () => Date.now() / 1000;
const landing = (fields = {}) => ({
  id: 'a',
  flight_code: 'CI 101',
  airline: '<img src=x onerror=alert(1)>航空',
  observed_at: seconds() - 1,
  position: [264, 5, -734], // in the middle of the northern runway
  track: 57,
  speed_kmh: 150,
  on_ground: true,
  model: 'A333',
  samples: [{ observed_at: seconds() - 40, on_ground: false }],
  ...fields,
});
const positions = (icao: string, fields = {}) => ({
  airport: icao,
  status: 'live',
  snapshot_at: seconds() - 1,
  aircraft: [],
  ...fields,
});

async function open(answer: (icao: string) => unknown = positions, hash = '#flights') {
  const page = await openFlightsPage(answer, { hash });
  const opened: string[] = [];
  sessionStorage.clear();
  bindRunwaysPage({ airports: Object.fromEntries(AIRPORTS.map((one) => [one.icao, one])) }, page.navigation, {
    openScene: (icao) => opened.push(icao),
  });
  return { ...page, opened };
}
const summary = () => document.querySelector<HTMLElement>('.app-runway-summary')!;
const detail = () => document.querySelector('.app-runway-detail-content')!.textContent;
const handoff = () => JSON.parse(sessionStorage.getItem('airport-runway-focus-v1') ?? 'null');
const tap = (selector: string) => document.querySelector<HTMLElement>(selector)!.click();

afterEach(leavePage);

test('shows the landing aircraft on a card with escaped text, and opens its runway', async () => {
  await open((icao) => positions(icao, { aircraft: [landing()] }));
  await passTime(15);
  const card = document.querySelector('[data-runway-select="RWY-05L"]')!;
  expect(card.textContent).toContain('北跑道 · 05L/23R');
  expect(card.textContent).toContain('落地滑跑');
  expect(card.textContent).toContain('CI 101');
  expect(card.textContent).toContain('跑道 05L');
  expect(document.querySelector('[onerror]')).toBeNull();

  tap('[data-runway-select="RWY-05R"]');
  expect(byId('app-header-title').textContent).toBe('跑道動態');
  expect(detail()).toContain('關注 南跑道 · 05R/23L');
  tap('[data-runway-lock="RWY-05L"]');
  expect(detail()).toContain('關注 北跑道 · 05L/23R');
  expect(currentRuntime()!.captureRunway!()).toEqual({ airport: 'RCTP', selected: 'RWY-05L' });
});

test('ignores invalid texts of an aircraft and its flight', async () => {
  const flight = { kind: 'arrival', code: 'CI101', other_name: 5, other: 'NRT' };
  const broken = { callsign: 7, operator_icao: {}, schedule_candidates: [flight] };
  await open((icao) => positions(icao, { aircraft: [landing(broken)] }));
  await passTime(15);
  expect(document.querySelector('[data-runway-select="RWY-05L"]')!.textContent).toContain('CI 101');
});

test('passes the runway to the airport page if it is ready and still selected', async () => {
  const { opened } = await open();
  let allow: (ready: boolean) => void = () => undefined;
  currentRuntime()!.prepareAirport = () =>
    new Promise((resolve) => {
      allow = resolve;
    });
  const lock = async (meanwhile: () => void, ready: boolean) => {
    tap('#app-runway-map-action');
    meanwhile();
    allow(ready);
    await passTime(0);
  };
  await lock(() => choose('app-runway-airport', 'RCSS'), true);
  await lock(() => undefined, false);
  expect([handoff(), opened]).toEqual([null, []]);
  await lock(() => undefined, true);
  expect(handoff()).toEqual({ airport: 'RCSS', id: 'RWY-10', at: Date.now() });
  expect(opened).toEqual(['RCSS']);
});

test('selects the same airport for the board and the runways, and hides the cards for an airport without runways', async () => {
  await open();
  choose('app-runway-airport', 'RCSS');
  expect((byId('board-airport') as HTMLSelectElement).value).toBe('RCSS');
  choose('board-airport', 'RCTP');
  expect((byId('app-runway-airport') as HTMLSelectElement).value).toBe('RCTP');
  byId('board-airport').insertAdjacentHTML('beforeend', '<option value="RCFN">臺東</option>');
  choose('board-airport', 'RCFN');
  expect(summary().hidden).toBe(true);
  expect(currentRuntime()!.captureRunway!().airport).toBe('RCTP');
});

test("does not change the board's airport when a runway is restored", async () => {
  await open();
  const board = byId('board-airport') as HTMLSelectElement;
  const remembered = vi.fn();
  board.addEventListener('change', remembered);
  document.documentElement.dataset['homePage'] = 'more';
  currentRuntime()!.restoreRunway!({ airport: 'RCKH', selected: 'RWY-09-27' });
  expect(detail()).toContain('跑道 · 09/27');
  expect([board.value, remembered.mock.calls.length]).toEqual(['RCTP', 0]);
});

test('requests positions every 15 s while they are visible, and ignores those of another airport', async () => {
  const warn = vi.spyOn(console, 'warn');
  const { asked, navigation, server } = await open((icao) => positions(icao, { aircraft: [landing()] }));
  await passTime(45);
  expect(asked.map(([at]) => at)).toEqual([0, 15, 30, 45]);
  server.answer = () => positions('RCSS');
  await passTime(15);
  expect(document.querySelector('.app-runway-card')!.textContent).toContain('CI 101');
  expect(document.querySelector('.app-runway-card')!.textContent).toContain('更新延遲');
  await passTime(45);
  expect(document.querySelector('.app-runway-card')!.textContent).toContain('位置資料暫不可用');
  expect(warn).toHaveBeenCalled();

  const { length } = asked;
  (byId('national-flight-search') as HTMLInputElement).value = 'CI';
  byId('national-flight-search').dispatchEvent(new Event('input'));
  expect(summary().hidden).toBe(true);
  await passTime(30);
  expect(asked).toHaveLength(length);
  navigation.openMoreChild('runways');
  await passTime(0);
  expect(asked).toHaveLength(length + 1);
});

test('shows for outdated positions whether a request is running', async () => {
  const { navigation, server } = await open();
  const line = () => document.querySelector('.app-runway-card .app-runway-movement')!.lastChild!.textContent;
  await passTime(1);
  navigation.openPage('map');
  await passTime(60);
  server.answer = () => respondAfter(5, () => 'no positions');
  navigation.openPage('flights');
  const lines: (string | null)[] = [];
  for (const seconds of [1, 5, 2]) {
    await passTime(seconds);
    lines.push(line());
  }
  expect(lines).toEqual(['正在更新航機位置', '請稍後重試', '正在更新航機位置']);
});

// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { currentRuntime } from '../../runtime/runtime-object';
import { bindHomeBoard } from '../flights/board';
import { board, byId, choose, flight, leavePage, openFlightsPage, passTime } from '../flights/flights-page.fixture';

const KEY = 'airport-app-scene-return-v1';
const DAY_MS = 86_400_000;
const NOON = Date.parse('2026-03-09T12:00:00+08:00');

/**
 * Stores a record as if it had been saved `age` milliseconds before NOON. The airport beside the
 * state is separate from the board's airport inside it.
 */
const keep = (state: object, { age = 1000, resume = true } = {}) =>
  sessionStorage.setItem(KEY, JSON.stringify({ airport: 'RCTP', state, at: NOON - age, resume }));
const answer = (icao: string) => board(icao, [flight('CI 100', '13:00')]);
const field = () => byId('national-flight-search') as HTMLInputElement;
const flightsPage = () => byId('app-flights-page');

beforeEach(() => sessionStorage.clear());
afterEach(leavePage);

test('restores the state from before an airport page was opened', async () => {
  const before = await openFlightsPage(answer);
  bindHomeBoard();
  choose('board-airport', 'RCKH');
  document.querySelector<HTMLElement>('.flight-board [data-kind="arrival"]')!.click();
  field().value = '大阪';
  // Opened from the flights page, which therefore becomes the entry that the back button returns
  // to at the end.
  before.navigation.openMoreChild('runways');
  flightsPage().scrollTop = 340;
  keep(currentRuntime()!.captureNavigation!());
  leavePage();

  // The empty fragment names no page, so the runways view can only come from the stored record.
  const { navigation } = await openFlightsPage(answer, { hash: '' });
  bindHomeBoard();
  navigation.restoreSceneState();
  await passTime(1);
  expect(navigation.context()).toEqual({ page: 'more', child: 'runways' });
  expect(field().value).toBe('大阪');
  expect((byId('board-airport') as HTMLSelectElement).value).toBe('RCKH');
  expect(document.querySelector('.flight-board [aria-pressed="true"]')!.getAttribute('data-kind')).toBe('arrival');
  expect(flightsPage().scrollTop).toBe(340);
  byId('app-header-back').click();
  expect(navigation.context()).toEqual({ page: 'flights', child: 'main' });
});

test('restores the last eight entries of the back stack without invalid ones, and shortens a long search text', async () => {
  // The entries have offsets 0 to 11, and the last names an unknown tab. Cutting to eight leaves 4
  // to 11, and dropping the invalid one leaves 4 to 10. If the filter ran before the cut, 3 would
  // be there too.
  const parents = Array.from({ length: 12 }, (_, scroll) => ({ page: scroll === 11 ? 'gone' : 'flights', scroll }));
  // The text is longer than the limit of 100, and the airport is not one of the app's, so the
  // board stays at RCTP.
  keep({ page: 'more', child: 'scene', parents, query: 'x'.repeat(150), airport: 'KLAX', kind: 'sideways' });
  const { navigation } = await openFlightsPage(answer, { hash: '' });
  navigation.restoreSceneState();
  expect(
    (currentRuntime()!.captureNavigation!()['parents'] as { scroll: number }[]).map(({ scroll }) => scroll),
  ).toEqual([4, 5, 6, 7, 8, 9, 10]);
  expect(field().value).toHaveLength(100);
  expect((byId('board-airport') as HTMLSelectElement).value).toBe('RCTP');
});

test.each([
  ['of an unknown tab', { page: 'nowhere' }, {}],
  ['of a map that does not exist', { page: 'more', child: 'airport-maps/RCKU' }, {}],
  ['that is a day old', { page: 'trips' }, { age: DAY_MS }],
  ['that no airport page has returned', { page: 'trips' }, { resume: false }],
])('ignores a state %s', async (_, state, record) => {
  // The search text shows that a rejected record is ignored as a whole: not even its valid parts
  // are restored.
  keep({ query: '大阪', ...state }, record);
  const { navigation } = await openFlightsPage(answer, { hash: '' });
  navigation.restoreSceneState();
  expect(navigation.context().page).toBe('home');
  expect(field().value).toBe('');
});

// Each row gives what happens between the two attempts, and the offset expected afterwards.
test.each([
  ['until its rows are loaded', () => undefined, 900],
  ['until the user touches it', () => document.dispatchEvent(new Event('pointerdown')), 200],
  ['for 20 seconds', () => vi.advanceTimersByTime(20_000), 200],
])('tries to restore the scroll offset of a short page %s', async (_, meanwhile, end) => {
  keep({ page: 'flights', scrolls: { flights: 900 } });
  const { navigation } = await openFlightsPage(answer);
  // The largest offset that the page allows at the moment. The setter limits values to it as a
  // browser does, so the saved 900 first ends at 200.
  let room = 200;
  let top = 0;
  Object.defineProperty(flightsPage(), 'scrollTop', {
    get: () => top,
    set: (wanted: number) => {
      top = Math.min(wanted, room);
    },
  });
  navigation.restoreSceneState();
  await passTime(1);
  expect(top).toBe(200);
  meanwhile();
  room = 1500;
  // Stands for rows that have arrived. There is now room for 1500, so a further attempt would
  // reach 900, and an offset still at 200 shows that the attempts have ended.
  byId('home-flights').append(document.createElement('p'));
  await passTime(1);
  expect(top).toBe(end);
});

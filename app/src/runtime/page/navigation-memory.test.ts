// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import {
  createNavigationMemory,
  homeUrlFor,
  normalizeNavigationState,
  reloadWhenRestored,
  rememberAirportReturn,
  rememberHomeDeparture,
  takeHomeReturn,
} from './navigation-memory';

/**
 * Checks the round trip between the home page and an airport page: what is stored on leaving, what
 * is handed back on return, and when it has expired. The tests share the real `sessionStorage`,
 * which is emptied before each one, and pass in the time and the location, so that no page is
 * loaded and ages are exact.
 */
const DAY_MS = 86_400_000;
beforeEach(() => sessionStorage.clear());

// Each row gives the entry, its normalized form and its URL. A negative or NaN scroll becomes 0
// and an empty child becomes "main", but an unknown page or child rejects the whole entry, and its
// URL falls back to the map. `constructor` is rejected because only own properties of the page
// table count.
test.each([
  [undefined, null, '/#map'],
  [{ page: 'home' }, { page: 'home', child: 'main', scroll: 0 }, '/'],
  [{ page: 'flights', child: 'all', scroll: 12 }, { page: 'flights', child: 'all', scroll: 12 }, '/#flights/all'],
  [{ page: 'flights', child: '', scroll: -3 }, { page: 'flights', child: 'main', scroll: 0 }, '/#flights'],
  [
    { page: 'more', child: 'airport-maps/RCKH', scroll: Number.NaN },
    { page: 'more', child: 'airport-maps/RCKH', scroll: 0 },
    '/#more/airport-maps/RCKH',
  ],
  [{ page: 'more', child: 'airport-maps/KLAX' }, null, '/#map'],
  [{ page: 'trips', child: 'all' }, null, '/#map'],
  [{ page: 'constructor' }, null, '/#map'],
])('normalizes %o to %o', (entry, normalized, url) => {
  expect(normalizeNavigationState(entry)).toEqual(normalized);
  expect(homeUrlFor(entry)).toBe(url);
});

/**
 * The clock is an object that `now` reads on each call, so a test can move the time after the
 * memory was created. It starts at three days, which leaves room to move it back.
 */
function pages({ pageAirport = 'RCSS', state = { page: 'flights', child: 'all', query: 'CI' } as object } = {}) {
  const clock = { now: DAY_MS * 3 };
  const location = { assign: vi.fn(), replace: vi.fn() };
  const memory = createNavigationMemory({
    location,
    now: () => clock.now,
    captureNavigation: () => state as never,
    pageAirport: () => pageAirport,
  });
  return { clock, location, memory };
}

test('returns from an airport once, to the tab that the user came from', () => {
  const { location, memory } = pages();
  memory.openAirportScene('RCSS');
  expect(location.assign).toHaveBeenCalledWith('/airports/RCSS.html');
  expect(memory.takeSceneReturnState()).toBeNull(); // The user left by other means than the button.
  memory.returnToHome();
  expect(location.replace).toHaveBeenCalledWith('/#flights/all');
  // The map zooms out.
  expect(takeHomeReturn(sessionStorage, 'navigate', DAY_MS * 3)).toMatchObject({ airport: 'RCSS' });
  // Taking the state also removes the record, so the second call finds nothing.
  expect(memory.takeSceneReturnState()).toEqual({ page: 'flights', child: 'all', query: 'CI' });
  expect(memory.takeSceneReturnState()).toBeNull();
});

// The last column is the number of milliseconds added to the clock between leaving and returning.
test.each([
  ['another airport is open', { pageAirport: 'RCTP' }, 0],
  ['a day has passed', {}, DAY_MS],
  ['the clock went back', {}, -1],
  ['the place is unknown', { state: { page: 'nowhere' } }, 0],
])('returns to the map when %s', (_case, options, later) => {
  const { clock, location, memory } = pages(options);
  memory.openAirportScene('RCSS');
  // An age must be at least 0 and below one day, so exactly `DAY_MS` is already too old and -1 is
  // rejected as well.
  clock.now += later;
  memory.returnToHome();
  expect(location.replace).toHaveBeenCalledWith('/#map');
  // With the clock back at the departure, an expired record becomes readable again. Its `resume`
  // must still be false, which shows that `returnToHome` did not mark it.
  clock.now -= later;
  expect(memory.readSceneReturnRecord()?.resume ?? false).toBe(false);
});

test('ignores unknown airports, and opens known ones even if the storage fails', () => {
  const { location, memory } = pages();
  memory.openAirportScene('KLAX');
  expect(location.assign).not.toHaveBeenCalled();
  const closed = createNavigationMemory({
    location,
    captureNavigation: () => ({ page: 'map' }),
    // The error arises when the storage is first used, not when the memory is created.
    // `openAirportScene` does not catch it around the write, so the storage helpers have to absorb
    // it for the airport to open.
    storage: () => {
      throw new Error('no storage');
    },
  });
  closed.openAirportScene('RCTP');
  expect(location.assign).toHaveBeenCalledWith('/airports/RCTP.html');
});

const BOX = { x: 1, y: 2, width: 30, height: 40 };
const DEPARTURE = { airport: 'RCTP', box: BOX, width: 400, height: 600 };
/**
 * The result when the airport is known but the stored map view belongs to another one.
 */
const NO_BOX = { airport: 'RCSS', box: null, width: 0, height: 0 };
test.each([
  ['link, just in time', { airport: 'RCTP', age: 119_999 }, 'navigate', DEPARTURE],
  ['link, too late', { airport: 'RCTP', age: 120_000 }, 'navigate', null],
  ['another airport than the departure', { airport: 'RCSS' }, 'navigate', NO_BOX],
  ['an airport that the map does not show', { airport: 'RCKH' }, 'navigate', null],
  ['a reload', { airport: 'RCTP' }, 'reload', null],
  ['a page that the browser had kept', { airport: 'RCTP', reason: 'history' as const }, 'reload', DEPARTURE],
  ['history without an intent', null, 'back_forward', DEPARTURE],
])('chooses where the map starts after %s', (_case, intent, navigation, expected) => {
  const now = 10_000_000;
  // The departure is 500 seconds old: beyond the 120 seconds allowed for a return request, but
  // well within the day allowed for a map view.
  rememberHomeDeparture(sessionStorage, DEPARTURE, now - 500_000);
  if (intent) {
    // Without a `reason`, the default "link" applies. A reload then cancels the return, while
    // "history" lets it through.
    const { airport, age = 0, reason } = intent as { airport: string; age?: number; reason?: 'history' };
    rememberAirportReturn(sessionStorage, airport, reason, now - age);
  }
  const found = takeHomeReturn(sessionStorage, navigation, now);
  // A returned map view also carries its stored `version` and `at`, so only the expected fields
  // are compared.
  if (expected) expect(found).toMatchObject(expected);
  else expect(found).toBeNull();
  expect(takeHomeReturn(sessionStorage, 'navigate', now)).toBeNull(); // The record is valid only once.
});

test('ignores a stored map view without a size', () => {
  // No return request is stored, and `back_forward` would return a valid view, so the null comes
  // from the zero width.
  rememberHomeDeparture(sessionStorage, { ...DEPARTURE, box: { ...BOX, width: 0 } });
  expect(takeHomeReturn(sessionStorage, 'back_forward')).toBeNull();
});

test('reloads the page only if the browser restored it from its cache', () => {
  const events = new EventTarget();
  const reload = vi.fn();
  reloadWhenRestored({ events, reload });
  // A plain `Event` has no `persisted`, so it is added by hand.
  const show = (persisted: boolean) => events.dispatchEvent(Object.assign(new Event('pageshow'), { persisted }));
  show(false);
  expect(reload).not.toHaveBeenCalled();
  show(true);
  expect(reload).toHaveBeenCalledTimes(1);
});

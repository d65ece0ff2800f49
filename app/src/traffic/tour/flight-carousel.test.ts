// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AIRPORT_OVERVIEW_CANDIDATES, type FollowCandidate } from '../../scene/contracts/follow-candidate';
import { carouselCategoryOf } from './carousel-categories';
import { normaliseCarouselSettings } from './carousel-settings';
import { createFlightCarousel } from './flight-carousel';

/**
 * Must equal the storage key in the settings module, which is not exported.
 */
const KEY = 'airport-flight-carousel-v1';
/**
 * Written out rather than imported, so that a change to the default order makes these tests fail.
 */
const ORDER = ['critical', 'runway', 'taxi', 'pushback', 'parked', 'airborne', 'overview', 'overview-top'];
const aircraft = (id: string, more: Partial<FollowCandidate> = {}): FollowCandidate => ({
  kind: 'flight',
  id,
  label: id,
  available: true,
  state: 'taxi',
  ...more,
});

const control = <Found extends HTMLElement>(name: string) =>
  document.querySelector<Found>(`[data-carousel="${name}"]`)!;
const row = (category: string) => document.querySelector<HTMLElement>(`[data-carousel-category="${category}"]`)!;
const text = (selector: string) => document.querySelector(selector)?.textContent;
const order = () => [...document.querySelectorAll<HTMLElement>('li')].map((item) => item.dataset['carouselCategory']);

let carousel: ReturnType<typeof createFlightCarousel> | undefined;

/**
 * The candidates are read from the rows array at each call, so a test can push aircraft later and
 * the running tour will see them. The two airport views are always added at the end.
 */
function setUp(rows: FollowCandidate[] = []) {
  const shown: string[] = [];
  // Ids in this set make select return false, which stands for a target that the camera cannot
  // show.
  const refused = new Set<string>();
  const candidates = vi.fn(() => [...rows, ...AIRPORT_OVERVIEW_CANDIDATES]);
  const release = vi.fn();
  carousel = createFlightCarousel({
    candidates,
    select({ id }) {
      if (refused.has(id)) return false;
      shown.push(id);
      return true;
    },
    release,
    onChange() {},
  });
  // Simulates ten frames per second: each step moves the fake clock by 100 ms and then updates the
  // tour.
  const run = (seconds: number) => {
    for (let frame = 0; frame < seconds * 10; frame++) {
      vi.advanceTimersByTime(100);
      carousel!.update();
    }
  };
  // This is a click on a checkbox, so a second call switches the tour off again.
  const enable = () => control('enabled').click();
  return { rows, shown, refused, candidates, release, run, enable, carousel: carousel! };
}

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  // The panel asks to be placed after flights-button, so the page needs that element.
  document.body.innerHTML =
    '<nav><button id="flights-button"></button></nav><section id="flight-list" hidden></section>';
});
afterEach(() => {
  carousel?.dispose();
  // Has to happen before the next test begins, because beforeEach calls localStorage.clear, which
  // would throw if the stub of undefined were still there.
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

// The climb case with ground set shows that the rules are tried before ground contact is looked
// at.
test.each<[string, Partial<FollowCandidate>]>([
  ['critical', { runwayPhase: 'touchdown', state: 'arrival' }],
  ['critical', { phase: '機頭抬輪' }],
  ['airborne', { runwayPhase: 'climb', ground: true }],
  ['airborne', { state: 'goaround', phase: '進場' }],
  ['runway', { runwayPhase: 'rollout' }],
  ['taxi', { phase: '脫離跑道', state: 'arrival' }],
  ['pushback', { state: 'pushback' }],
  ['parked', { ground: true, speed: 3 }],
  ['taxi', { ground: true, speed: 10 }],
  ['runway', { state: 'arrival' }],
  ['airborne', { state: 'departure' }],
  ['runway', { state: 'departure', ground: true, speed: 200 }],
  ['overview-top', { kind: 'airport-overview', view: 'top' }],
])('category "%s": %j', (category, candidate) => {
  expect(carouselCategoryOf(candidate)).toBe(category);
});

// Order and duration are checked separately: in the second case the unusable order is replaced,
// but the valid 45 is kept.
test.each([
  [{ order: ['parked', 'hangar', 'parked'], seconds: 20 }, ['parked', ...ORDER.filter((id) => id !== 'parked')], 30],
  [{ order: 'parked', seconds: 45 }, ORDER, 45],
  ['nothing', ORDER, 30],
  [null, ORDER, 30],
])('stored settings %j are completed with every category and a valid duration', (stored, expected, seconds) => {
  expect(normaliseCarouselSettings(stored)).toEqual({ order: expected, seconds });
});

test('the tour shows one category after the other, and new candidates wait for the next round', () => {
  const { rows, shown, run, enable } = setUp([aircraft('T2', { order: 2 }), aircraft('T1', { order: 1 })]);
  // C comes first although it was added last, because its category ranks above taxi.
  rows.push(aircraft('C', { runwayPhase: 'flare' }), aircraft('gone', { available: false }));
  run(60);
  expect(shown).toEqual([]);
  enable();
  expect(shown).toEqual(['C']);
  expect(text('.carousel-status')).toBe('輪播中 · 接地／抬輪 · C');
  run(29);
  expect(shown).toEqual(['C']);
  run(2);
  rows.push(aircraft('new', { order: 0 }));
  // The clock reaches 121 seconds here. With 30 seconds per view, T1, T2 and the two airport views
  // follow C at about 30, 60, 90 and 120. The aircraft called new is missing because the queue of
  // this round was already fixed.
  run(90);
  expect(shown).toEqual(['C', 'T1', 'T2', 'airport', 'airport-top']);
  expect(text('.carousel-status')).toBe('輪播中 · 機場俯視');
  // In the second round, new comes before T1 and T2 because it was never shown, and that counts
  // before distance.
  run(121);
  expect(shown.slice(5)).toEqual(['C', 'new', 'T1', 'T2']);
});

test('the tour skips unavailable aircraft, "next" does not wait, and a selection by the user pauses it', () => {
  const { shown, refused, release, run, enable, carousel } = setUp([aircraft('A'), aircraft('B'), aircraft('C')]);
  // A would be first by its key, so the tour has to pass over it and show B at once.
  refused.add('A');
  enable();
  control('next').click();
  expect(shown).toEqual(['B', 'C']);
  expect([carousel.owns({ kind: 'flight', id: 'C' }), carousel.owns(null)]).toEqual([true, false]);
  carousel.pause();
  run(100);
  // the aircraft that the user follows is not released
  expect([shown.length, release.mock.calls.length]).toEqual([2, 0]);
  expect(text('.carousel-status')).toBe('輪播已暫停，可按「繼續輪播」恢復');
  // The button resumes here, and the tour shows a view immediately instead of waiting for the
  // dwell time to pass.
  control('pause').click();
  expect([shown.length, control('pause').textContent]).toEqual([3, '暫停輪播']);
  // Switching the tour off, unlike pausing it, releases the view that the tour had chosen.
  control('enabled').click();
  expect(release).toHaveBeenCalledOnce();
});

test('the tour checks candidates at most twice a second, and not while it is off and its panel closed', () => {
  const { candidates, run, enable } = setUp([aircraft('A')]);
  run(10);
  expect(candidates).not.toHaveBeenCalled();
  enable();
  // Drops the calls made by switching on, so that only the 100 frames below are counted.
  candidates.mockClear();
  run(10);
  expect(candidates.mock.calls.length).toBeLessThanOrEqual(20);
  // Switches the tour off, so the counts below can only come from opening the panel.
  enable();
  document.getElementById('flight-carousel-button')!.click();
  expect(row('taxi').querySelector('.carousel-count')?.textContent).toBe('1 架');
  expect(row('overview').querySelector('.carousel-count')?.textContent).toBe('1 景');
});

test('categories are moved by button, key and pointer; each move is announced and stored', () => {
  setUp();
  row('taxi').querySelector<HTMLElement>('[data-move="-1"]')!.click();
  expect(text('.carousel-news')).toBe('滑行／跑道對齊已移至第 2 順位');
  const handle = row('taxi').querySelector<HTMLElement>('.carousel-handle')!;
  // The focus must follow the row, or the arrow key below would have no handle to act on for a
  // keyboard user.
  expect(document.activeElement).toBe(handle);
  handle.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowUp', bubbles: true }));
  expect(order().slice(0, 3)).toEqual(['taxi', 'critical', 'runway']);

  document.getElementById('flight-carousel-button')!.click();
  // The test DOM does no layout, so each row gets a fixed rectangle 40 pixels high, stacked in the
  // present order.
  for (const [index, item] of [...document.querySelectorAll('li')].entries())
    item.getBoundingClientRect = () => new DOMRect(0, index * 40, 200, 40);
  // The events are made by the test and have no real pointer to capture, so the call is replaced
  // by one that does nothing.
  handle.setPointerCapture = () => {};
  const point = (type: string, clientY: number) =>
    handle.dispatchEvent(new PointerEvent(type, { clientY, button: 0, isPrimary: true, bubbles: true }));
  point('pointerdown', 20);
  point('pointermove', 110);
  // Escape cancels the drag, so the pointerup that follows must not move the row.
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  point('pointerup', 110);
  expect(order()[0]).toBe('taxi');
  point('pointerdown', 20);
  // The third row spans 80 to 120 with its middle at 100, so 110 means a drop before the fourth
  // row, which is pushback.
  point('pointermove', 110); // past the middle of the third row
  expect(row('pushback').className).toBe('drop-before');
  point('pointerup', 110);
  expect(order().slice(0, 4)).toEqual(['critical', 'runway', 'taxi', 'pushback']);

  row('overview').querySelector<HTMLElement>('[data-move="-1"]')!.click();
  const seconds = control<HTMLSelectElement>('seconds');
  seconds.value = '60';
  seconds.dispatchEvent(new Event('change'));
  const kept = order();
  // The first panel has to go before the second is built, because the helpers take the first match
  // in the document. The stored settings remain, as storage is cleared only before each test.
  carousel?.dispose();
  setUp();
  expect([order(), control<HTMLSelectElement>('seconds').value]).toEqual([kept, '60']);
  // Only order and seconds are stored, so a new session starts with the tour switched off.
  expect(control<HTMLInputElement>('enabled').checked).toBe(false);
  control('reset').click();
  expect([order(), JSON.parse(localStorage.getItem(KEY)!).order]).toEqual([ORDER, ORDER]);
});

test('the panel says when the device cannot store the settings', () => {
  // Replaced after beforeEach has used the real storage and before the carousel is created, which
  // then has to fall back on the default order.
  vi.stubGlobal('localStorage', undefined);
  setUp();
  expect([text('.carousel-storage'), order()]).toEqual(['目前無法儲存，設定僅保留於本次使用', ORDER]);
});

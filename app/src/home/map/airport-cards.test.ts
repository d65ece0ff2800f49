// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AirportAppRuntime } from '../../runtime/runtime-object';
import { renderHomePage } from '../page/home-page';
import { replaceMissingPictures } from '../shell/missing-pictures';
import { bindAirportCards, bindAirportPhotos, bindCardHaptics } from './airport-cards';
import { placeTag } from './card-marker';
import { createCardTickSound } from './card-tick-sound';

/**
 * The cards start 238 px apart, so scrolling by n × 238 puts card n, counted from 0, at the start
 * of the strip.
 */
const CARD_PX = 238;
const byId = (id: string) => document.getElementById(id)!;
const strip = () => byId('airport-card-track');
const currentCode = () => document.querySelector('.airport-card[aria-current]')!.getAttribute('data-card-airport');
/**
 * Events dispatched by a script have `isTrusted` false. This overrides it, for code that reacts to
 * real gestures only.
 */
const byUser = <Kind extends Event>(event: Kind): Kind =>
  Object.defineProperty(event, 'isTrusted', { value: true }) as Kind;
/**
 * Slightly longer than one frame at 60 Hz, so an update that waits for the next animation frame
 * has run afterwards.
 */
const frame = () => vi.advanceTimersByTimeAsync(20);

/** Matches every media query: the screen is narrow, and motion is reduced. */
const matchMedia = () => ({ matches: true, addEventListener() {}, removeEventListener() {} }) as never;
/**
 * Set by the tests that bind something. It is not reset, so a test that leaves it alone calls the
 * previous function again, which must tolerate that.
 */
let leave: (() => void) | undefined;

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  document.documentElement.className = '';
  document.documentElement.dataset['homePage'] = 'map';
  // Uses the markup of the real page, up to its module script, so ids and the order of the cards
  // are those of the page.
  document.body.innerHTML = /<body[^>]*>([\s\S]*)<script type="module"/.exec(renderHomePage())![1]!;
  globalThis.airportAppRuntime = { mediaEnabled: true } as AirportAppRuntime;
  // The test DOM has no layout, so each card gets its position here: 16, 254, 492 and so on. The
  // 16 checks that offsets are taken from the first card, not from zero.
  for (const [index, card] of [...document.querySelectorAll('.airport-card')].entries())
    Object.defineProperty(card, 'offsetLeft', { value: 16 + index * CARD_PX });
  // Jumps at once and fires `scroll`, so the code under test sees its own scrolling as it would in
  // a browser.
  strip().scrollTo = (({ left }: ScrollToOptions) => scroll(left!)) as never;
});
afterEach(() => {
  leave?.();
  window.dispatchEvent(new Event('pagehide'));
  // Comes last, because disposing still has to clear timers and frames that belong to the fake
  // clock.
  vi.useRealTimers();
});

function scroll(left: number): void {
  strip().scrollLeft = left;
  strip().dispatchEvent(new Event('scroll'));
}

test('marks the airport whose card is nearest to the start of the strip', async () => {
  leave = bindAirportCards({ matchMedia })!.dispose;
  await frame();
  expect(currentCode()).toBe('RCTP');
  // This is 380.8 px. The second card is 142.8 px away from it and the third, RCKH, only 95.2 px.
  scroll(CARD_PX * 1.6);
  await frame();
  expect(currentCode()).toBe('RCKH');
  expect([...document.querySelectorAll('.is-card-current')].map((one) => one.getAttribute('data-map-airport'))).toEqual(
    ['RCKH'],
  );
  expect(byId('airport-map-tag').textContent).toContain('KHH');
  document
    .querySelector('[data-card-airport="RCKH"]')!
    .dispatchEvent(new KeyboardEvent('keydown', { key: 'End', bubbles: true }));
  await frame();
  expect(currentCode()).toBe('RCWA');
  expect(byId('airport-map-marker').classList.contains('is-upcoming')).toBe(true);
});

// The cases lie on both sides of the 6 px limit. After 200 px the second card is 38 px away and
// the first 200 px, so the strip settles on RCSS.
test.each([
  [5, true, 'RCTP'],
  [6, false, 'RCTP'],
  [200, false, 'RCSS'],
])('treats a mouse press that moves by %i px as a click: %s', async (travel, isClick, card) => {
  leave = bindAirportCards({ matchMedia })!.dispose;
  await frame();
  const link = document.querySelector('[data-card-airport="RCTP"]')!;
  const mouse = (type: string, clientX: number) =>
    link.dispatchEvent(
      new PointerEvent(type, {
        pointerId: 1,
        pointerType: 'mouse',
        button: 0,
        clientX,
        bubbles: true,
        cancelable: true,
      }),
    );
  // Listens on the document, so it counts just those clicks that the strip has let through.
  const opened = vi.fn((event: Event) => event.preventDefault());
  document.addEventListener('click', opened);
  mouse('pointerdown', 300);
  mouse('pointermove', 300 - travel);
  mouse('pointerup', 300 - travel);
  // A `detail` of 1 marks a click by pointer. With 0 it would count as a key press and would never
  // be suppressed.
  link.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true, cancelable: true }));
  document.removeEventListener('click', opened);
  await frame();
  expect(opened).toHaveBeenCalledTimes(isClick ? 1 : 0);
  expect(currentCode()).toBe(card);
  // Wherever the mouse lets go, the strip must come to rest exactly at the start of a card.
  expect(strip().scrollLeft % CARD_PX).toBe(0);
});

test('scrolls the strip sideways with the mouse wheel, then snaps to a card', async () => {
  leave = bindAirportCards({ matchMedia })!.dispose;
  // Without a layout there would be no room to scroll, and the wheel event would be left to the
  // page.
  Object.defineProperty(strip(), 'scrollWidth', { value: 5000 });
  strip().dispatchEvent(new WheelEvent('wheel', { deltaY: 150, cancelable: true }));
  expect(strip().scrollLeft).toBe(150);
  expect(strip().classList.contains('is-wheeling')).toBe(true);
  // The pause after the last wheel event is over. From 150 px the second card is 88 px away and
  // the first 150 px, so the strip moves on to 238.
  await vi.advanceTimersByTimeAsync(200);
  expect(strip().classList.contains('is-wheeling')).toBe(false);
  expect(strip().scrollLeft).toBe(CARD_PX);
});

test.each([
  ['above the dot', { x: 200, y: 300 }, { left: 150, top: 238 }],
  ['below a dot near the top', { x: 200, y: 60 }, { left: 150, top: 82 }],
  ['within the map', { x: 20, y: 300 }, { left: 12, top: 238 }],
  ['below the strip that it would cover', { x: 100, y: 120 }, { left: 50, top: 142 }],
  ['clear of a high strip', { x: 100, y: 80 }, { left: 50, top: 118 }],
])('places the tag %s', (_, dot, place) => {
  // It ends at x 140 and y 110. For the dot at (100, 120), a tag above would cover x 50 to 150 and
  // y 58 to 98, and so overlap it.
  const strip = { left: 0, top: 10, width: 140, height: 100 };
  // The tag is 100 × 40 and the map 400 wide. A dot at (200, 300) gives left 200 − 50 and top 300
  // − 40 − 22. Only the last two cases, with x 100, have a strip.
  const found = placeTag(dot, { width: 100, height: 40 }, 400, dot.x === 100 ? strip : undefined);
  expect(found).toMatchObject(place);
});

test('plays one tick for each card that is passed, but only soon after a gesture', () => {
  const starts: number[] = [];
  const param = { setValueAtTime() {}, exponentialRampToValueAtTime() {} };
  const node = () => ({
    frequency: param,
    gain: param,
    connect: (next: object) => next,
    disconnect() {},
    start: (at: number) => starts.push(at),
    stop() {},
  });
  // The audio clock stands still at 5 s, so the start times below show the spacing of the ticks
  // alone.
  const context = { state: 'running', currentTime: 5, createOscillator: node, createGain: node, close: async () => {} };
  let now = 0;
  const sound = createCardTickSound({ makeContext: () => context as never, now: () => now });
  leave = sound.dispose;
  const gesture = () => sound.arm(byUser(new Event('pointerdown')));

  sound.move(0);
  sound.arm(new Event('pointerdown')); // not trusted, because a script has dispatched it
  sound.move(1);
  expect(starts).toEqual([]);
  gesture();
  // Going from card 1 to card 4 passes three cards. Their ticks are spread 65 ms apart instead of
  // sounding together.
  sound.move(4);
  expect(starts.map((at) => at.toFixed(3))).toEqual(['5.000', '5.065', '5.130']);
  // The last gesture was at 0 ms. By now it is too old to allow a sound.
  now = 4001;
  sound.move(5);
  expect(starts).toHaveLength(3);
  gesture();
  // The gesture just before is fresh, so the silence that follows comes from the switch alone.
  byId('home-card-sound').click();
  sound.move(6);
  expect(starts).toHaveLength(3);
  expect([byId('home-card-sound').textContent, localStorage.getItem('airport-home-card-sound-v1')]).toEqual([
    '關閉',
    'false',
  ]);
});

test('vibrates for a new card only if the user has moved the strip on an open map', async () => {
  const selectionChanged = vi.fn(async () => undefined);
  bindCardHaptics({ platform: 'android', haptics: { selectionChanged } });
  // Moves `aria-current` by hand, without the strip's own code, then gives observers and timers
  // 100 ms to react.
  const bring = async (icao: string) => {
    for (const card of document.querySelectorAll('.airport-card')) {
      if (card.getAttribute('data-card-airport') === icao) card.setAttribute('aria-current', 'true');
      else card.removeAttribute('aria-current');
    }
    await vi.advanceTimersByTimeAsync(100);
  };
  const press = () => strip().dispatchEvent(byUser(new PointerEvent('pointerdown', { button: 0, bubbles: true })));

  await bring('RCSS'); // changed by the page, not by the user
  expect(selectionChanged).toHaveBeenCalledTimes(0);
  press();
  await bring('RCKH');
  expect(selectionChanged).toHaveBeenCalledTimes(1);
  // Lets the effect of the press run out, so the next change counts as one by the page.
  await vi.advanceTimersByTimeAsync(2000);
  await bring('RCMQ');
  expect(selectionChanged).toHaveBeenCalledTimes(1);
  // Now the press is fresh but the map is not the open page, which must be enough to prevent a
  // vibration.
  document.documentElement.dataset['homePage'] = 'flights';
  press();
  await bring('RCTP');
  expect(selectionChanged).toHaveBeenCalledTimes(1);
});

test('shows the photo for day or night on a narrow map, ignores late ones, and loads failed ones again', async () => {
  replaceMissingPictures();
  const photos = bindAirportPhotos({ matchMedia });
  leave = photos.dispose;
  const backdrop = byId('airport-photo-backdrop');
  const images = [...backdrop.querySelectorAll('img')];
  // Otherwise an image could count as loaded at once. Here the tests decide when each one loads or
  // fails.
  for (const image of images) Object.defineProperty(image, 'complete', { value: false });
  const card = (icao: string) => document.querySelector<HTMLElement>(`[data-card-airport="${icao}"]`)!;
  const loading = (icao: string) => images.find(({ src }) => src.includes(`${icao}-`))!;
  const shown = () => images.filter(({ hidden }) => !hidden).map((image) => image.getAttribute('src'));

  photos.select(card('RCTP'));
  // No image is visible yet, so both choices load into the same element. Keeping the first handler
  // allows calling it after the second choice.
  const late = loading('RCTP').onload!;
  photos.select(card('RCSS'));
  late.call(loading('RCSS'), new Event('load'));
  expect(shown()).toEqual([]);
  loading('RCSS').dispatchEvent(new Event('load'));
  expect([shown(), backdrop.dataset['airport']]).toEqual([['/static/home-airports/RCSS-day.png'], 'RCSS']);
  // `select` reads this class directly, so the next photo is the one for night even before any
  // observer has been told.
  document.documentElement.className = 'night';
  photos.select(card('RCKH'));
  loading('RCKH').dispatchEvent(new Event('error'));
  expect([shown(), backdrop.dataset['airport']]).toEqual([[], undefined]);
  // Back online, the failed photo must load and appear without another call of `select`.
  window.dispatchEvent(new Event('online'));
  await frame();
  loading('RCKH').dispatchEvent(new Event('load'));
  expect(shown()).toEqual(['/static/home-airports/RCKH-night.png']);
});

// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test } from 'vitest';
import { bindPageZoom } from './page-zoom';

/**
 * Replaces the real clock for the double tap limit, so waiting times are exact.
 */
let now = 0;
let zoom: { dispose(): void };
beforeEach(() => {
  document.body.innerHTML = '<main></main><button><span></span></button>';
  zoom = bindPageZoom({ now: () => now });
});
afterEach(() => zoom.dispose());

type Point = [x: number, y: number];

/** Sends a touch event with fingers at these positions. Returns whether its default was prevented. */
function touch(type: string, target: Element, down: Point[], changed: Point[] = down): boolean {
  // The index serves as the identifier, so a lone finger is number 0 in each event and its
  // touchend matches its touchstart.
  const fingers = (points: Point[]) =>
    points.map(([clientX, clientY], identifier) => ({ identifier, target, clientX, clientY }));
  const event = new Event(type, { bubbles: true, cancelable: true });
  Object.assign(event, { touches: fingers(down), changedTouches: fingers(changed) });
  target.dispatchEvent(event);
  return event.defaultPrevented;
}
function tap(selector: string, at: Point): boolean {
  const target = document.querySelector(selector)!;
  touch('touchstart', target, [at]);
  // A lifted finger is missing from touches and appears only in changedTouches. The result tells
  // whether this tap completed a double tap.
  return touch('touchend', target, [], [at]);
}
function drag(from: Point, to: Point): void {
  const target = document.querySelector('main')!;
  touch('touchstart', target, [from]);
  touch('touchmove', target, [to]);
  touch('touchend', target, [], [to]);
}

test('detects a double tap only at the same position, outside of buttons', () => {
  const second = (selector: string, waitMs: number, at: Point, between = () => {}) => {
    // One second is more than the 320 ms limit, so the first tap cannot pair with one from the
    // case before.
    now += 1000;
    tap(selector, [100, 100]);
    between();
    now += waitMs;
    return tap(selector, at);
  };
  // The taps lie about 14.1 px apart, below 24, and 300 ms is below 320.
  expect(second('main', 300, [110, 110])).toBe(true);
  expect(tap('main', [110, 110])).toBe(false); // The third tap starts a new double tap.
  // Both limits are exclusive: exactly 320 ms fails here, and exactly 24 px in the next case.
  expect(second('main', 320, [100, 100])).toBe(false);
  expect(second('main', 100, [124, 100])).toBe(false);
  expect(second('span', 100, [100, 100])).toBe(false);
  // The 30 px drag forgets the first tap, although the second one comes in time and at the same
  // place.
  expect(second('main', 100, [100, 100], () => drag([100, 100], [100, 130]))).toBe(false);
});

test('prevents pinches, but not panning', () => {
  const main = document.querySelector('main')!;
  touch('touchstart', main, [[0, 0]]);
  expect(touch('touchmove', main, [[0, 50]])).toBe(false);
  // The second finger appears without a touchstart of its own, so the move handler must count the
  // fingers itself.
  expect(
    touch('touchmove', main, [
      [0, 50],
      [90, 50],
    ]),
  ).toBe(true);
  const others = [
    { type: 'wheel', ctrlKey: true, refused: true },
    { type: 'wheel', ctrlKey: false, refused: false },
    { type: 'gesturestart', ctrlKey: false, refused: true },
    { type: 'dblclick', ctrlKey: false, refused: true },
  ];
  for (const { type, ctrlKey, refused } of others) {
    const event = Object.assign(new Event(type, { bubbles: true, cancelable: true }), { ctrlKey });
    main.dispatchEvent(event);
    expect(event.defaultPrevented, type).toBe(refused);
  }
});

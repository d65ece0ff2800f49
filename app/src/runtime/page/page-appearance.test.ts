// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPageAppearance } from './page-appearance';

/**
 * Checks which design createPageAppearance chooses from the stored setting, the hour in Taipei and
 * the system's colour scheme, and how it reports changes. The clock and the colour scheme are
 * passed in and the timers are fake, so a test moves the hour and the timers separately. Reports
 * are collected in one array for all tests, which is therefore emptied in place.
 */
const KEY = 'airport-app-appearance-v1';
const darkScheme = Object.assign(new EventTarget(), { matches: true });
let now = 0;
const create = () => createPageAppearance({ clock: () => now, darkScheme });
/**
 * The fixed offset makes the result independent of the machine's time zone: 16:59 here is 08:59
 * UTC.
 */
const taipei = (time: string) => {
  now = Date.parse(`2026-10-30T${time}:00+08:00`);
};
const changes: unknown[] = [];
document.addEventListener('airport-app-appearance-change', (event) => changes.push((event as CustomEvent).detail));

beforeEach(() => {
  vi.useFakeTimers();
  changes.length = 0;
});
afterEach(() => {
  window.dispatchEvent(new Event('pagehide'));
  localStorage.clear();
  vi.useRealTimers();
});

// The hours lie on both sides of each limit: dark up to 05:59, light from 06:00 to 16:59, dark
// from 17:00. "light" and "dark" ignore the hour, and "system" follows `darkScheme`, which matches
// here.
test.each([
  [null, '05:59', true],
  [null, '06:00', false],
  ['auto', '16:59', false],
  ['time', '17:00', true],
  ['system', '12:00', true],
  ['light', '23:00', false],
  ['dark', '12:00', true],
])('chooses the design for the setting %s at %s in Taipei: dark %s', (stored, time, dark) => {
  if (stored) localStorage.setItem(KEY, stored);
  taipei(time);
  expect(create().resolveNight()).toBe(dark);
  const root = document.documentElement;
  const marks = [root, document.body].map(({ classList }) => classList.contains('night'));
  expect([...marks, root.style.colorScheme]).toEqual([dark, dark, dark ? 'dark' : 'light']);
});

test('follows the hour, the setting, other pages and the system, and reports each change once', () => {
  taipei('16:59');
  const appearance = create();
  vi.advanceTimersByTime(30_000);
  taipei('17:00');
  vi.advanceTimersByTime(30_000);
  expect(changes).toEqual([
    { mode: 'time', dark: false },
    { mode: 'time', dark: true },
  ]);
  appearance.setMode('auto');
  // The two calls add one report, from 2 to 3. The page was already dark at 17:00, so a new mode
  // is reported even if the design stays the same.
  appearance.setMode('dark');
  expect([appearance.mode, localStorage.getItem(KEY), changes.length]).toEqual(['dark', 'dark', 3]);
  appearance.setMode('system');
  expect(changes[3]).toEqual({ mode: 'system', dark: true });
  darkScheme.matches = false;
  darkScheme.dispatchEvent(new Event('change'));
  expect(changes[4]).toEqual({ mode: 'system', dark: false });
  // Browsers send a null key when another page clears the whole storage. The mode then returns to
  // its default.
  window.dispatchEvent(new StorageEvent('storage', { key: null }));
  expect(appearance.mode).toBe('time');
  // The object is shared by all tests, so its initial value is put back.
  darkScheme.matches = true;
});

test("leaves the browser's frame of an airport page in the colour of its sky", () => {
  document.head.innerHTML = '<meta name="theme-color" content="old">';
  const colour = () => document.querySelector('meta')?.content;
  document.body.dataset['airport'] = 'RCTP';
  localStorage.setItem(KEY, 'dark');
  const appearance = create();
  expect(colour()).toBe('old');
  // Without this attribute the page no longer counts as an airport page, so `apply` may set the
  // colour.
  delete document.body.dataset['airport'];
  appearance.apply();
  expect(colour()).toBe('#0c1925');
});

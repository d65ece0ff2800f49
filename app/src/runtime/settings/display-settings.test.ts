// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { createDisplaySettingsStore, type DisplayState } from './display-settings';

/**
 * The store doesn't export its key, so it is repeated here; with a different string the tests
 * would read and write an entry that the store never touches.
 */
const KEY = 'airport-display-settings-v1';
/**
 * Property order matters: the tests compare stored text, and `saveMode` writes `version` before
 * `mode`.
 */
const record = (mode: unknown, version = 2) => JSON.stringify({ version, mode });

beforeEach(() => localStorage.clear());

test.each([
  { stored: null, mode: 'auto', kept: null },
  { stored: record('quality'), mode: 'quality', kept: record('quality') },
  { stored: record('quality', 1), mode: 'auto', kept: record('auto') },
  { stored: record('saver'), mode: 'auto', kept: record('auto') },
  { stored: record('toString'), mode: 'auto', kept: record('auto') },
  { stored: 'null', mode: 'auto', kept: record('auto') },
  { stored: '{', mode: 'auto', kept: record('auto') },
])('reads the stored value $stored as the mode $mode', ({ stored, mode, kept }) => {
  // Must come before the store is created, which reads storage only once, during creation.
  if (stored !== null) localStorage.setItem(KEY, stored);
  const settings = createDisplaySettingsStore();
  expect(settings).toMatchObject({ mode, persistent: true });
  expect(localStorage.getItem(KEY)).toBe(kept);
  settings.dispose();
});

test('stores a valid mode and notifies subscribers, and ignores an unknown one', () => {
  const settings = createDisplaySettingsStore();
  const states: DisplayState[] = [];
  settings.subscribe((state) => states.push(state));
  expect(settings.setMode('quality')).toBe(true);
  expect(settings.setMode('best')).toBe(false);
  expect(localStorage.getItem(KEY)).toBe(record('quality'));
  expect(settings.setMode('saver')).toBe(true);
  // The first `auto` is the immediate call on subscribing, and the last is `saver` mapped to
  // `auto`. The rejected `best` adds no entry.
  expect(states.map(({ mode }) => mode)).toEqual(['auto', 'quality', 'auto']);
  settings.dispose();
});

test('applies the mode even if the storage is full', () => {
  const refuse = () => {
    throw new Error('full');
  };
  // Reading works here, so `persistent` starts as true and turns false only when the first write
  // throws.
  const settings = createDisplaySettingsStore({ storage: { getItem: () => null, setItem: refuse } as never });
  expect(settings.persistent).toBe(true);
  expect(settings.setMode('quality')).toBe(true);
  expect(settings).toMatchObject({ mode: 'quality', persistent: false });
  settings.dispose();
});

test('follows changes made in other pages', () => {
  const settings = createDisplaySettingsStore();
  const listener = vi.fn();
  settings.subscribe(listener);
  // Browsers send storage events only to other pages, so the test dispatches them itself.
  const changeStorage = (key: string | null, newValue: string | null, storageArea = localStorage) =>
    window.dispatchEvent(new StorageEvent('storage', { key, newValue, storageArea }));
  changeStorage('another', record('quality'));
  changeStorage(KEY, record('quality'), sessionStorage);
  expect(settings.mode).toBe('auto');
  changeStorage(KEY, record('quality'));
  expect(listener).toHaveBeenLastCalledWith({ mode: 'quality', persistent: true });
  // A null key is what `localStorage.clear()` in another page reports.
  changeStorage(null, null);
  expect(settings.mode).toBe('auto');
  settings.dispose();
});

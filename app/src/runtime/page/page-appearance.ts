import { readStored, writeStored } from '../settings/storage';
import { isPageVisible, onVisibilityChange } from './page-visibility';

const APPEARANCE_KEY = 'airport-app-appearance-v1';
const DARK_SCHEME = '(prefers-color-scheme: dark)';
const CHECK_MS = 30_000;
const TAIPEI_OFFSET_MS = 28_800_000; // UTC+8 all year.
const DAY_HOURS = { from: 6, to: 17 };
const THEME_COLOURS = { dark: '#0c1925', light: '#f3f7f8' };

const MODES = ['time', 'system', 'light', 'dark'] as const;
export type AppearanceMode = (typeof MODES)[number];
export type AppearanceChange = { mode: AppearanceMode; dark: boolean };

export type PageAppearance = {
  readonly mode: AppearanceMode;
  /** Returns whether the page should be dark now. */
  resolveNight(): boolean;
  apply(): void;
  setMode(mode: string): void;
};

declare global {
  /** Set by a script in the `<head>` of every page. */
  var airportAppAppearance: PageAppearance | undefined;
}

export type PageAppearanceOptions = {
  document?: Document;
  events?: EventTarget;
  storage?: Storage | (() => Storage);
  clock?: () => number;
  darkScheme?: Pick<MediaQueryList, 'matches' | 'addEventListener' | 'removeEventListener'>;
};

const isMode = (value: unknown): value is AppearanceMode => MODES.includes(value as AppearanceMode);

/** Switches the page between light and dark as the user chose, and reports each change. */
export function createPageAppearance({
  document: page = document,
  events = window,
  storage = () => localStorage,
  clock = Date.now,
  darkScheme = matchMedia(DARK_SCHEME),
}: PageAppearanceOptions = {}): PageAppearance {
  const root = page.documentElement;
  const stored = readStored(APPEARANCE_KEY, storage);
  let mode: AppearanceMode = isMode(stored) ? stored : 'time';
  let reportedState = '';
  let isStopped = false;

  function resolveNight(): boolean {
    if (mode === 'system') return darkScheme.matches;
    if (mode !== 'time') return mode === 'dark';
    const hour = new Date(clock() + TAIPEI_OFFSET_MS).getUTCHours();
    return hour < DAY_HOURS.from || hour >= DAY_HOURS.to;
  }

  function apply(): void {
    if (isStopped) return;
    const dark = resolveNight();
    const scheme = dark ? 'dark' : 'light';
    root.classList.toggle('night', dark);
    page.body?.classList.toggle('night', dark); // the first call comes from a script in <head>, before the body exists
    root.dataset['appAppearance'] = mode;
    root.style.colorScheme = scheme;
    // Airport pages set the theme colour themselves, to match their sky.
    if (!page.body?.hasAttribute('data-airport')) {
      page.querySelector('meta[name="theme-color"]')?.setAttribute('content', THEME_COLOURS[scheme]);
    }
    const state = `${mode} ${scheme}`;
    if (state === reportedState) return;
    reportedState = state;
    const detail: AppearanceChange = { mode, dark };
    page.dispatchEvent(new CustomEvent('airport-app-appearance-change', { detail }));
  }

  function setMode(next: string): void {
    if (!isMode(next)) return;
    mode = next;
    writeStored(APPEARANCE_KEY, next, storage); // If it cannot be stored, the choice is valid for this page only.
    apply();
  }

  const applyWhenVisible = () => {
    if (isPageVisible(page)) apply();
  };
  const listeners = new AbortController();
  const { signal } = listeners;
  page.addEventListener('DOMContentLoaded', apply, { signal, once: true });
  onVisibilityChange(applyWhenVisible, signal, page);
  events.addEventListener('pageshow', apply, { signal });
  events.addEventListener(
    'storage',
    (event) => {
      const { key, newValue } = event as StorageEvent;
      if (key !== null && key !== APPEARANCE_KEY) return;
      mode = isMode(newValue) ? newValue : 'time';
      apply();
    },
    { signal },
  );
  darkScheme.addEventListener('change', apply);
  const timer = setInterval(applyWhenVisible, CHECK_MS);
  events.addEventListener(
    'pagehide',
    (event) => {
      // A page in the back/forward cache keeps its timer and listeners, because the browser may restore it.
      if ((event as PageTransitionEvent).persisted) return;
      isStopped = true;
      clearInterval(timer);
      darkScheme.removeEventListener('change', apply);
      listeners.abort();
    },
    { signal },
  );
  apply();

  return {
    get mode() {
      return mode;
    },
    resolveNight,
    apply,
    setMode,
  };
}

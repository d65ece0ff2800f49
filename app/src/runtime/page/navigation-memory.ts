import { AIRPORT_CODES } from '../../core/capabilities';
import { currentRuntime } from '../runtime-object';
import { readStored, readStoredJson, removeStored, writeStored } from '../settings/storage';

const SCENE_RETURN_KEY = 'airport-app-scene-return-v1';
const MAP_VIEW_KEY = 'airport-home-departure-v1';
const RETURN_REQUEST_KEY = 'airport-home-return-v1';
const DAY_MS = 86_400_000;
const MAX_RETURN_AGE_MS = 120_000;

/** The subpages of each tab, apart from "main". */
const CHILD_PAGES = {
  home: [],
  trips: [],
  map: [],
  flights: ['all'],
  more: [
    'airport-maps',
    'scene',
    'appearance',
    'sources',
    'notification-settings',
    'runways',
    ...AIRPORT_CODES.map((icao) => `airport-maps/${icao}`),
  ],
  reminders: [],
} satisfies Record<string, string[]>;

export type HomePageName = keyof typeof CHILD_PAGES;
export type NavigationEntry = { page: HomePageName; child: string; scroll: number };
/** The state in which the user left the home page for an airport page. This module uses only `page` and `child`. */
export type NavigationState = { page: string; child?: string; [field: string]: unknown };
export type SceneReturnRecord = { airport: string; state: NavigationState; at: number; resume: boolean };

export type ViewBox = { x: number; y: number; width: number; height: number };
/** The part of the island map that was visible when the user opened an airport. */
export type LastMapView = { airport: string; box: ViewBox; width: number; height: number };
/** The airport that the user comes back from. `box` is null if the part of the map is unknown. */
export type HomeReturn = Omit<LastMapView, 'box'> & { box: ViewBox | null };
type HomeReturnIntent = { airport: string; reason: string; at: number };
type WithTimestamp = { at?: unknown };

type SessionSource = Storage | (() => Storage);
const getSessionStorage = (): Storage => window.sessionStorage;
const isYoungerThan = (record: WithTimestamp, maxAgeMs: number, now: number) =>
  typeof record.at === 'number' && now - record.at >= 0 && now - record.at < maxAgeMs;

/** Returns the page, subpage and scroll position of a navigation state, or null if the page or subpage is unknown. */
export function normalizeNavigationState(state: unknown): NavigationEntry | null {
  const { page, child, scroll } = (state ?? {}) as Record<string, unknown>;
  if (typeof page !== 'string' || !Object.hasOwn(CHILD_PAGES, page)) return null;
  const name = page as HomePageName;
  const childPage = child || 'main';
  if (childPage !== 'main' && !(CHILD_PAGES[name] as unknown[]).includes(childPage)) return null;
  return {
    page: name,
    child: childPage as string,
    scroll: Number.isFinite(scroll) ? Math.max(0, scroll as number) : 0,
  };
}

/** Returns the URL that opens the home page on the tab and subpage of a navigation state, by default on the map. */
export function homeUrlFor(state?: unknown): string {
  const { page, child } = normalizeNavigationState(state) ?? { page: 'map', child: 'main' };
  if (page === 'home') return '/';
  return `/#${page}${child === 'main' ? '' : `/${child}`}`;
}

export type NavigationMemoryOptions = {
  storage?: SessionSource;
  now?: () => number;
  location?: Pick<Location, 'assign' | 'replace'>;
  captureNavigation?: () => Record<string, unknown> | null | undefined;
  pageAirport?: () => string | undefined;
};

/** Stores the home page's state while an airport page is open, because opening either page loads a new document. */
export function createNavigationMemory({
  storage = getSessionStorage,
  now = Date.now,
  location = window.location,
  captureNavigation = () => currentRuntime()?.captureNavigation?.(),
  pageAirport = () => document.body.dataset['airport'],
}: NavigationMemoryOptions = {}) {
  /** Returns the home page's state from when the user opened an airport. */
  function readSceneReturnRecord(): SceneReturnRecord | null {
    const record = readStoredJson(SCENE_RETURN_KEY, storage) as SceneReturnRecord | null;
    const isValid =
      record &&
      (AIRPORT_CODES as readonly string[]).includes(record.airport) &&
      normalizeNavigationState(record.state) &&
      isYoungerThan(record, DAY_MS, now());
    return isValid ? record : null;
  }
  const storeHomePageState = (record: SceneReturnRecord) =>
    writeStored(SCENE_RETURN_KEY, JSON.stringify(record), storage);

  /** Returns the home page's state, or null if that fails. The airport opens anyway. */
  function captureHomePageState(): NavigationState | null {
    try {
      return (captureNavigation() ?? null) as NavigationState | null;
    } catch (cause) {
      console.warn('The home page will open on its map', cause);
      return null;
    }
  }

  function openAirportScene(airport: string, { showMetro = false } = {}): void {
    if (!(AIRPORT_CODES as readonly string[]).includes(airport)) return;
    const state = captureHomePageState();
    if (state) storeHomePageState({ airport, state, at: now(), resume: false });
    location.assign(`/airports/${airport}.html${showMetro ? '?metro=1' : ''}`);
  }

  /**
   * Returns the home page's state if it must be restored: only once, and only if the user came back by the airport
   * page's own button.
   */
  function takeSceneReturnState(): NavigationState | null {
    const savedHomePage = readSceneReturnRecord();
    const mustBeRestored = savedHomePage?.resume === true;
    if (!mustBeRestored) return null;
    removeStored(SCENE_RETURN_KEY, storage);
    return savedHomePage.state;
  }

  const markForRestore = (savedHomePage: SceneReturnRecord) => storeHomePageState({ ...savedHomePage, resume: true });

  /** Leaves an airport page. The home page opens as it was when the user left it. */
  function returnToHome(): void {
    const airport = pageAirport();
    const lastSaved = readSceneReturnRecord();
    const savedHomePage = lastSaved?.airport === airport ? lastSaved : null;
    if (savedHomePage) markForRestore(savedHomePage);
    if (airport) rememberAirportReturn(storage, airport, 'link', now()); // the map zooms out from this airport
    location.replace(homeUrlFor(savedHomePage?.state));
  }

  return { readSceneReturnRecord, openAirportScene, takeSceneReturnState, returnToHome };
}

export const openAirportScene: ReturnType<typeof createNavigationMemory>['openAirportScene'] = (airport, view) =>
  createNavigationMemory().openAirportScene(airport, view);
export const takeSceneReturnState = (): NavigationState | null => createNavigationMemory().takeSceneReturnState();
export const returnToHome = (): void => createNavigationMemory().returnToHome();

/** Stores which part of the island map is visible when the user leaves the home page for an airport. */
export function rememberHomeDeparture(storage: SessionSource, mapView: LastMapView, now = Date.now()): void {
  writeStored(MAP_VIEW_KEY, JSON.stringify({ ...mapView, version: 1, at: now }), storage);
}

/** Records that the user leaves an airport page. The home page's map then zooms out from that airport. */
export function rememberAirportReturn(
  storage: SessionSource,
  airport: string,
  reason: 'link' | 'history' = 'link',
  now = Date.now(),
): void {
  writeStored(RETURN_REQUEST_KEY, JSON.stringify({ airport, reason, at: now }), storage);
}

function isRecentMapView(record: unknown, airports: readonly string[], now: number): record is LastMapView {
  type StoredMapView = Partial<LastMapView> & { version?: unknown } & WithTimestamp;
  const { version, box: visiblePart, airport, at } = (record ?? {}) as StoredMapView;
  return (
    version === 1 &&
    visiblePart != null &&
    [visiblePart.x, visiblePart.y, visiblePart.width, visiblePart.height].every(Number.isFinite) &&
    visiblePart.width > 0 &&
    visiblePart.height > 0 &&
    airports.includes(airport!) &&
    isYoungerThan({ at }, DAY_MS, now)
  );
}

/**
 * Returns the airport that the user comes back from, and what part of the island map was visible before. Call it once,
 * when the home page starts.
 */
export function takeHomeReturn(
  storage: SessionSource,
  navigationType = 'navigate',
  now = Date.now(),
  airports: readonly string[] = ['RCTP', 'RCSS'],
): HomeReturn | null {
  let returnRequest: HomeReturnIntent | null;
  let storedMapView: unknown;
  try {
    returnRequest = JSON.parse(readStored(RETURN_REQUEST_KEY, storage) ?? 'null');
    storedMapView = JSON.parse(readStored(MAP_VIEW_KEY, storage) ?? 'null');
  } catch {
    return null; // The map then opens with its normal view.
  }
  removeStored(RETURN_REQUEST_KEY, storage);
  const lastMapView = isRecentMapView(storedMapView, airports, now) ? storedMapView : null;

  const isRequested =
    returnRequest !== null &&
    airports.includes(returnRequest.airport) &&
    isYoungerThan(returnRequest, MAX_RETURN_AGE_MS, now);
  const isReloadByUser = navigationType === 'reload' && returnRequest?.reason !== 'history';
  if (isRequested && !isReloadByUser) {
    const { airport } = returnRequest!;
    const isMapViewKnown = lastMapView?.airport === airport;
    return isMapViewKnown ? lastMapView : { airport, box: null, width: 0, height: 0 };
  }
  const hasUsedBackButton = navigationType === 'back_forward';
  return hasUsedBackButton ? lastMapView : null;
}

/**
 * Reloads a page that the browser restores from its back/forward cache, because its timers and listeners have been
 * removed.
 */
export function reloadWhenRestored({
  events = window,
  reload = () => location.reload(),
}: {
  events?: EventTarget;
  reload?: () => void;
} = {}): void {
  events.addEventListener('pageshow', (event) => {
    if ((event as PageTransitionEvent).persisted) reload();
  });
}

/**
 * Records that the user has come back from an airport page through the browser's history. Call it before the home page
 * is reloaded, so that its map zooms out from that airport.
 */
export function rememberReturnFromHistory(storage: SessionSource): void {
  const mapView = readStoredJson(MAP_VIEW_KEY, storage) as { airport?: unknown } | null;
  if (typeof mapView?.airport === 'string') rememberAirportReturn(storage, mapView.airport, 'history');
}

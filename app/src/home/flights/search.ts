import { taipeiDate } from '../../core/taipei-time';
import { createBoards, scheduleFreshness } from '../../flights/boards';
import type { AirportInfo, AppConfig } from '../../runtime/app-config';
import { deviceClock } from '../../runtime/page/device-clock';
import { onVisibilityChange } from '../../runtime/page/page-visibility';
import { isLiveAllowed } from '../../runtime/requests/app-fetch';
import { pageNow } from '../../runtime/requests/page-clock';
import type { RefreshOutcome } from './board';
import { createFlightFinder, type SearchDirection } from './search-matches';
import { leaveSearchField } from './search-opener';
import { createFlightSearchView } from './search-view';

const MAX_REQUESTS = 4;
const ANSWER_WITHIN_MS = 60_000;
const TICK_MS = 15_000;
const PASS_EVERY_MS = 120_000;
const DEGRADED = { firstMs: 30_000, doublings: 2 };
const CANCELLED: RefreshOutcome = { status: 'cancelled' };

/**
 * The search through the flights of every airport. It fetches all boards in passes, and filters what it has while the
 * user types. `airports` grows while the page runs.
 */
export function bindNationalFlightSearch(
  _config: AppConfig,
  airports: readonly Partial<AirportInfo>[],
): { refresh(): Promise<RefreshOutcome> } {
  const root = document.documentElement;
  const byId = (id: string) => document.getElementById(id)!;
  const page = byId('app-flights-page');
  const field = byId('national-flight-search') as HTMLInputElement;
  const directionButtons = [...document.querySelectorAll<HTMLElement>('[data-search-direction]')];
  const draw = createFlightSearchView();
  const finder = createFlightFinder();

  const boards = createBoards({ limitMs: ANSWER_WITHIN_MS });
  let direction: SearchDirection = 'all';
  let query = '';
  let generation = 0;
  let running: { day: string; promise: Promise<RefreshOutcome> } | undefined;
  /** The last finished pass. The next one is due on another day, or at this time of the device. */
  let next = { day: '', due: 0 };
  let degradedPasses = 0;

  const today = () => taipeiDate(pageNow());
  const isMainView = () => root.dataset['flightsView'] !== 'all';
  const isFetchingAllowed = () =>
    query !== '' && isLiveAllowed() && root.dataset['homePage'] === 'flights' && isMainView();
  const isDue = () => next.day !== today() || deviceClock.now() >= next.due;

  function render(): void {
    const active = query !== '' && isMainView();
    const now = pageNow();
    const found = active ? finder.find({ airports, boardOf: boards.of, query, direction, now }) : undefined;
    draw({
      found,
      subject: `${direction} ${query}`,
      hasText: field.value !== '',
      searching: running !== undefined,
      now,
    });
  }

  /** Asks every airport once, a few at a time. */
  async function pass(current: number, day: string): Promise<RefreshOutcome> {
    const isCurrent = () => current === generation && today() === day;
    const queue = airports.map(({ icao }) => icao!);
    async function work(): Promise<void> {
      while (queue.length && isCurrent()) {
        await boards.refresh(queue.shift()!);
        if (isCurrent()) render();
      }
    }
    await Promise.all(Array.from({ length: Math.min(MAX_REQUESTS, queue.length) }, work));
    if (current !== generation) return CANCELLED;
    const outcome = conclude(day);
    running = undefined;
    render();
    return outcome;
  }

  function conclude(day: string): RefreshOutcome {
    const states = airports.map(({ icao }) => {
      const state = boards.of(icao!);
      return scheduleFreshness(state?.payload, state?.failed);
    });
    const unavailable = states.filter((state) => state === 'unavailable').length;
    const degraded = unavailable > 0 || states.includes('stale');
    const delay = degraded ? DEGRADED.firstMs * 2 ** Math.min(degradedPasses, DEGRADED.doublings) : PASS_EVERY_MS;
    degradedPasses = degraded ? degradedPasses + 1 : 0;
    next = { day, due: deviceClock.now() + delay };
    if (unavailable === states.length) return { status: 'unavailable' };
    if (unavailable) return { status: 'partial' };
    return { status: degraded ? 'stale' : 'updated' };
  }

  /** Starts a pass, whether one is due or not; a pass that already runs serves everyone who asks. */
  function refresh(): Promise<RefreshOutcome> {
    if (!isFetchingAllowed()) return Promise.resolve(CANCELLED);
    if (running && running.day !== today()) cancel();
    if (running) return running.promise;
    generation += 1;
    const day = today();
    running = { day, promise: pass(generation, day) };
    render();
    return running.promise;
  }

  function cancel(): void {
    generation += 1;
    running = undefined;
    boards.cancel();
  }

  const hasFailures = () => airports.some(({ icao }) => boards.of(icao!)?.failed);

  /** Follows what the page and the device allow: a due pass starts, one that may not go on ends. */
  function follow({ retryFailed = false } = {}): void {
    if (!isFetchingAllowed()) cancel();
    else if (isDue() || (retryFailed && hasFailures())) void refresh();
    render();
  }

  function applyQuery(): void {
    query = field.value.trim();
    page.scrollTop = 0;
    follow();
  }

  function onDirectoryChange(): void {
    cancel();
    next = { day: '', due: 0 };
    follow();
  }

  function onBrandsUpdate(): void {
    finder.forget();
    render();
  }

  const leaving = new AbortController();
  const { signal } = leaving;
  field.addEventListener('input', (event) => (event as InputEvent).isComposing || applyQuery(), { signal });
  field.addEventListener('compositionend', applyQuery, { signal });
  field.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Enter' || event.isComposing) return;
      event.preventDefault();
      leaveSearchField(field, byId('national-search-view'));
    },
    { signal },
  );
  byId('clear-national-search').addEventListener(
    'click',
    () => {
      field.value = '';
      field.dispatchEvent(new Event('input', { bubbles: true })); // the runway cards follow the field, too
      field.focus();
    },
    { signal },
  );
  byId('refresh-national-search').addEventListener('click', () => void refresh(), { signal });
  for (const button of directionButtons) {
    const choose = () => {
      direction = button.dataset['searchDirection'] as SearchDirection;
      for (const other of directionButtons) other.setAttribute('aria-pressed', String(other === button));
      render();
    };
    button.addEventListener('click', choose, { signal });
  }
  document.addEventListener('airport-home-page-change', () => follow(), { signal });
  document.addEventListener('airport-flight-directory-change', onDirectoryChange, { signal });
  const onReturn = () => follow({ retryFailed: true });
  onVisibilityChange(onReturn, signal);
  document.addEventListener('airport-app-network-change', onReturn, { signal });
  window.addEventListener('online', onReturn, { signal });
  window.addEventListener('airport-brands-updated', onBrandsUpdate, { signal });
  const tickTimer = setInterval(() => isFetchingAllowed() && follow(), TICK_MS);
  window.addEventListener(
    'pagehide',
    () => {
      leaving.abort();
      clearInterval(tickTimer);
      cancel();
    },
    { once: true },
  );

  follow();
  return { refresh };
}

import { taipeiDate } from '../../core/taipei-time';
import { createBoardStore, scheduleFreshness } from '../../flights/boards';
import type { AirportInfo, AppConfig } from '../../runtime/app-config';
import { deviceClock } from '../../runtime/page/device-clock';
import { onVisibilityChange } from '../../runtime/page/page-visibility';
import { isLiveAllowed } from '../../runtime/requests/app-fetch';
import { pageNow } from '../../runtime/requests/page-clock';
import type { RefreshOutcome } from './board';
import { createFlightFinder, type SearchDirection } from './search-matches';
import { moveFocusToResults } from './search-opener';
import { createFlightSearchView } from './search-view';

const MAX_REQUESTS = 4;
const REQUEST_TIMEOUT_MS = 60_000;
const CHECK_INTERVAL_MS = 15_000;
const REFRESH_INTERVAL_MS = 120_000;
const RETRY = { firstMs: 30_000, doublings: 2 };
const CANCELLED: RefreshOutcome = { status: 'cancelled' };

/**
 * Binds the search for flights at all airports. It filters their boards while the user types. Each refresh requests the
 * boards of all airports. Airports may be added to `airports` while the page runs.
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

  const boards = createBoardStore({ timeoutMs: REQUEST_TIMEOUT_MS });
  let direction: SearchDirection = 'all';
  let query = '';
  /** Increases when a refresh starts or is cancelled. A refresh that started with a lower number must stop. */
  let generation = 0;
  let pendingRefresh: { day: string; promise: Promise<RefreshOutcome> } | undefined;
  /** Date in Taipei of the last refresh. */
  let lastRefreshDay = '';
  /** When the next refresh is due, by the device's clock. When a new day begins, one is due at once. */
  let nextRefreshAt = 0;
  /** How many refreshes in a row have left a board missing or outdated. */
  let degradedRefreshCount = 0;

  const today = () => taipeiDate(pageNow());
  const isSearchVisible = () => root.dataset['flightsView'] !== 'all'; // the full schedule has no search field
  const isRefreshAllowed = () =>
    query !== '' && isLiveAllowed() && root.dataset['homePage'] === 'flights' && isSearchVisible();
  const isRefreshDue = () => lastRefreshDay !== today() || deviceClock.now() >= nextRefreshAt;

  function render(): void {
    const isActive = query !== '' && isSearchVisible();
    const now = pageNow();
    draw({
      result: isActive ? finder.find({ airports, getBoard: boards.stateOf, query, direction, now }) : undefined,
      searchKey: `${direction} ${query}`,
      hasText: field.value !== '',
      searching: pendingRefresh !== undefined,
      now,
    });
  }

  /** Requests the boards of all airports, a few at a time. */
  async function loadAllBoards(ownGeneration: number, day: string): Promise<RefreshOutcome> {
    const isCancelled = () => ownGeneration !== generation;
    const hasNewDayBegun = () => today() !== day;
    const queue = airports.map(({ icao }) => icao!);
    async function loadQueuedBoards(): Promise<void> {
      while (queue.length && !isCancelled() && !hasNewDayBegun()) {
        await boards.refresh(queue.shift()!);
        if (!isCancelled() && !hasNewDayBegun()) render();
      }
    }
    await Promise.all(Array.from({ length: Math.min(MAX_REQUESTS, queue.length) }, loadQueuedBoards));
    if (isCancelled()) return CANCELLED;
    const outcome = finishRefresh(day); // if `day` has ended meanwhile, the next check refreshes again
    pendingRefresh = undefined;
    render();
    return outcome;
  }

  function finishRefresh(day: string): RefreshOutcome {
    const freshness = airports.map(({ icao }) => {
      const board = boards.stateOf(icao!);
      return scheduleFreshness(board?.payload, board?.failed);
    });
    const unavailableCount = freshness.filter((state) => state === 'unavailable').length;
    const isDegraded = unavailableCount > 0 || freshness.includes('stale');
    const delay = isDegraded
      ? RETRY.firstMs * 2 ** Math.min(degradedRefreshCount, RETRY.doublings)
      : REFRESH_INTERVAL_MS;
    degradedRefreshCount = isDegraded ? degradedRefreshCount + 1 : 0;
    lastRefreshDay = day;
    nextRefreshAt = deviceClock.now() + delay;
    if (unavailableCount === airports.length) return { status: 'unavailable' };
    if (unavailableCount) return { status: 'partial' };
    return { status: isDegraded ? 'stale' : 'updated' };
  }

  /** Requests all boards, even if that is not due. Joins the current refresh if it is still running. */
  function refresh(): Promise<RefreshOutcome> {
    if (!isRefreshAllowed()) return Promise.resolve(CANCELLED);
    if (pendingRefresh && pendingRefresh.day !== today()) cancelRefresh();
    if (pendingRefresh) return pendingRefresh.promise;
    generation += 1;
    const day = today();
    pendingRefresh = { day, promise: loadAllBoards(generation, day) };
    render();
    return pendingRefresh.promise;
  }

  function cancelRefresh(): void {
    generation += 1;
    pendingRefresh = undefined;
    boards.cancel();
  }

  const hasFailedBoards = () => airports.some(({ icao }) => boards.stateOf(icao!)?.failed);

  /** Starts a refresh that is due, or cancels the current one if the page must not send requests now. */
  function updateSearch({ retryFailed = false } = {}): void {
    if (!isRefreshAllowed()) cancelRefresh();
    else if (isRefreshDue() || (retryFailed && hasFailedBoards())) void refresh();
    render();
  }

  function applyQuery(): void {
    query = field.value.trim();
    page.scrollTop = 0;
    updateSearch();
  }

  /** Does not search while an input method composes a character: the field then holds only its phonetic letters. */
  function onInput(event: Event): void {
    if (!(event as InputEvent).isComposing) applyQuery();
  }

  function onAirportListChange(): void {
    cancelRefresh();
    nextRefreshAt = 0; // the new airports have no boards yet
    updateSearch();
  }

  function onBrandsUpdate(): void {
    finder.clearIndex();
    render();
  }

  const listeners = new AbortController();
  const { signal } = listeners;
  field.addEventListener('input', onInput, { signal });
  field.addEventListener('compositionend', applyQuery, { signal });
  field.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Enter' || event.isComposing) return;
      event.preventDefault();
      moveFocusToResults(field, byId('national-search-view'));
    },
    { signal },
  );
  byId('clear-national-search').addEventListener(
    'click',
    () => {
      field.value = '';
      field.dispatchEvent(new Event('input', { bubbles: true })); // the runway cards listen to this event, too
      field.focus();
    },
    { signal },
  );
  byId('refresh-national-search').addEventListener('click', () => void refresh(), { signal });
  for (const button of directionButtons) {
    const selectDirection = () => {
      direction = button.dataset['searchDirection'] as SearchDirection;
      for (const other of directionButtons) other.setAttribute('aria-pressed', String(other === button));
      render();
    };
    button.addEventListener('click', selectDirection, { signal });
  }
  document.addEventListener('airport-home-page-change', () => updateSearch(), { signal });
  document.addEventListener('airport-flight-directory-change', onAirportListChange, { signal });
  const updateAndRetryFailed = () => updateSearch({ retryFailed: true });
  onVisibilityChange(updateAndRetryFailed, signal);
  document.addEventListener('airport-app-network-change', updateAndRetryFailed, { signal });
  window.addEventListener('online', updateAndRetryFailed, { signal });
  window.addEventListener('airport-brands-updated', onBrandsUpdate, { signal });
  const checkTimer = setInterval(() => {
    if (isRefreshAllowed()) updateSearch();
  }, CHECK_INTERVAL_MS);
  window.addEventListener(
    'pagehide',
    () => {
      listeners.abort();
      clearInterval(checkTimer);
      cancelRefresh();
    },
    { once: true },
  );

  updateSearch();
  return { refresh };
}

import { taipeiDate, taipeiTimeFormat } from '../../core/taipei-time';
import { createBoardStore, type ScheduleState, scheduleFreshness, scheduleStatus } from '../../flights/boards';
import type { ScheduleKind } from '../../flights/schedule-payload';
import { deviceClock } from '../../runtime/page/device-clock';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { isLiveAllowed } from '../../runtime/requests/app-fetch';
import { pageNow } from '../../runtime/requests/page-clock';
import { currentRuntime } from '../../runtime/runtime-object';
import { createFlightBoardView } from './board-view';

/** Result of a refresh. "partial" means that some of several airports have failed, so a single board never has it. */
export type RefreshOutcome = { status: 'updated' | 'stale' | 'partial' | 'failed' | 'unavailable' | 'cancelled' };

const REFRESH_INTERVAL_MS = 120_000;
const CLOCK_INTERVAL_MS = 15_000;
const DEBOUNCE_MS = 200;
const REQUEST_TIMEOUT_MS = 60_000;
const RETRY = { firstMs: 30_000, doublings: 2 };
const CANCELLED: RefreshOutcome = { status: 'cancelled' };

/** Data about the refreshes of one airport's board. Times are those of the device's clock. */
type RefreshRecord = {
  failures: number;
  nextRefreshAt: number;
  lastRequestAt: number;
  /** Date in Taipei on which the last valid response with a board was requested. */
  payloadDay?: string;
};

function readAirportCodes(): string[] {
  return JSON.parse(document.getElementById('home-airports')?.textContent || '[]');
}

/** Binds the board of one airport on the flights tab. It requests flights only while that tab is visible. */
export function bindHomeBoard(): { refreshHomeSchedule(): Promise<RefreshOutcome> } {
  const runtime = currentRuntime();
  const isNativeApp = runtime?.native === true;
  const codes = runtime?.flightAirportCodes ?? readAirportCodes(); // more codes are added while the page runs
  const select = document.getElementById('board-airport') as HTMLSelectElement;
  const refreshButton = document.getElementById('refresh-board') as HTMLButtonElement;
  const clockElement = document.getElementById('home-clock') as HTMLTimeElement;
  const draw = createFlightBoardView({ isNativeApp });

  const boards = createBoardStore({ timeoutMs: REQUEST_TIMEOUT_MS });
  const refreshRecords = new Map<string, RefreshRecord>();
  let airport = isNativeApp && codes.includes(select.value) ? select.value : codes[0]!;
  let kind: ScheduleKind = 'departure';
  let pendingRefresh: { airport: string; day: string; promise: Promise<RefreshOutcome> } | undefined;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  let debounceTimer: ReturnType<typeof setTimeout> | undefined;
  let clockDay = '';
  let disposed = false;

  const today = () => taipeiDate(pageNow());

  function renderHomeBoard(): void {
    const state = boards.stateOf(airport);
    draw({ airport, kind, state }, pageNow());
    refreshButton.disabled = Boolean(state?.loading);
  }

  function getRefreshRecord(icao: string): RefreshRecord {
    const record = refreshRecords.get(icao) ?? { failures: 0, nextRefreshAt: 0, lastRequestAt: 0 };
    refreshRecords.set(icao, record);
    return record;
  }

  function isRefreshAllowed(): boolean {
    if (disposed) return false;
    if (isNativeApp) return isLiveAllowed() && document.documentElement.dataset['homePage'] === 'flights';
    return isPageVisible();
  }

  function isRefreshNeeded(): boolean {
    const { payloadDay, lastRequestAt } = getRefreshRecord(airport);
    const state = boards.stateOf(airport);
    return (
      payloadDay !== today() ||
      !state ||
      state.failed ||
      scheduleFreshness(state.payload) !== 'live' ||
      deviceClock.now() - lastRequestAt >= REFRESH_INTERVAL_MS
    );
  }

  function refresh(): Promise<RefreshOutcome> {
    if (!isRefreshAllowed()) return Promise.resolve(CANCELLED);
    const day = today();
    if (pendingRefresh?.airport === airport && pendingRefresh.day === day) return pendingRefresh.promise;
    const started = { airport, day, promise: loadHomeSchedule(airport, day) };
    pendingRefresh = started;
    const clearPending = () => {
      if (pendingRefresh === started) pendingRefresh = undefined;
    };
    started.promise.then(clearPending, clearPending);
    return started.promise;
  }

  /** Requests the board of one airport. Shows at once that it is loading, and then the result. */
  async function loadHomeSchedule(icao: string, day: string): Promise<RefreshOutcome> {
    boards.cancel();
    getRefreshRecord(icao).lastRequestAt = deviceClock.now();
    clearTimeout(retryTimer);
    const refreshed = boards.refresh(icao);
    renderHomeBoard();
    const state = await refreshed;
    if (state) return finishRefresh(icao, day, state);
    // Either the request was cancelled, or its board is outdated because a new day began. Then requests the new board.
    const hasNewDayBegun = today() !== day;
    if (hasNewDayBegun && !disposed) scheduleOrCancelRefresh();
    return CANCELLED;
  }

  function finishRefresh(icao: string, day: string, state: ScheduleState): RefreshOutcome {
    const record = getRefreshRecord(icao);
    if (!state.failed) record.payloadDay = day;
    const outcome = scheduleStatus(state);
    if (outcome.status === 'updated') Object.assign(record, { failures: 0, nextRefreshAt: 0 });
    else retryLater(icao, record);
    renderHomeBoard();
    return outcome;
  }

  function retryLater(icao: string, record: RefreshRecord): void {
    const delay = RETRY.firstMs * 2 ** Math.min(record.failures, RETRY.doublings);
    record.failures += 1;
    record.nextRefreshAt = deviceClock.now() + delay;
    if (!isRefreshAllowed() || icao !== airport) return;
    retryTimer = setTimeout(() => {
      if (icao === airport) void refresh();
    }, delay);
  }

  function cancelRefresh(): void {
    clearTimeout(retryTimer);
    boards.cancel();
    pendingRefresh = undefined;
    renderHomeBoard();
  }

  /**
   * Refreshes the board soon if that is necessary, or cancels its request if none is allowed now. Debounced, because
   * several events can occur when the user returns to the page.
   */
  function scheduleOrCancelRefresh(): void {
    clearTimeout(debounceTimer);
    if (isRefreshAllowed()) debounceTimer = setTimeout(refreshIfNeeded, DEBOUNCE_MS);
    else cancelRefresh();
  }

  function refreshIfNeeded(): void {
    updateClockAndBoard();
    if (isRefreshAllowed() && isRefreshNeeded()) void refresh();
  }

  function updateClockAndBoard(): void {
    const now = pageNow();
    clockElement.textContent = taipeiTimeFormat.format(now);
    clockElement.dateTime = new Date(now).toISOString();
    renderHomeBoard();
    const day = taipeiDate(now);
    const isNewDay = clockDay !== '' && clockDay !== day;
    clockDay = day;
    if (isNewDay) scheduleOrCancelRefresh();
  }

  function onPageChange(): void {
    renderHomeBoard();
    if (!isRefreshAllowed() || isRefreshNeeded()) scheduleOrCancelRefresh();
  }

  function onAirportChange(): void {
    if (select.value === airport || !codes.includes(select.value)) return;
    airport = select.value;
    if (isRefreshAllowed()) void refresh();
    else renderHomeBoard();
  }

  const listeners = new AbortController();
  const { signal } = listeners;
  onVisibilityChange(scheduleOrCancelRefresh, signal);
  document.addEventListener('airport-app-network-change', scheduleOrCancelRefresh, { signal });
  window.addEventListener('online', scheduleOrCancelRefresh, { signal });
  window.addEventListener('airport-brands-updated', renderHomeBoard, { signal });
  document.addEventListener('airport-home-page-change', onPageChange, { signal });
  select.addEventListener('change', onAirportChange, { signal });
  refreshButton.addEventListener('click', () => void refresh(), { signal });
  for (const button of document.querySelectorAll<HTMLElement>('.flight-board [data-kind]')) {
    const selectKind = () => {
      kind = button.dataset['kind'] as ScheduleKind;
      renderHomeBoard();
    };
    button.addEventListener('click', selectKind, { signal });
  }
  const clockTimer = setInterval(updateClockAndBoard, CLOCK_INTERVAL_MS);
  const refreshTimer = setInterval(() => {
    if (deviceClock.now() >= getRefreshRecord(airport).nextRefreshAt) void refresh();
  }, REFRESH_INTERVAL_MS);

  function dispose(): void {
    disposed = true;
    listeners.abort();
    clearInterval(clockTimer);
    clearInterval(refreshTimer);
    clearTimeout(debounceTimer);
    cancelRefresh();
  }
  window.addEventListener('pagehide', dispose, { once: true });

  updateClockAndBoard();
  void refresh();
  return { refreshHomeSchedule: refresh };
}

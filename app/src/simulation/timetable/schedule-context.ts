/*
 * Keeps the latest flight board by requesting it repeatedly while the page is visible. One cycle
 * runs from `poll` through the request and the storing of its body to `schedule`, which sets the
 * timer for the next `poll`. The shared `dueMs` outlasts a pause, so a page that becomes visible
 * again sends a request at once only if one is due, and otherwise just sets the timer again. The
 * stored board is null until a first response has been accepted.
 */
import { MAX_DISPLAY_ROWS, OFFICIAL_DISPLAY_URL, readTaichungBoard } from '../../flights/official-display';
import type { OfficialDisplaySchedule } from '../../flights/schedule-payload';
import { deviceClock } from '../../runtime/page/device-clock';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { appFetch } from '../../runtime/requests/app-fetch';
import { pageTimers, startTimedRequest, type TimedRequest, type Timers } from '../../runtime/requests/timed-request';

type SimulationScheduleContext = {
  snapshot(): OfficialDisplaySchedule | null;
  refresh(): void;
  dispose(): void;
};

type ScheduleContextOptions = Partial<Timers> & {
  fetcher?: typeof fetch;
  doc?: Document;
  events?: EventTarget;
  /** Unix milliseconds. */
  now?(): number;
};

const TIMEOUT_MS = 12_000;
const MIN_DELAY_MS = 100;
const RETRY_S = 60;
const LOADING = { delayS: 2, maxRetries: 4 };
/** Seconds until the next request, by the status of the last response. */
const POLL_DELAY_S = new Map<unknown, number>(
  Object.entries({
    live: 300,
    ok: 300,
    empty: 300,
    partial: RETRY_S,
    stale: RETRY_S,
    unavailable: RETRY_S,
    loading: RETRY_S,
  }),
);

/** Polls the official flight board for the simulation, even while the page's own board is closed. */
export function createSimulationScheduleContext({
  fetcher = appFetch,
  doc = document,
  events = window,
  now = deviceClock.now,
  setTimer = pageTimers.setTimer,
  clearTimer = pageTimers.clearTimer,
}: ScheduleContextOptions = {}): SimulationScheduleContext {
  const listening = new AbortController();
  const { signal } = listening;
  let board: OfficialDisplaySchedule | null = null;
  let request: TimedRequest | undefined;
  let timer: unknown;
  let dueMs = 0;
  let loadingResponses = 0;

  const isPaused = () => signal.aborted || !isPageVisible(doc);

  function markStale(): void {
    if (board) board = { ...board, status: 'stale' };
  }

  /** Stores the board of a response. Returns the seconds until the next request. */
  function storeResponseAndChooseDelay(body: unknown): number {
    const response = readTaichungBoard(body);
    const { status, rows } = response;
    const usualDelayS = POLL_DELAY_S.get(status);
    // Throws before `board` changes, so `poll` marks the previous board as stale and asks again
    // after `RETRY_S`.
    if (usualDelayS === undefined || rows.length > MAX_DISPLAY_ROWS) throw new Error('Invalid flight board');
    const hasNoFlights = status === 'loading' || status === 'unavailable';
    // A response without flights does not erase rows that are already held: they stay, marked as
    // stale. The status "empty" does replace them.
    if (hasNoFlights && board?.rows.length) markStale();
    else board = response;

    loadingResponses = status === 'loading' ? loadingResponses + 1 : 0;
    // The first four "loading" responses in a row are each followed by a 2 s delay, the fifth and
    // later ones by 60 s. Another valid status restarts the count.
    const retriesSoon = status === 'loading' && loadingResponses <= LOADING.maxRetries;
    return retriesSoon ? LOADING.delayS : usualDelayS;
  }

  async function poll(): Promise<void> {
    if (isPaused() || request) return;
    if (dueMs > now()) return schedule();
    request = startTimedRequest(fetcher, OFFICIAL_DISPLAY_URL, TIMEOUT_MS, { setTimer, clearTimer });
    let delayS = RETRY_S;
    try {
      const body = await request.body;
      if (!isPaused()) delayS = storeResponseAndChooseDelay(body);
    } catch {
      // An abort by `pause` says nothing about the board, which therefore keeps its status.
      if (!request.signal.aborted) markStale();
    }
    request = undefined;
    dueMs = now() + delayS * 1000;
    schedule();
  }

  function schedule(): void {
    clearTimer(timer);
    if (!isPaused()) timer = setTimer(poll, Math.max(MIN_DELAY_MS, dueMs - now()));
  }

  function pause(): void {
    clearTimer(timer);
    request?.abort();
  }

  function dispose(): void {
    // Comes before `pause`, because a request that ends later then finds `isPaused()` true and
    // sets no new timer. The signal also removes the listeners.
    listening.abort();
    pause();
  }

  onVisibilityChange((seen) => (seen ? void poll() : pause()), signal, doc);
  events.addEventListener('pageshow', poll, { signal });
  // A persisted page can return from the back/forward cache, so it is only paused, and `pageshow`
  // resumes it.
  events.addEventListener('pagehide', (event) => ((event as PageTransitionEvent).persisted ? pause() : dispose()), {
    signal,
  });
  void poll();

  return {
    snapshot: () => board,
    refresh() {
      dueMs = 0;
      void poll();
    },
    dispose,
  };
}

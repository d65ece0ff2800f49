import { MAX_DISPLAY_ROWS, OFFICIAL_DISPLAY_URL, readOfficialDisplay } from '../../flights/official-display';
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
  /** Milliseconds. */
  now?(): number;
};

const LIMIT_MS = 12_000;
const SOONEST_MS = 100;
const RETRY_S = 60;
const LOADING = { againS: 2, times: 4 };
/** After how many seconds it asks again, by the status of an answer. */
const AGAIN_S = new Map<unknown, number>(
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

/** Keeps the official board at hand for the simulation, also while nobody has its tab open. */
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
  let loadingAnswers = 0;

  const rests = () => signal.aborted || !isPageVisible(doc);

  function keepAsStale(): void {
    board &&= { ...board, status: 'stale' };
  }

  /** Returns the seconds until the next poll. */
  function take(body: unknown): number {
    const answer = readOfficialDisplay(body);
    const { status, rows } = answer;
    const againS = AGAIN_S.get(status);
    if (againS === undefined || rows.length > MAX_DISPLAY_ROWS) throw new Error('scope');
    if ((status === 'loading' || status === 'unavailable') && board?.rows.length) keepAsStale();
    else board = answer;
    loadingAnswers = status === 'loading' ? loadingAnswers + 1 : 0;
    return status === 'loading' && loadingAnswers <= LOADING.times ? LOADING.againS : againS;
  }

  async function poll(): Promise<void> {
    if (rests() || request) return;
    if (dueMs > now()) return schedule();
    request = startTimedRequest(fetcher, OFFICIAL_DISPLAY_URL, LIMIT_MS, { setTimer, clearTimer });
    let againS = RETRY_S;
    try {
      const body = await request.answer;
      if (!rests()) againS = take(body);
    } catch {
      if (!request.signal.aborted) keepAsStale();
    }
    request = undefined;
    dueMs = now() + againS * 1000;
    schedule();
  }

  function schedule(): void {
    clearTimer(timer);
    if (!rests()) timer = setTimer(poll, Math.max(SOONEST_MS, dueMs - now()));
  }

  function pause(): void {
    clearTimer(timer);
    request?.abort();
  }

  function dispose(): void {
    listening.abort();
    pause();
  }

  onVisibilityChange((seen) => (seen ? void poll() : pause()), signal, doc);
  events.addEventListener('pageshow', poll, { signal });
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

import { taipeiDate, taipeiTimeFormat } from '../../core/taipei-time';
import { createBoards, scheduleFreshness, scheduleStatus } from '../../flights/boards';
import type { ScheduleKind } from '../../flights/schedule-payload';
import { deviceClock } from '../../runtime/page/device-clock';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { isLiveAllowed } from '../../runtime/requests/app-fetch';
import { pageNow } from '../../runtime/requests/page-clock';
import { currentRuntime } from '../../runtime/runtime-object';
import { createFlightBoardView } from './board-view';

/** How a refresh of flights went. The board never answers "partial": that is for several airports. */
export type RefreshOutcome = { status: 'updated' | 'stale' | 'partial' | 'failed' | 'unavailable' | 'cancelled' };

const REFRESH_MS = 120_000;
const TICK_MS = 15_000;
const DEBOUNCE_MS = 200;
const ANSWER_WITHIN_MS = 60_000;
const RETRY = { firstMs: 30_000, doublings: 2 };
const CANCELLED: RefreshOutcome = { status: 'cancelled' };

/** What the board keeps of each airport that it has shown. Times are the device's. */
type AirportRecord = {
  failures: number;
  nextAllowed: number;
  lastLoad: number;
  /** The Taipei day on which a board was last accepted. */
  payloadDay?: string;
};

function listedCodes(): string[] {
  return JSON.parse(document.getElementById('home-airports')?.textContent || '[]');
}

/** The board of one airport on the flights tab. It asks for its schedule only while that tab is in view. */
export function bindHomeBoard(): { refreshHomeSchedule(): Promise<RefreshOutcome> } {
  const runtime = currentRuntime();
  const native = runtime?.native === true;
  const codes = runtime?.flightAirportCodes ?? listedCodes(); // grows while the page runs
  const select = document.getElementById('board-airport') as HTMLSelectElement;
  const refreshButton = document.getElementById('refresh-board') as HTMLButtonElement;
  const clock = document.getElementById('home-clock') as HTMLTimeElement;
  const draw = createFlightBoardView({ native });

  const boards = createBoards({ limitMs: ANSWER_WITHIN_MS });
  const records = new Map<string, AirportRecord>();
  let airport = native && codes.includes(select.value) ? select.value : codes[0]!;
  let kind: ScheduleKind = 'departure';
  let running: { airport: string; day: string; promise: Promise<RefreshOutcome> } | undefined;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  let debounceTimer: ReturnType<typeof setTimeout> | undefined;
  let tickDay = '';
  let disposed = false;

  const today = () => taipeiDate(pageNow());

  function render(): void {
    const state = boards.of(airport);
    draw({ airport, kind, state }, pageNow());
    refreshButton.disabled = Boolean(state?.loading);
  }

  function recordOf(icao: string): AirportRecord {
    const record = records.get(icao) ?? { failures: 0, nextAllowed: 0, lastLoad: 0 };
    records.set(icao, record);
    return record;
  }

  function isPollingAllowed(): boolean {
    if (disposed) return false;
    if (native) return isLiveAllowed() && document.documentElement.dataset['homePage'] === 'flights';
    return isPageVisible();
  }

  function isRefreshNeeded(): boolean {
    const { payloadDay, lastLoad } = recordOf(airport);
    const state = boards.of(airport);
    return (
      payloadDay !== today() ||
      !state ||
      state.failed ||
      scheduleFreshness(state.payload) !== 'live' ||
      deviceClock.now() - lastLoad >= REFRESH_MS
    );
  }

  function refresh(): Promise<RefreshOutcome> {
    if (!isPollingAllowed()) return Promise.resolve(CANCELLED);
    const day = today();
    if (running?.airport === airport && running.day === day) return running.promise;
    const started = { airport, day, promise: load(airport, day) };
    running = started;
    const forget = () => {
      if (running === started) running = undefined;
    };
    started.promise.then(forget, forget);
    return started.promise;
  }

  async function load(icao: string, day: string): Promise<RefreshOutcome> {
    boards.cancel();
    const record = recordOf(icao);
    record.lastLoad = deviceClock.now();
    clearTimeout(retryTimer);
    const loaded = boards.refresh(icao);
    render();
    const state = await loaded;
    if (!state) {
      if (!disposed && today() !== day) checkSoon();
      return CANCELLED;
    }
    if (!state.failed) record.payloadDay = day;
    const outcome = scheduleStatus(state);
    if (outcome.status === 'updated') Object.assign(record, { failures: 0, nextAllowed: 0 });
    else retryLater(icao, record);
    render();
    return outcome;
  }

  function retryLater(icao: string, record: AirportRecord): void {
    const delay = RETRY.firstMs * 2 ** Math.min(record.failures, RETRY.doublings);
    record.failures += 1;
    record.nextAllowed = deviceClock.now() + delay;
    if (!isPollingAllowed() || icao !== airport) return;
    retryTimer = setTimeout(() => {
      if (icao === airport) void refresh();
    }, delay);
  }

  function cancel(): void {
    clearTimeout(retryTimer);
    boards.cancel();
    running = undefined;
    render();
  }

  /** Several events may tell of one return to the page; they lead to one look at the board. */
  function checkSoon(): void {
    clearTimeout(debounceTimer);
    if (isPollingAllowed()) debounceTimer = setTimeout(checkNow, DEBOUNCE_MS);
    else cancel();
  }

  function checkNow(): void {
    tick();
    if (isPollingAllowed() && isRefreshNeeded()) void refresh();
  }

  function tick(): void {
    const now = pageNow();
    clock.textContent = taipeiTimeFormat.format(now);
    clock.dateTime = new Date(now).toISOString();
    render();
    const day = taipeiDate(now);
    const isNewDay = tickDay !== '' && tickDay !== day;
    tickDay = day;
    if (isNewDay) checkSoon();
  }

  function onPageChange(): void {
    render();
    if (!isPollingAllowed() || isRefreshNeeded()) checkSoon();
  }

  function onAirportChange(): void {
    if (select.value === airport || !codes.includes(select.value)) return;
    airport = select.value;
    if (isPollingAllowed()) void refresh();
    else render();
  }

  const leaving = new AbortController();
  const { signal } = leaving;
  onVisibilityChange(checkSoon, signal);
  document.addEventListener('airport-app-network-change', checkSoon, { signal });
  window.addEventListener('online', checkSoon, { signal });
  window.addEventListener('airport-brands-updated', render, { signal });
  document.addEventListener('airport-home-page-change', onPageChange, { signal });
  select.addEventListener('change', onAirportChange, { signal });
  refreshButton.addEventListener('click', () => void refresh(), { signal });
  for (const button of document.querySelectorAll<HTMLElement>('.flight-board [data-kind]')) {
    const choose = () => {
      kind = button.dataset['kind'] as ScheduleKind;
      render();
    };
    button.addEventListener('click', choose, { signal });
  }
  const tickTimer = setInterval(tick, TICK_MS);
  const refreshTimer = setInterval(() => {
    if (deviceClock.now() >= recordOf(airport).nextAllowed) void refresh();
  }, REFRESH_MS);

  function dispose(): void {
    disposed = true;
    leaving.abort();
    clearInterval(tickTimer);
    clearInterval(refreshTimer);
    clearTimeout(debounceTimer);
    cancel();
  }
  window.addEventListener('pagehide', dispose, { once: true });

  tick();
  void refresh();
  return { refreshHomeSchedule: refresh };
}

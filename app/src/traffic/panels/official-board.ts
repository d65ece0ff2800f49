/*
 * Adds a schedule tab to Taichung's flight list and keeps its board up to date while it can be
 * seen. Tab clicks, the timer, a return to the page and `open` all lead to `loadIfDue`, which
 * starts `load` or sets the timer again. A valid response is rendered and kept. A failure renders
 * the previous board again with its rows marked as stale. That marked copy is held apart from the
 * last valid board, so `snapshot` does not return it.
 */
import { OFFICIAL_PAGES } from '../../core/sources';
import { taipeiDate } from '../../core/taipei-time';
import { TDX_NORMALIZATION_STATUS } from '../../flights/boards';
import { OFFICIAL_DISPLAY_URL, readTaichungBoard } from '../../flights/official-display';
import { type OfficialDisplaySchedule, scheduleSourceLink } from '../../flights/schedule-payload';
import { deviceClock } from '../../runtime/page/device-clock';
import { morphHTML } from '../../runtime/page/morph-html';
import { setText } from '../../runtime/page/page-utilities';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { addStyleSheet } from '../../runtime/page/style-sheet';
import { appFetch } from '../../runtime/requests/app-fetch';
import { pageNow } from '../../runtime/requests/page-clock';
import { startTimedRequest, type TimedRequest } from '../../runtime/requests/timed-request';
import { currentRuntime } from '../../runtime/runtime-object';
import { fillDetail } from '../../scene/selection/detail-card';
import { onRowPressed } from '../../transit/kit/cards/live-card';
import { boardDetailMarkup, boardMarkup } from './official-board-markup';

export type FlightBoard = {
  /** Call this when the flight list is opened. Updates the board if it is old, and keeps it up to date. */
  open(): void;
  /**
   * Requests the board even if it is not due yet. Does nothing while a request is running or the
   * page is hidden. A failed request is shown in the board and does not reject the promise.
   */
  load(): Promise<void>;
  /** Returns the last valid board. */
  snapshot(): OfficialDisplaySchedule | undefined;
};

type FlightBoardOptions = {
  panel: HTMLElement;
  fetcher?: typeof fetch;
  document?: Document;
  /**
   * Receives `pageshow`, `pagehide` and `airport-brands-updated`.
   */
  events?: EventTarget;
};

const STYLE_SHEET = '/static/airports/RCMQ/flight-board.css?v=2.11.147';
const MAX_REQUEST_MS = 15_000;
/**
 * In seconds, while `deviceClock` and timers count milliseconds, hence the factors of 1000 below.
 */
const REFRESH_S = { min: 2, max: 300, afterFailure: 60 };
const OTHER_TABS_PARTS = '.traffic-meta, #flights-content, #traffic-coverage, #traffic-source';
const FEED_STATES: Partial<Record<string, string>> = {
  loading: '正在連接官方當日班表…',
  unavailable: '班表更新失敗，稍後自動重試。',
};

/** The fields of a board that name and link the source of its data. */
type BoardSource = Partial<Pick<OfficialDisplaySchedule, 'normalization_status' | 'source'>>;

const SECTION_MARKUP = `<div class="board-content" aria-live="polite"></div>
  <p class="note">聯營航班同列顯示。時間依當日班表更新。</p>
  <a class="source-line board-source" target="_blank" rel="noopener noreferrer"></a>
  <a class="source-line" href="/#more/sources">資料來源說明 ↗</a>`;

/** Adds a tab with the official flight board to Taichung's flight list. */
export function bindFlightBoard({
  panel,
  fetcher = appFetch,
  document: page = document,
  events = window,
}: FlightBoardOptions): FlightBoard {
  const tab = Object.assign(page.createElement('button'), { type: 'button', textContent: '班表' });
  tab.dataset['trafficTab'] = 'schedule';
  panel.querySelector('.traffic-tabs')?.append(tab);
  const section = Object.assign(page.createElement('section'), { id: 'taichung-flight-board', hidden: true });
  section.innerHTML = SECTION_MARKUP;
  panel.append(section);
  const content = section.querySelector('.board-content')!;
  const refreshButton = panel.querySelector<HTMLButtonElement>('#traffic-refresh');
  // Read after the new tab was added, so that the list contains it and its clicks are handled with
  // the others.
  const tabs = [...panel.querySelectorAll('[data-traffic-tab]')];
  addStyleSheet(page, STYLE_SHEET);
  const isFromExchange = page.body.dataset['flightProvider'] === 'tdx';
  // Until a board arrives, the page's provider decides which source is named. `render` then takes
  // it from the board.
  showSourceOf({ normalization_status: isFromExchange ? TDX_NORMALIZATION_STATUS : '' });

  // Aborted when the page is left for good. This removes the listeners that were given `signal`
  // and stops later requests.
  const listening = new AbortController();
  const { signal } = listening;
  let active = false;
  let lastValidBoard: OfficialDisplaySchedule | undefined;
  // What the user sees, which after a failure is a changed copy of the last board. Row numbers in
  // the list refer to this one.
  let shownBoard: OfficialDisplaySchedule | undefined;
  let request: TimedRequest | undefined;
  // Tells `load` that its request was ended because the page was hidden, which is not a failure
  // and needs no message.
  let isAbortedByHiding = false;
  let nextRequestAt = 0; // by `deviceClock`, which is never set back, so that waits do not become longer
  /**
   * The date in Taipei when the board was last requested. It is requested again after midnight, but only once, even if
   * it still has the old date then.
   */
  let requestedOn = '';
  let timer: ReturnType<typeof setTimeout> | undefined;

  function showSourceOf({ normalization_status, source }: BoardSource): void {
    const { label, url } = scheduleSourceLink(
      { airport: 'RCMQ', normalization_status, source },
      { label: '臺中國際機場官方看板', url: OFFICIAL_PAGES.RCMQ },
    );
    const link = section.querySelector<HTMLAnchorElement>('.board-source')!;
    link.href = url || OFFICIAL_PAGES.RCMQ;
    link.textContent = `班表來源：${label} ↗`;
  }

  function render(board: OfficialDisplaySchedule): void {
    morphHTML(content, boardMarkup(board));
    shownBoard = board;
    showSourceOf(board);
    setText(page.getElementById('boarding-feed-status'), FEED_STATES[board.status ?? ''] ?? '班表已更新。');
  }

  function showFailure(): void {
    if (!shownBoard) {
      content.innerHTML = '<p role="status">班表更新失敗，稍後自動重試；也可按更新。</p>';
      return;
    }
    // Copies the rows, because the originals also belong to `lastValidBoard`. A second failure
    // marks the copy again, with the same result.
    const rows = shownBoard.rows.map((row) => ({ ...row, source_status: 'stale' }));
    render({ ...shownBoard, rows, message: '班表更新延遲，保留上次公告。' });
  }

  function syncRefreshButton(): void {
    // The other tabs use the same button, so a running request disables it only while the board is
    // active.
    if (refreshButton) refreshButton.disabled = active && request !== undefined;
  }

  async function load(): Promise<void> {
    // `request` is set before the first `await`, so two calls in a row cannot start two requests.
    if (request || signal.aborted || !isPageVisible(page)) return;
    request = startTimedRequest(fetcher, OFFICIAL_DISPLAY_URL, MAX_REQUEST_MS);
    isAbortedByHiding = false;
    // Noted at the start, so a failed request counts for the day too. The next attempt then waits
    // for `nextRequestAt` and does not follow at once.
    requestedOn = taipeiDate(pageNow());
    syncRefreshButton();
    // Only the first load shows a placeholder. Later ones leave the current list in place.
    if (!shownBoard) {
      content.innerHTML =
        currentRuntime()?.loadingPlaceholder?.('list', 3, '正在讀取班表') ?? '<p role="status">讀取官方班表…</p>';
    }
    try {
      const board = readTaichungBoard(await request.body);
      // Rendering comes before the board is stored. If it throws, `lastValidBoard` keeps the
      // earlier one and the response is treated as a failure.
      render(board);
      lastValidBoard = board;
      nextRequestAt = deviceClock.now() + refreshSecondsOf(board) * 1000;
    } catch (cause) {
      if (signal.aborted) return;
      if (isAbortedByHiding) {
        nextRequestAt = 0; // as soon as the page is visible
      } else {
        nextRequestAt = deviceClock.now() + REFRESH_S.afterFailure * 1000;
        console.warn('No official board', cause);
        showFailure();
      }
    }
    // Must come before the next two calls: the button would stay disabled otherwise, and
    // `loadIfDue` starts nothing while a request is set.
    request = undefined;
    syncRefreshButton();
    scheduleNextTick();
  }

  const isBoardVisible = () => active && !panel.hidden && isPageVisible(page) && !signal.aborted;

  function scheduleNextTick(): void {
    // Clearing first keeps it to one timer. If the board is not visible, none is set, and requests
    // pause until something calls `loadIfDue`.
    clearTimeout(timer);
    if (!isBoardVisible()) return;
    // A time that has passed gives a negative wait, which becomes 2000 ms, so the timer cannot
    // fire in a tight loop.
    timer = setTimeout(loadIfDue, Math.max(REFRESH_S.min * 1000, nextRequestAt - deviceClock.now()));
  }

  function loadIfDue(): void {
    const today = taipeiDate(pageNow());
    // If the board and the last request are both from the 20th, the first check on the 21st makes
    // a request. `load` then sets `requestedOn` to the 21st, so a response that still says the
    // 20th causes no further one.
    const needsTodaysBoard = lastValidBoard?.service_date !== today && requestedOn !== today;
    const isDue = deviceClock.now() >= nextRequestAt || needsTodaysBoard;
    if (isBoardVisible() && !request && isDue) void load();
    else scheduleNextTick();
  }

  /** Shows the board, or the parts of the panel that belong to the other tabs. */
  function setActive(next: boolean): void {
    // Set first, because the button, the visibility check and `loadIfDue` below all read it.
    active = next;
    panel.classList.toggle('flight-board-active', active);
    section.hidden = !active;
    for (const part of panel.querySelectorAll<HTMLElement>(OTHER_TABS_PARTS)) part.hidden = active;
    if (active) for (const other of tabs) other.classList.remove('active');
    tab.classList.toggle('active', active);
    syncRefreshButton();
    // Which flights belong to today depends on the clock, so a board from earlier is rendered
    // again.
    if (isBoardVisible() && shownBoard) render(shownBoard);
    loadIfDue();
  }

  function openCard(index: string): void {
    const row = shownBoard?.rows[Number(index)];
    const detail = page.getElementById('detail');
    if (!row || !shownBoard || !detail) return;
    fillDetail(boardDetailMarkup(row, shownBoard), { 'close-detail': () => detail.toggleAttribute('hidden', true) });
    detail.classList.add('flight-detail');
    // This also makes `isBoardVisible` false, so the next tick sets no new timer. `open` starts
    // the updates again.
    panel.hidden = true;
    detail.hidden = false;
  }

  function onRefreshClick(event: Event): void {
    if (!active || !(event.target as Element).closest('#traffic-refresh')) return;
    // Runs in the capture phase on the panel, so the click does not reach the handlers of the
    // button itself.
    event.stopImmediatePropagation();
    void load();
  }

  function onVisibility(): void {
    if (!isPageVisible(page) && request) {
      // Set before the abort, so that `load` finds it when the request fails. It then makes the
      // board due as soon as the page is visible.
      isAbortedByHiding = true;
      request.abort();
    }
    loadIfDue();
  }

  function onBrandsUpdated(): void {
    if (active && shownBoard) render(shownBoard);
  }

  function onPageHide(event: Event): void {
    // A persisted page may be shown again from the browser's cache, and then needs its listeners.
    if ((event as PageTransitionEvent).persisted) return;
    listening.abort();
    clearTimeout(timer);
    request?.abort();
  }

  for (const one of tabs) one.addEventListener('click', () => setActive(one === tab), { signal });
  onRowPressed(content, 'data-board-row', openCard);
  panel.addEventListener('click', onRefreshClick, { capture: true, signal });
  onVisibilityChange(onVisibility, signal, page);
  events.addEventListener('airport-brands-updated', onBrandsUpdated, { signal });
  events.addEventListener('pageshow', onVisibility, { signal });
  events.addEventListener('pagehide', onPageHide, { signal });

  // `open` does not switch tabs. While another tab is active it requests nothing.
  return { open: loadIfDue, load, snapshot: () => lastValidBoard };
}

function refreshSecondsOf({ refresh_after_seconds, refresh_seconds, status }: OfficialDisplaySchedule): number {
  // Used only if the board states no interval: 60 seconds if it is unavailable, otherwise 300.
  // Stated values are kept between 2 and 300, so 0 becomes 2 and 900 becomes 300.
  const defaultSeconds = status === 'unavailable' ? REFRESH_S.afterFailure : REFRESH_S.max;
  return Math.min(REFRESH_S.max, Math.max(REFRESH_S.min, refresh_after_seconds ?? refresh_seconds ?? defaultSeconds));
}

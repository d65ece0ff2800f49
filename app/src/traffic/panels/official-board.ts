import { OFFICIAL_PAGES } from '../../core/sources';
import { taipeiDate } from '../../core/taipei-time';
import { EXCHANGE_BOARD, isExchangeBoard } from '../../flights/boards';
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
  /** Refreshes when that is due, and keeps the timer. */
  open(): void;
  load(): Promise<void>;
  /** The last good board. */
  snapshot(): OfficialDisplaySchedule | undefined;
};

type FlightBoardOptions = {
  panel: HTMLElement;
  fetcher?: typeof fetch;
  document?: Document;
  events?: EventTarget;
};

const STYLE_SHEET = '/static/airports/RCMQ/flight-board.css?v=2.11.147';
const LIMIT_MS = 15_000;
const REFRESH_S = { min: 2, max: 300, afterFailure: 60 };
const OTHER_PARTS = '.traffic-meta, #flights-content, #traffic-coverage, #schedule-status, #traffic-source';
const FEED_STATES: Partial<Record<string, string>> = {
  loading: '正在連接官方當日班表…',
  unavailable: '班表更新失敗，稍後自動重試。',
};

const SECTION = `<div class="board-content" aria-live="polite"></div>
  <p class="note">聯營航班同列顯示。時間依當日班表更新。</p>
  <a class="source-line board-source" target="_blank" rel="noopener noreferrer"></a>
  <a class="source-line" href="/#more/sources">資料來源說明 ↗</a>`;

/** The tab of Taichung's flight list that shows the official board as it is published. */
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
  section.innerHTML = SECTION;
  panel.append(section);
  const content = section.querySelector('.board-content')!;
  const refreshButton = panel.querySelector<HTMLButtonElement>('#traffic-refresh');
  const tabs = [...panel.querySelectorAll('[data-traffic-tab]')];
  addStyleSheet(page, STYLE_SHEET);
  writeSource(page.body.dataset['flightProvider'] === 'tdx');

  const listening = new AbortController();
  const { signal } = listening;
  let active = false;
  let good: OfficialDisplaySchedule | undefined;
  let shown: OfficialDisplaySchedule | undefined;
  let request: TimedRequest | undefined;
  let abortedByHiding = false;
  let dueMs = 0;
  /** The Taipei date on which it asked last: a board of another day is asked for again at midnight, not in a loop. */
  let askedOn = '';
  let timer: ReturnType<typeof setTimeout> | undefined;

  function writeSource(isExchange: boolean, source?: OfficialDisplaySchedule['source']): void {
    const { label, url } = scheduleSourceLink(
      { airport: 'RCMQ', normalization_status: isExchange ? EXCHANGE_BOARD : '', source },
      { label: '臺中國際機場官方看板', url: OFFICIAL_PAGES.RCMQ },
    );
    const link = section.querySelector<HTMLAnchorElement>('.board-source')!;
    link.href = url || OFFICIAL_PAGES.RCMQ;
    link.textContent = `班表來源：${label} ↗`;
  }

  function render(board: OfficialDisplaySchedule): void {
    morphHTML(content, boardMarkup(board));
    shown = board;
    writeSource(isExchangeBoard(board), board.source);
    setText(page.getElementById('boarding-feed-status'), FEED_STATES[board.status ?? ''] ?? '班表已更新。');
  }

  function showFailure(): void {
    if (!shown) {
      content.innerHTML = '<p role="status">班表更新失敗，稍後自動重試；也可按更新。</p>';
      return;
    }
    const rows = shown.rows.map((row) => ({ ...row, source_status: 'stale' }));
    render({ ...shown, rows, message: '班表更新延遲，保留上次公告。' });
  }

  function syncRefreshButton(): void {
    if (refreshButton) refreshButton.disabled = active && request !== undefined;
  }

  async function load(): Promise<void> {
    if (request || signal.aborted || !isPageVisible(page)) return;
    request = startTimedRequest(fetcher, OFFICIAL_DISPLAY_URL, LIMIT_MS);
    abortedByHiding = false;
    askedOn = taipeiDate(pageNow());
    syncRefreshButton();
    if (!shown) {
      content.innerHTML =
        currentRuntime()?.loadingPlaceholder?.('list', 3, '正在讀取班表') ?? '<p role="status">讀取官方班表…</p>';
    }
    try {
      const board = readTaichungBoard(await request.body);
      render(board);
      good = board;
      dueMs = deviceClock.now() + refreshSecondsOf(board) * 1000;
    } catch (cause) {
      if (signal.aborted) return;
      dueMs = abortedByHiding ? 0 : deviceClock.now() + REFRESH_S.afterFailure * 1000;
      if (!abortedByHiding) {
        console.warn('No official board', cause);
        showFailure();
      }
    }
    request = undefined;
    syncRefreshButton();
    schedule();
  }

  const isInView = () => active && !panel.hidden && isPageVisible(page) && !signal.aborted;

  function schedule(): void {
    clearTimeout(timer);
    if (isInView()) timer = setTimeout(tick, Math.max(REFRESH_S.min * 1000, dueMs - deviceClock.now()));
  }

  function tick(): void {
    const today = taipeiDate(pageNow());
    const isDue = deviceClock.now() >= dueMs || (good?.service_date !== today && askedOn !== today);
    if (isInView() && !request && isDue) void load();
    else schedule();
  }

  function setActive(next: boolean): void {
    active = next;
    panel.classList.toggle('flight-board-active', active);
    section.hidden = !active;
    for (const part of panel.querySelectorAll<HTMLElement>(OTHER_PARTS)) {
      part.hidden = active || part.id === 'schedule-status';
    }
    for (const other of active ? tabs : [tab]) other.classList.toggle('active', active && other === tab);
    syncRefreshButton();
    if (isInView() && shown) render(shown);
    tick();
  }

  function openCard(index: string): void {
    const row = shown?.rows[Number(index)];
    const detail = page.getElementById('detail');
    if (!row || !shown || !detail) return;
    fillDetail(boardDetailMarkup(row, shown), { 'close-detail': () => detail.toggleAttribute('hidden', true) });
    detail.classList.add('flight-detail');
    panel.hidden = true;
    detail.hidden = false;
  }

  function takeRefreshClick(event: Event): void {
    if (!active || !(event.target as Element).closest('#traffic-refresh')) return;
    event.stopImmediatePropagation();
    void load();
  }

  function followVisibility(): void {
    if (!isPageVisible(page) && request) {
      abortedByHiding = true;
      request.abort();
    }
    tick();
  }

  function leave(event: Event): void {
    if ((event as PageTransitionEvent).persisted) return;
    listening.abort();
    clearTimeout(timer);
    request?.abort();
  }

  for (const one of tabs) one.addEventListener('click', () => setActive(one === tab), { signal });
  onRowPressed(content, 'data-board-row', openCard);
  panel.addEventListener('click', takeRefreshClick, { capture: true, signal });
  onVisibilityChange(followVisibility, signal, page);
  events.addEventListener('airport-brands-updated', () => active && shown && render(shown), { signal });
  events.addEventListener('pageshow', followVisibility, { signal });
  events.addEventListener('pagehide', leave, { signal });

  return { open: tick, load, snapshot: () => good };
}

function refreshSecondsOf({ refresh_after_seconds, refresh_seconds, status }: OfficialDisplaySchedule): number {
  const usual = status === 'unavailable' ? REFRESH_S.afterFailure : REFRESH_S.max;
  return Math.min(REFRESH_S.max, Math.max(REFRESH_S.min, refresh_after_seconds ?? refresh_seconds ?? usual));
}

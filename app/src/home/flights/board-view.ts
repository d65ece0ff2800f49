import { EXTERNAL_PAGES, OFFICIAL_PAGES } from '../../core/sources';
import { taipeiTimeFormat } from '../../core/taipei-time';
import { isFromTransportDataExchange, type ScheduleState } from '../../flights/boards';
import { boardRows, type ScheduleKind, type ScheduleRow } from '../../flights/schedule-payload';
import { loadingPlaceholder } from '../../runtime/page/loading-placeholder';
import { createLongList } from '../../runtime/page/long-list';
import { morphHTML } from '../../runtime/page/morph-html';
import { setText } from '../../runtime/page/page-utilities';
import { currentHomeScheduleRows } from './current-window';
import { type BoardSummary, flightRowMarkup, formatClock, formatTaipeiDate, KIND_TEXTS, summarizeBoard } from './rows';

export type HomeBoard = { airport: string; kind: ScheduleKind; state: ScheduleState | undefined };

/** Returns the airport's official page. The app knows none for the regional airports, so it returns Taoyuan's. */
const officialPageUrl = (icao: string): string =>
  (OFFICIAL_PAGES as Record<string, string>)[icao] ?? OFFICIAL_PAGES.RCTP;

/** What decides which text an empty list shows. */
type EmptyListState = { board: BoardSummary; kind: ScheduleKind; showsFullSchedule: boolean; isNativeApp: boolean };

/** Explains why a usable board has no rows to show. */
function explainMissingFlights({ board, kind, showsFullSchedule }: EmptyListState): string[] {
  const { word } = KIND_TEXTS[kind];
  if (board.freshness === 'stale' && !board.todaysRows.length)
    return ['來源更新延遲，尚未取得今日可用班表。', '稍後會自動重試。'];
  if (!showsFullSchedule) return [`這個時段暫無${word}航班。`, '可點「查看完整班表」查看當日其他班次。'];
  return [board.rowsLackDates ? `暫無${word}航班資料。` : `當日沒有${word}的航班。`];
}

/** Explains why there is no usable board, and what the user can do. */
function explainMissingBoard({ board, showsFullSchedule, isNativeApp }: EmptyListState): string[] {
  if (!isNativeApp) return ['班表更新失敗。', showsFullSchedule ? '請按更新重試。' : '請按更新重試，或進入機場查看。'];
  if (isFromTransportDataExchange(board.payload))
    return ['TDX 暫無可用的當日班表。', '超過 30 分鐘的資料不再顯示，稍後會自動重試。'];
  return ['班表暫時無法取得。', '請確認連線後下拉更新。'];
}

function emptyListMarkup(listState: EmptyListState): string {
  const { isFirstLoad, isUsable } = listState.board;
  if (isFirstLoad) return `<p class="board-empty">${loadingPlaceholder('rows', 4, '正在讀取航班')}</p>`;
  const lines = isUsable ? explainMissingFlights(listState) : explainMissingBoard(listState);
  return `<p class="board-empty">${lines.join('<br>')}</p>`;
}

/** Says when the board was updated, or why there is none. */
function describeUpdateTime({ payload, freshness, isUsable }: BoardSummary, isLoading: boolean): string {
  const fetchedAt = formatClock(payload?.fetched_at);
  if (isUsable) {
    const text = `資料擷取時間 ${fetchedAt} · 台灣時間`;
    return freshness === 'stale' ? `來源更新延遲 · ${text}；顯示最近班表` : text;
  }
  if (isLoading) return '正在連接機場官方班表';
  const reason = isFromTransportDataExchange(payload) ? 'TDX 來源暫無可用班表' : '班表暫時無法取得';
  const text = `${reason}；每 2 分鐘自動重試`;
  return payload?.fetched_at ? `上次更新 ${fetchedAt} · ${text}` : text;
}

function describeUpdateStatus(board: BoardSummary, isLoading: boolean): string {
  let text = describeUpdateTime(board, isLoading);
  if (!board.isBoardDayKnown) text += '；日期未提供';
  if (board.payload) text += ` · 來源：${board.source.label}`;
  return text;
}

/** Returns a function that renders a board on the flights page. */
export function createFlightBoardView({ isNativeApp }: { isNativeApp: boolean }) {
  const byId = (id: string) => document.getElementById(id)!;
  const section = document.querySelector<HTMLElement>('.flight-board')!;
  const select = byId('board-airport') as HTMLSelectElement;
  const list = byId('home-flights');
  const drawList = createLongList<ScheduleRow>(list, byId('app-flights-page'));
  const link = byId('schedule-source') as HTMLAnchorElement;
  let lastUpdateStatus = '';
  const kindButtons = [...section.querySelectorAll<HTMLElement>('[data-kind]')];

  /**
   * Changes the text only if the status is a new one. Otherwise it would overwrite the texts that
   * settings-storage-status.ts writes into the same element.
   */
  function renderUpdateStatus(text: string): void {
    if (text !== lastUpdateStatus) byId('board-updated').textContent = text;
    lastUpdateStatus = text;
  }

  function renderTimeWindow(board: BoardSummary, showsFullSchedule: boolean, now: number): void {
    const lines = showsFullSchedule
      ? [formatTaipeiDate(now)]
      : [`現在 ${taipeiTimeFormat.format(now)} · 台灣時間`, '近 30 分鐘至未來 3 小時，最多 10 班'];
    if (!showsFullSchedule && !board.isBoardDayKnown) lines.push('來源未提供日期，依公告時刻篩選');
    morphHTML(byId('app-flight-window'), lines.join('<br>'));
  }

  function renderSource({ payload, source }: BoardSummary): void {
    link.href = payload ? source.url : EXTERNAL_PAGES.transportExchange;
    setText(link, `班機資料：${payload ? source.label : '交通部 TDX（等待資料）'}`);
  }

  function renderSelection(airport: string, kind: ScheduleKind): void {
    if (select.value !== airport) select.value = airport;
    for (const button of kindButtons) button.setAttribute('aria-pressed', String(button.dataset['kind'] === kind));
    for (const mapAirport of document.querySelectorAll<HTMLElement>('[data-map-airport]'))
      mapAirport.classList.toggle('selected', mapAirport.dataset['mapAirport'] === airport);
    setText(byId('route-heading'), KIND_TEXTS[kind].column);
  }

  function renderFeedState({ freshness, payload, feedStatusText }: BoardSummary): void {
    const lacksSomeFlights = freshness === 'stale' && payload?.status === 'partial';
    byId('feed-state').className = `feed-state ${freshness}`;
    setText(byId('feed-state'), lacksSomeFlights ? '航班資訊持續更新中' : feedStatusText);
  }

  function selectRows(board: BoardSummary, kind: ScheduleKind, showsFullSchedule: boolean, now: number): ScheduleRow[] {
    if (!board.isUsable) return [];
    if (showsFullSchedule) return boardRows(board.payload, kind, board.todaysRows, board.rowsLackDates);
    return currentHomeScheduleRows(board.payload, kind, now);
  }

  return ({ airport, kind, state }: HomeBoard, now: number): void => {
    const showsFullSchedule = section.dataset['fullSchedule'] === 'true';
    const option = [...select.options].find(({ value }) => value === airport);
    const name = option?.dataset['name'] ?? '機場';
    const isLoading = Boolean(state?.loading);
    const board = summarizeBoard(state, {
      now,
      timeBasis: option?.dataset['timeBasis'],
      source: { label: `${name}官方班表`, url: officialPageUrl(airport) },
    });

    renderSelection(airport, kind);
    if (isNativeApp && showsFullSchedule) setText(byId('board-title'), name);
    renderFeedState(board);
    setText(byId('departure-total'), board.flightCountTexts.departure);
    setText(byId('arrival-total'), board.flightCountTexts.arrival);
    renderUpdateStatus(describeUpdateStatus(board, isLoading));
    renderTimeWindow(board, showsFullSchedule, now);
    renderSource(board);

    const rows = selectRows(board, kind, showsFullSchedule, now);
    drawList({
      subject: `${airport} ${kind} ${showsFullSchedule}`,
      rows,
      markup: (row) => flightRowMarkup(row, { icao: airport, board, now, withCodeshares: showsFullSchedule }),
      note: rows.length ? '' : emptyListMarkup({ board, kind, showsFullSchedule, isNativeApp }),
    });
    list.setAttribute('aria-busy', String(isLoading));
  };
}

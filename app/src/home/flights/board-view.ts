import { EXTERNAL_PAGES, OFFICIAL_PAGES } from '../../core/sources';
import { taipeiTimeFormat } from '../../core/taipei-time';
import { isFromTransportDataExchange, type ScheduleState } from '../../flights/boards';
import { boardRows, isTaichungBoard, type ScheduleKind, type ScheduleRow } from '../../flights/schedule-payload';
import { loadingPlaceholder } from '../../runtime/page/loading-placeholder';
import { createLongList } from '../../runtime/page/long-list';
import { morphHTML } from '../../runtime/page/morph-html';
import { setText } from '../../runtime/page/page-utilities';
import { currentHomeScheduleRows } from './current-window';
import { type BoardSummary, flightRowMarkup, formatClock, formatTaipeiDate, KIND_TEXTS, summarizeBoard } from './rows';

export type HomeBoard = { airport: string; kind: ScheduleKind; state: ScheduleState | undefined };

const officialPageUrl = (icao: string): string =>
  (OFFICIAL_PAGES as Record<string, string>)[icao] ?? OFFICIAL_PAGES.RCTP;

/** Whether a board has times without dates, and nothing else says for which day they are. */
function isUndated({ payload, clockOnly: hasTimesWithoutDates }: BoardSummary): boolean {
  const isForKnownDay = isTaichungBoard(payload);
  return hasTimesWithoutDates && !isForKnownDay;
}

type EmptyList = { board: BoardSummary; kind: ScheduleKind; full: boolean; native: boolean };

/** Returns one or two lines that explain why the list is empty, and what the user can do. */
function emptyListLines({ board, kind, full, native }: EmptyList): string[] {
  const { word } = KIND_TEXTS[kind];
  if (board.isUsable) {
    if (board.freshness === 'stale' && !board.todaysRows.length)
      return ['來源更新延遲，尚未取得今日可用班表。', '稍後會自動重試。'];
    if (!full) return [`這個時段暫無${word}航班。`, '可點「查看完整班表」查看當日其他班次。'];
    return [board.clockOnly ? `暫無${word}航班資料。` : `當日沒有${word}的航班。`];
  }
  if (!native) return ['班表更新失敗。', full ? '請按更新重試。' : '請按更新重試，或進入機場查看。'];
  return isFromTransportDataExchange(board.payload)
    ? ['TDX 暫無可用的當日班表。', '超過 30 分鐘的資料不再顯示，稍後會自動重試。']
    : ['班表暫時無法取得。', '請確認連線後下拉更新。'];
}

function emptyListMarkup(empty: EmptyList): string {
  const content = empty.board.isFirstLoad
    ? loadingPlaceholder('rows', 4, '正在讀取航班')
    : emptyListLines(empty).join('<br>');
  return `<p class="board-empty">${content}</p>`;
}

function updateStatusText(board: BoardSummary, loading: boolean): string {
  const { payload, freshness, isUsable } = board;
  const fetchedAt = formatClock(payload?.fetched_at);
  const isStale = freshness === 'stale';
  let text: string;
  if (isUsable)
    text = `${isStale ? '來源更新延遲 · ' : ''}資料擷取時間 ${fetchedAt} · 台灣時間${isStale ? '；顯示最近班表' : ''}`;
  else if (loading) text = '正在連接機場官方班表';
  else {
    const lastUpdate = payload?.fetched_at ? `上次更新 ${fetchedAt} · ` : '';
    text = `${lastUpdate}${isFromTransportDataExchange(board.payload) ? 'TDX 來源暫無可用班表' : '班表暫時無法取得'}；每 2 分鐘自動重試`;
  }
  return `${text}${isUndated(board) ? '；日期未提供' : ''}${payload ? ` · 來源：${board.source.label}` : ''}`;
}

/** Returns a function that renders a board on the flights page. */
export function createFlightBoardView({ native }: { native: boolean }) {
  const byId = (id: string) => document.getElementById(id)!;
  const section = document.querySelector<HTMLElement>('.flight-board')!;
  const select = byId('board-airport') as HTMLSelectElement;
  const list = byId('home-flights');
  const drawList = createLongList<ScheduleRow>(list, byId('app-flights-page'));
  const link = byId('schedule-source') as HTMLAnchorElement;
  let lastUpdateStatus = '';
  const kindButtons = [...section.querySelectorAll<HTMLElement>('[data-kind]')];

  /** Compares with the last text written here, because settings-storage-status.ts changes the text of the element. */
  function renderUpdateStatus(text: string): void {
    if (text !== lastUpdateStatus) byId('board-updated').textContent = text;
    lastUpdateStatus = text;
  }

  function renderTimeWindow(board: BoardSummary, full: boolean, now: number): void {
    const lines = full
      ? [formatTaipeiDate(now)]
      : [`現在 ${taipeiTimeFormat.format(now)} · 台灣時間`, '近 30 分鐘至未來 3 小時，最多 10 班'];
    if (!full && isUndated(board)) lines.push('來源未提供日期，依公告時刻篩選');
    morphHTML(byId('app-flight-window'), lines.join('<br>'));
  }

  function renderSource({ payload, source }: BoardSummary): void {
    link.href = payload ? source.url : EXTERNAL_PAGES.transportExchange;
    setText(link, `班機資料：${payload ? source.label : '交通部 TDX（等待資料）'}`);
  }

  return ({ airport, kind, state }: HomeBoard, now: number): void => {
    const full = section.dataset['fullSchedule'] === 'true';
    const option = [...select.options].find(({ value }) => value === airport);
    const name = option?.dataset['name'] ?? '機場';
    const loading = Boolean(state?.loading);
    const board = summarizeBoard(state, {
      now,
      timeBasis: option?.dataset['timeBasis'],
      source: { label: `${name}官方班表`, url: officialPageUrl(airport) },
    });

    if (select.value !== airport) select.value = airport;
    if (native && full) setText(byId('board-title'), name);
    for (const button of kindButtons) button.setAttribute('aria-pressed', String(button.dataset['kind'] === kind));
    for (const mapAirport of document.querySelectorAll<HTMLElement>('[data-map-airport]'))
      mapAirport.classList.toggle('selected', mapAirport.dataset['mapAirport'] === airport);

    const isPartial = board.freshness === 'stale' && !board.isFirstLoad && board.payload?.status === 'partial';
    byId('feed-state').className = `feed-state ${board.freshness}`;
    setText(byId('feed-state'), isPartial ? '航班資訊持續更新中' : board.feedText);
    setText(byId('route-heading'), KIND_TEXTS[kind].column);
    setText(byId('departure-total'), board.totals.departure);
    setText(byId('arrival-total'), board.totals.arrival);
    renderUpdateStatus(updateStatusText(board, loading));
    renderTimeWindow(board, full, now);
    renderSource(board);

    let rows: ScheduleRow[] = [];
    if (board.isUsable)
      rows = full
        ? boardRows(board.payload, kind, board.todaysRows, board.clockOnly)
        : currentHomeScheduleRows(board.payload, kind, now);
    drawList({
      subject: `${airport} ${kind} ${full}`,
      rows,
      markup: (row) => flightRowMarkup(row, { icao: airport, board, now, withCodeshares: full }),
      note: rows.length ? '' : emptyListMarkup({ board, kind, full, native }),
    });
    list.setAttribute('aria-busy', String(loading));
  };
}

import { EXTERNAL_PAGES, OFFICIAL_PAGES } from '../../core/sources';
import { taipeiTimeFormat } from '../../core/taipei-time';
import { isExchangeBoard, type ScheduleState } from '../../flights/boards';
import {
  boardRows,
  isOfficialDisplaySchedule,
  type ScheduleKind,
  type ScheduleRow,
} from '../../flights/schedule-payload';
import { loadingPlaceholder } from '../../runtime/page/loading-placeholder';
import { createLongList } from '../../runtime/page/long-list';
import { morphHTML } from '../../runtime/page/morph-html';
import { setText } from '../../runtime/page/page-utilities';
import { currentHomeScheduleRows } from './current-window';
import { type BoardReading, clockOf, flightRowMarkup, KIND_TEXTS, longTaipeiDate, readBoard } from './rows';

export type HomeBoard = { airport: string; kind: ScheduleKind; state: ScheduleState | undefined };

const officialPageOf = (icao: string): string =>
  (OFFICIAL_PAGES as Record<string, string>)[icao] ?? OFFICIAL_PAGES.RCTP;

/** A clock-only board that is not the official display: nobody says of which day it is. */
const isUndated = ({ payload, clockOnly }: BoardReading) => clockOnly && !isOfficialDisplaySchedule(payload);

type EmptyCase = { board: BoardReading; kind: ScheduleKind; full: boolean; native: boolean };

/** Why the list is empty and what comes next, in one or two lines. */
function emptyLines({ board, kind, full, native }: EmptyCase): string[] {
  const { word } = KIND_TEXTS[kind];
  if (board.usable) {
    if (board.freshness === 'stale' && !board.today.length)
      return ['來源更新延遲，尚未取得今日可用班表。', '稍後會自動重試。'];
    if (!full) return [`這個時段暫無${word}航班。`, '可點「查看完整班表」查看當日其他班次。'];
    return [board.clockOnly ? `暫無${word}航班資料。` : `當日沒有${word}的航班。`];
  }
  if (!native) return ['班表更新失敗。', full ? '請按更新重試。' : '請按更新重試，或進入機場查看。'];
  return isExchangeBoard(board.payload)
    ? ['TDX 暫無可用的當日班表。', '超過 30 分鐘的資料不再顯示，稍後會自動重試。']
    : ['班表暫時無法取得。', '請確認連線後下拉更新。'];
}

function emptyMarkup(empty: EmptyCase): string {
  const content = empty.board.waiting ? loadingPlaceholder('rows', 4, '正在讀取航班') : emptyLines(empty).join('<br>');
  return `<p class="board-empty">${content}</p>`;
}

function updatedText(board: BoardReading, loading: boolean): string {
  const { payload, freshness, usable } = board;
  const fetched = clockOf(payload?.fetched_at);
  const stale = freshness === 'stale';
  let text: string;
  if (usable)
    text = `${stale ? '來源更新延遲 · ' : ''}資料擷取時間 ${fetched} · 台灣時間${stale ? '；顯示最近班表' : ''}`;
  else if (loading) text = '正在連接機場官方班表';
  else {
    const last = payload?.fetched_at ? `上次更新 ${fetched} · ` : '';
    text = `${last}${isExchangeBoard(board.payload) ? 'TDX 來源暫無可用班表' : '班表暫時無法取得'}；每 2 分鐘自動重試`;
  }
  return `${text}${isUndated(board) ? '；日期未提供' : ''}${payload ? ` · 來源：${board.source.label}` : ''}`;
}

/** Draws the board's state into the flights page. */
export function createFlightBoardView({ native }: { native: boolean }) {
  const byId = (id: string) => document.getElementById(id)!;
  const section = document.querySelector<HTMLElement>('.flight-board')!;
  const select = byId('board-airport') as HTMLSelectElement;
  const list = byId('home-flights');
  const drawList = createLongList<ScheduleRow>(list, byId('app-flights-page'));
  const link = byId('schedule-source') as HTMLAnchorElement;
  let updated = '';
  const kindButtons = [...section.querySelectorAll<HTMLElement>('[data-kind]')];

  /** The app words this line anew after each change, so that what stands there is no measure. */
  function renderUpdated(text: string): void {
    if (text !== updated) byId('board-updated').textContent = text;
    updated = text;
  }

  function renderWindow(board: BoardReading, full: boolean, now: number): void {
    const lines = full
      ? [longTaipeiDate(now)]
      : [`現在 ${taipeiTimeFormat.format(now)} · 台灣時間`, '近 30 分鐘至未來 3 小時，最多 10 班'];
    if (!full && isUndated(board)) lines.push('來源未提供日期，依公告時刻篩選');
    morphHTML(byId('app-flight-window'), lines.join('<br>'));
  }

  function renderSource({ payload, source }: BoardReading): void {
    link.href = payload ? source.url : EXTERNAL_PAGES.transportExchange;
    setText(link, `班機資料：${payload ? source.label : '交通部 TDX（等待資料）'}`);
  }

  return ({ airport, kind, state }: HomeBoard, now: number): void => {
    const full = section.dataset['fullSchedule'] === 'true';
    const option = [...select.options].find(({ value }) => value === airport);
    const name = option?.dataset['name'] ?? '機場';
    const loading = Boolean(state?.loading);
    const board = readBoard(state, {
      now,
      timeBasis: option?.dataset['timeBasis'],
      source: { label: `${name}官方班表`, url: officialPageOf(airport) },
    });

    if (select.value !== airport) select.value = airport;
    if (native && full) setText(byId('board-title'), name);
    for (const button of kindButtons) button.setAttribute('aria-pressed', String(button.dataset['kind'] === kind));
    for (const mark of document.querySelectorAll<HTMLElement>('[data-map-airport]'))
      mark.classList.toggle('selected', mark.dataset['mapAirport'] === airport);

    const partial = board.freshness === 'stale' && !board.waiting && board.payload?.status === 'partial';
    byId('feed-state').className = `feed-state ${board.freshness}`;
    setText(byId('feed-state'), partial ? '航班資訊持續更新中' : board.feedText);
    setText(byId('route-heading'), KIND_TEXTS[kind].column);
    setText(byId('departure-total'), board.totals.departure);
    setText(byId('arrival-total'), board.totals.arrival);
    renderUpdated(updatedText(board, loading));
    renderWindow(board, full, now);
    renderSource(board);

    let rows: ScheduleRow[] = [];
    if (board.usable)
      rows = full
        ? boardRows(board.payload, kind, board.today, board.clockOnly)
        : currentHomeScheduleRows(board.payload, kind, now);
    drawList({
      subject: `${airport} ${kind} ${full}`,
      rows,
      markup: (row) => flightRowMarkup(row, { icao: airport, board, now, withCodeshares: full }),
      note: rows.length ? '' : emptyMarkup({ board, kind, full, native }),
    });
    list.setAttribute('aria-busy', String(loading));
  };
}

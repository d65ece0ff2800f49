/*
 * Builds the HTML of Taichung's flight board: a list with one button for each flight of today, and
 * the card of a single flight. List and card are linked by a number, the position of the row in
 * `rows` of the whole board. The card therefore has to be built from the same board as the list.
 * Published texts that the templates insert directly go through `escapeHtml`.
 */
import { isCalendarDate, parseTaipeiTime, taipeiClockFormat, taipeiDayUnlessToday } from '../../core/taipei-time';
import { escapeHtml } from '../../core/text';
import { isShownInTodaysLists, scheduledTimeMs } from '../../flights/flight-day';
import {
  codeshareLine,
  flightTailBadge,
  flightTailBadgeWithAirline,
  parseFlightDisplay,
  routePlaceMarkup,
} from '../../flights/flight-identity';
import { assertTaichungBoard, directionName, routePrefix } from '../../flights/official-display';
import type { OfficialDisplayRow, OfficialDisplaySchedule } from '../../flights/schedule-payload';
import { pageNow } from '../../runtime/requests/page-clock';
import { detailCloseButton, detailGrid } from '../../scene/selection/detail-card';

/**
 * A flight board as published. If all its flights have the same direction or route type, the board may give that once
 * for all of them, and it is then missing in the rows.
 */
type Board = OfficialDisplaySchedule & Partial<Pick<OfficialDisplayRow, 'direction' | 'route_type'>>;

/**
 * Texts for a board without rows, by its status. Other statuses find nothing here and get the
 * failure text in `boardMarkup`.
 */
const EMPTY_TEXTS: Partial<Record<string, string>> = {
  loading: '正在讀取班表，稍後自動更新。',
  empty: '目前沒有公告航班。',
};

export function boardMarkup(board: Board): string {
  assertTaichungBoard(board);
  const { rows, message, status = '' } = board;
  // Read once for all rows, so that the choice of today's flights and the day labels agree even at
  // midnight.
  const now = pageNow();
  // `flatMap` keeps the position in the unfiltered list. If rows 0 and 1 are not from today, the
  // first button carries 2, and the card is then built from `rows[2]`.
  const todaysRows = rows.flatMap((row, index) => (isShownInTodaysLists(row, now) ? [rowMarkup(row, index, now)] : []));
  const meta = metaLine(board, todaysRows.length);
  if (todaysRows.length === 0) {
    // The board's own message comes first, then the text for its status. An empty message counts
    // as none.
    const text = message || EMPTY_TEXTS[status] || '班表更新失敗，請按更新重試。';
    return `${meta}<p class="live-empty">${escapeHtml(text)}</p>`;
  }
  const notice = message ? `<p class="board-notice" role="status">${escapeHtml(message)}</p>` : '';
  return meta + notice + todaysRows.join('');
}

function metaLine({ service_date: date, status, complete, fetched_at }: Board, flightCount: number): string {
  // Zero flights are stated only if the board is known to be empty or complete. While it is still
  // loading, "0 筆航班" would be wrong, so the count is left out.
  const isCountKnown = flightCount > 0 || status === 'empty' || complete;
  const count = isCountKnown ? ` · ${flightCount} 筆航班` : '';
  // This time is in seconds and the formatter takes milliseconds. If it cannot be read, the line
  // with the update time is left out.
  const fetched = parseTaipeiTime(fetched_at);
  const updated = Number.isFinite(fetched) ? `<br>更新於 ${taipeiClockFormat.format(fetched * 1000)}` : '';
  // The date is inserted without escaping, so it must pass `isCalendarDate` first.
  return `<p class="board-meta">${isCalendarDate(date) ? date : '日期未提供'}${count}${updated}</p>`;
}

function rowMarkup(row: OfficialDisplayRow, index: number, now: number): string {
  const { code, airline } = parseFlightDisplay(row.flight_display);
  const scheduled = scheduledTimeMs(row);
  // Without a usable time only the clock text is shown. An empty day would leave a space before
  // it, which `trim` removes below.
  const day = Number.isNaN(scheduled) ? '' : taipeiDayUnlessToday(scheduled, now);
  const gate = row.boarding_gate_display ? `<small>登機門 ${escapeHtml(row.boarding_gate_display)}</small>` : '';
  // After a failed update the board's rows are marked `stale`, and each then ends in "· 更新延遲",
  // even if its status is unknown.
  const status =
    (row.status_display || row.remark || '狀態未提供') + (row.source_status === 'stale' ? ' · 更新延遲' : '');
  return `<button type="button" class="flight-row board-row" data-board-row="${index}">${flightTailBadge(row.flight_display)}
    <span class="flight-row-main"><strong>${escapeHtml(code)}</strong>${routePlaceMarkup(row, { prefix: routePrefix(row) })}
      <small>${escapeHtml(airline)}</small>${codeshareLine(row.flight_display, { compact: true })}${gate}
      <span class="board-status">${escapeHtml(status)}</span></span>
    <span class="board-times"><small>表訂</small><b>${escapeHtml([day, row.scheduled_clock || '—'].join(' ').trim())}</b>
      <small>預計／實際</small><b>${escapeHtml(row.expected_or_actual_clock || '—')}</b></span></button>`;
}

type Fact = [label: string, value: string];

/** Returns the status and the times of a flight as labelled values. `more` is inserted between them. */
export const boardFacts = (row: OfficialDisplayRow, date: string | undefined, more: Fact[] = []): Fact[] => [
  ['航班狀態', row.status_display || row.remark || '—'],
  ...optionalFact('登機門', row.boarding_gate_display),
  ...more,
  ['表定時間', row.scheduled_clock || '—'],
  ['預計／實際', row.expected_or_actual_clock || '—'],
  ['公告日期', row.date || date || '—'],
];

/**
 * Returns a list of one or none, so that callers can spread it and a missing value leaves no empty
 * line in the card.
 */
const optionalFact = (label: string, value: string | undefined): Fact[] => (value ? [[label, value]] : []);

export function boardDetailMarkup(row: OfficialDisplayRow, board: Board): string {
  // The row's own value wins, and the board's is used only if the row has none.
  const direction = row.direction ?? board.direction;
  // A route type other than `domestic`, or none at all, is shown as international.
  const routeType = (row.route_type ?? board.route_type) === 'domestic' ? '國內線' : '國際線';
  const facts = boardFacts(row, board.service_date, optionalFact('行李轉盤', row.baggage_claim));
  return `${detailCloseButton()}<p class="eyebrow">航班資訊</p>
  <h2 class="detail-heading">${escapeHtml(parseFlightDisplay(row.flight_display).code)} <span class="tag">航班資訊</span></h2>
  <p class="flight-airline">${flightTailBadgeWithAirline(row.flight_display)}</p>${codeshareLine(row.flight_display)}
  ${routePlaceMarkup(row, { prefix: routePrefix({ direction }) })}
  ${detailGrid([...facts, ['航線', `${routeType} · ${directionName(direction)}`]])}
  <p class="note">暫無航機位置</p>`;
}

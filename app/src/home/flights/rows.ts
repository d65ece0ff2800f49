import { formatPublishedTime, isClockText, taipeiDayUnlessToday } from '../../core/taipei-time';
import { escapeHtml } from '../../core/text';
import { airlineTailBadge, chineseAirlineName } from '../../flights/airline-names';
import { type ScheduleFreshness, type ScheduleState, scheduleFreshness } from '../../flights/boards';
import { flightKind } from '../../flights/flight-codes';
import {
  expectedTimeMs,
  isShownInTodaysLists,
  isTodayOrNearNow,
  scheduledDateIfNotExpectedThen,
  scheduledTimeMs,
  scheduledTimeText,
  serviceEventTime,
} from '../../flights/flight-day';
import { routePlaceMarkup } from '../../flights/flight-identity';
import { flightStatusMarkup } from '../../flights/flight-status';
import { isCancelledOrDiverted, isDoneAtThisAirport } from '../../flights/flight-status-text';
import {
  airlineNameMarkup,
  flightCodes,
  isTaichungBoard,
  type OfficialDisplayRow,
  type ScheduleKind,
  type SchedulePayload,
  type ScheduleRow,
  scheduleSourceLink,
  todaysServices,
} from '../../flights/schedule-payload';
import { currentRuntime } from '../../runtime/runtime-object';

// Shared by the three flight lists of the home page: the board, the search results and the daily flights.

export const KIND_TEXTS = {
  departure: { word: '出發', column: '航班 / 目的地' },
  arrival: { word: '抵達', column: '航班 / 出發地' },
} satisfies Record<ScheduleKind, { word: string; column: string }>;

const longDate = new Intl.DateTimeFormat('zh-TW', {
  timeZone: 'Asia/Taipei',
  year: 'numeric',
  month: 'long',
  day: 'numeric',
});
export const formatTaipeiDate = (now: number): string => longDate.format(now);

export const formatClock = (time: string | undefined): string => formatPublishedTime(time) || '—';

// ── One airport's board ──

/** Whether the rows of a board have only times of day. Taichung's board never has dates. */
export const lacksRowDates = (payload: SchedulePayload | undefined): boolean =>
  isTaichungBoard(payload) || payload?.service_date_verified === false;

/** Taichung's board has a format of its own, with the flights in `rows` instead of `services`. */
export const selectTodaysRows = (payload: SchedulePayload | undefined, now: number): ScheduleRow[] =>
  isTaichungBoard(payload) ? payload.rows.filter((row) => isTodayOrNearNow(row, now)) : todaysServices(payload, now);

export type BoardSummary = {
  payload: SchedulePayload | undefined;
  freshness: ScheduleFreshness;
  isUsable: boolean;
  /** True until the first response, while there is nothing to show. */
  isFirstLoad: boolean;
  /** Whether the rows have only times of day. */
  rowsLackDates: boolean;
  /** Whether the day of the board is known. Taichung's board is always for today, although its rows have no dates. */
  isBoardDayKnown: boolean;
  source: { label: string; url: string };
  todaysRows: ScheduleRow[];
  /** Number of today's flights, or a dash if the board does not allow counting them. */
  flightCountTexts: Record<ScheduleKind, string>;
  feedStatusText: string;
};

/** How the page names the transport data exchange (TDX) as the source of a board. */
const TDX_NAME = '交通部 TDX';
const FEED_STATUS_TEXTS = { live: '官方班表', stale: '更新延遲', unavailable: '暫無資料' };

export type BoardSummaryOptions = {
  now: number;
  /** "clock-only" for an airport whose boards never have dates. */
  timeBasis?: string | undefined;
  /** Used if the board does not name its source. */
  source: { label: string; url: string };
};

/** Summarizes an airport's flight board for display at the time `now`. */
export function summarizeBoard(
  state: ScheduleState | undefined,
  { now, timeBasis, source: fallback }: BoardSummaryOptions,
): BoardSummary {
  const payload = state?.payload;
  const freshness = scheduleFreshness(payload, state?.failed, now);
  const isUsable = freshness !== 'unavailable';
  const isFirstLoad = Boolean(state?.loading) && !payload;
  const rowsLackDates = lacksRowDates(payload) || timeBasis === 'clock-only';
  const isBoardDayKnown = !rowsLackDates || isTaichungBoard(payload);
  const { label, url } = scheduleSourceLink(payload, fallback);
  const source = { label, url: url || fallback.url };

  let todaysRows = isUsable ? selectTodaysRows(payload, now) : [];
  if (isBoardDayKnown) todaysRows = todaysRows.filter((row) => isShownInTodaysLists(row, now));

  const coversWholeDay = !rowsLackDates || (isTaichungBoard(payload) && payload.complete === true);
  function flightCountText(kind: ScheduleKind): string {
    if (!isUsable || !coversWholeDay) return '—';
    return String(todaysRows.filter((row) => flightKind(row) === kind).length);
  }

  let feedStatusText = FEED_STATUS_TEXTS[freshness];
  if (isFirstLoad) feedStatusText = '讀取中';
  else if (freshness === 'live' && source.label === TDX_NAME) feedStatusText = 'TDX 班表';
  else if (freshness === 'live' && rowsLackDates) feedStatusText = '表定時間';
  return {
    payload,
    freshness,
    isUsable,
    isFirstLoad,
    rowsLackDates,
    isBoardDayKnown,
    source,
    todaysRows,
    flightCountTexts: { departure: flightCountText('departure'), arrival: flightCountText('arrival') },
    feedStatusText,
  };
}

// ── One flight ──

export const displayedCode = (row: ScheduleRow): string => row.operating_code || row.code || '';

/** Identifies a flight in its list, so that its row is reused when the list is rendered again. */
export const rowKey = (row: ScheduleRow): string =>
  row.service_id || row.id || `${displayedCode(row)}|${scheduledTimeText(row)}`;

/** Lists the codeshare codes of the flight. Empty if there are none. */
export function codesharesMarkup(row: ScheduleRow): string {
  const codeshareCodes = flightCodes(row).filter((code) => code !== displayedCode(row));
  if (!codeshareCodes.length) return '';
  return `<span class="home-flight-codeshares">${escapeHtml(`聯營航班 ${codeshareCodes.join(' · ')}`)}</span>`;
}

/** Attributes for the button of a flight. A click on an element with them opens the details of that flight. */
export const flightButtonAttributes = (row: ScheduleRow, icao: string, payload: SchedulePayload | undefined): string =>
  currentRuntime()?.journeyFlightAttributes?.(row, icao, payload) ?? '';

/**
 * The expected or actual time of a flight on Taichung's board, shown beside the scheduled one. Without it, a flight
 * that left early would look as if it had not left yet.
 */
function changedTimeMarkup(row: ScheduleRow & Partial<OfficialDisplayRow>): string {
  const { scheduled_clock: scheduledTime, expected_or_actual_clock: latestTime } = row;
  if (isCancelledOrDiverted(row) || !isClockText(latestTime) || latestTime === scheduledTime) return '';
  return `<small>${isDoneAtThisAirport(row) ? '實際' : '預計'} ${latestTime}</small>`;
}

/** The date above the time of a flight. Empty if the flight is today or has no time. */
function dayMarkup(timeMs: number, now: number): string {
  const day = Number.isNaN(timeMs) ? '' : taipeiDayUnlessToday(timeMs, now);
  return day && `<small>${day}</small> `;
}

/** Time of a flight whose board gives only times of day: the scheduled time and, if different, the latest one. */
function scheduledTimeMarkup(row: ScheduleRow, now: number): string {
  const clock = escapeHtml(row.scheduled_clock || '未提供');
  return `<span>${dayMarkup(scheduledTimeMs(row), now)}${clock}${changedTimeMarkup(row)}</span>`;
}

function expectedTimeMarkup(row: ScheduleRow, now: number): string {
  const time = serviceEventTime(row);
  return `<time datetime="${escapeHtml(time)}">${dayMarkup(expectedTimeMs(row), now)}${formatClock(time)}</time>`;
}

export function serviceDateMarkup(row: ScheduleRow): string {
  const date = scheduledDateIfNotExpectedThen(row);
  return date && `<span class="home-flight-codeshares">服務日期 ${escapeHtml(date)}</span>`;
}

function carrierMarkup(row: ScheduleRow): string {
  const code = escapeHtml(displayedCode(row));
  const airline = airlineNameMarkup(row, chineseAirlineName);
  return `<span class="home-flight-carrier">${airlineTailBadge(row)}<span><b>${code}</b> · ${airline}</span></span>`;
}

const lineMarkup = (content: string): string => `<span class="home-flight-line">${content}</span>`;

export type FlightRowOptions = { icao: string; board: BoardSummary; now: number; withCodeshares: boolean };

/** A row of an airport's board: a button that opens the flight's details. */
export function flightRowMarkup(row: ScheduleRow, { icao, board, now, withCodeshares }: FlightRowOptions): string {
  const { payload, freshness, rowsLackDates } = board;
  const status = flightStatusMarkup(row, { payload, state: freshness }, now);
  const lines = [
    rowsLackDates ? scheduledTimeMarkup(row, now) : expectedTimeMarkup(row, now),
    lineMarkup(routePlaceMarkup(row) + status),
    lineMarkup(carrierMarkup(row)),
    withCodeshares ? codesharesMarkup(row) : '',
    serviceDateMarkup(row),
  ];
  const key = escapeHtml(`${icao}|${rowKey(row)}`);
  return `<button type="button" class="home-flight" ${flightButtonAttributes(row, icao, payload)} data-schedule="${key}">${lines.join('')}</button>`;
}

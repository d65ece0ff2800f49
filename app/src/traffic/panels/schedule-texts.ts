import { formatDayAndTime, isClockText, parseTaipeiTime } from '../../core/taipei-time';
import { escapeHtml } from '../../core/text';
import { isShownInTodaysLists, serviceEventTime, sortByExpectedTime } from '../../flights/flight-day';
import type { ScheduleFeed, SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import { pageNow } from '../../runtime/requests/page-clock';
import { isClockOnlySchedule } from '../feed/scene-schedule';

const NOT_PROVIDED = '未提供';

const scheduleFeedNames: Readonly<Record<string, string | undefined>> = {
  INTDEP: '國際線出發',
  INTARR: '國際線抵達',
  DOMDEP: '國內線出發',
  DOMARR: '國內線抵達',
};

const feedStatusWords: Readonly<Record<string, string | undefined>> = {
  live: '已更新',
  stale: '更新延遲',
  partial: '航班資訊更新中',
  unverified: '航班資訊更新中',
  unavailable: '班表更新失敗',
};

// ── Rows ──

/**
 * Returns the flights on today's list. Some schedules have no dates. For these, returns all undated flights, sorted by
 * time of day.
 */
export function scheduleRowsForToday(schedule: SchedulePayload | undefined, now: number): ScheduleRow[] {
  if (!schedule || schedule.status === 'unavailable' || !Array.isArray(schedule.services)) return [];
  if (isClockOnlySchedule(schedule)) {
    return schedule.services
      .filter((row) => !row.date && row.service_date_status === 'not_provided')
      .sort(
        (left, right) =>
          compareText(left.scheduled_clock, right.scheduled_clock) ||
          compareText(left.source_feed, right.source_feed) ||
          compareText(left.code, right.code),
      );
  }
  return sortByExpectedTime(schedule.services.filter((row) => isShownInTodaysLists(row, now * 1000)));
}

function compareText(left = '', right = ''): number {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}

/** Returns a text such as "international departures". Each of the four combinations has its own feed. */
export const routeClassLabel = ({ source_feed }: Pick<ScheduleRow, 'source_feed'>): string =>
  scheduleFeedNames[source_feed ?? ''] ?? '';

// ── Times ──

type ScheduleTimes = {
  scheduled: string;
  /** The actual time if there is one, or else the expected time. */
  estimated: string;
  /** Whether `estimated` is the actual time. */
  actual: boolean;
  /** Whether the schedule gives only times of day, without a date. */
  unknownDate: boolean;
};

export function scheduleTimesOf(row: ScheduleRow, schedule: SchedulePayload | undefined): ScheduleTimes {
  const isDateUnknown = isClockOnlySchedule(schedule) || row.service_date_status === 'not_provided';
  if (isDateUnknown) {
    return {
      scheduled: scheduleClockText(row.scheduled_clock),
      estimated: scheduleClockText(row.estimated_clock),
      actual: false,
      unknownDate: true,
    };
  }
  const actualOrExpectedTime = row.actual || row.estimated;
  return {
    scheduled: scheduleTimeText(row.scheduled),
    estimated: scheduleTimeText(actualOrExpectedTime),
    actual: Boolean(row.actual),
    unknownDate: false,
  };
}

export const scheduleClockText = (value: unknown): string => (isClockText(value) ? value : NOT_PROVIDED);

/** Returns the time of day, with the date if it is not today. */
export function scheduleTimeText(time: string | undefined): string {
  const seconds = parseTaipeiTime(time);
  return Number.isFinite(seconds) ? formatDayAndTime(seconds * 1000, pageNow()) : NOT_PROVIDED;
}

export function scheduleTimeCell(row: ScheduleRow, schedule: SchedulePayload | undefined): string {
  return `<span class="flight-state">${timeCellContent(row, scheduleTimesOf(row, schedule))}</span>`;
}

function timeCellContent(row: ScheduleRow, { scheduled, estimated, unknownDate }: ScheduleTimes): string {
  if (!unknownDate) return `${scheduleTimeText(serviceEventTime(row))}<small>${timeKindOf(row)}</small>`;
  const planned = scheduled === NOT_PROVIDED ? '' : `${scheduled}<small>表定</small>`;
  return estimated === NOT_PROVIDED ? planned : `${planned}<small>預計 ${estimated}</small>`;
}

function timeKindOf({ actual, estimated }: ScheduleRow): string {
  if (actual) return '實際';
  return estimated ? '預計' : '表訂';
}

// ── Source and age of the schedule ──

const ageText = ({ age_seconds }: Partial<ScheduleFeed> = {}): string =>
  typeof age_seconds === 'number' ? ` · ${Math.floor(age_seconds)} 秒前` : '';

export function scheduleCoverageNote(schedule: SchedulePayload | undefined): string {
  const hasDates = !isClockOnlySchedule(schedule);
  if (!schedule || hasDates) return '';
  const statusText = feedStatusWords[schedule.status ?? ''] ?? '來源連接中';
  const feeds = Array.isArray(schedule.feeds) ? schedule.feeds.map(feedItem).join('') : '';
  const list = feeds && `<ul>${feeds}</ul>`;
  return `<div class="schedule-coverage" role="note"><strong>航班資訊持續更新中 · ${statusText}</strong><p>以下依表定時間排列。</p>${list}</div>`;
}

function feedItem(entry: ScheduleFeed): string {
  const name = escapeHtml(scheduleFeedNames[entry.feed] ?? entry.feed);
  const statusText = feedStatusWords[entry.status] ?? '更新中';
  const failed = entry.last_attempt_ok === false ? '更新失敗；' : '';
  const rows = entry.status === 'unavailable' ? '請稍後更新' : `${failed}${escapeHtml(entry.rows ?? 0)} 筆航班`;
  return `<li><strong>${name}</strong>：${statusText}${ageText(entry)}<small>${rows}</small></li>`;
}

const updateFormat = new Intl.DateTimeFormat('zh-TW', {
  timeZone: 'Asia/Taipei',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
});

export function scheduleStatusLine(schedule: SchedulePayload | undefined, airportName: string): string {
  const fetchedAtS = parseTaipeiTime(schedule?.fetched_at);
  const updateText = Number.isFinite(fetchedAtS)
    ? `最後更新 ${updateFormat.format(fetchedAtS * 1000)}`
    : `${airportName}官方航班資訊`;
  return `${updateText} · ${schedule?.message || schedule?.coverage_note || '依機場公告更新'}`;
}

/** Returns the state of the feed from which a row of the schedule comes. */
export function feedOf(row: ScheduleRow, schedule: SchedulePayload | undefined): ScheduleFeed | undefined {
  const feeds = Array.isArray(schedule?.feeds) ? schedule.feeds : [];
  return feeds.find(({ feed }) => feed === row.source_feed);
}

export function feedStatusLine(row: ScheduleRow, schedule: SchedulePayload | undefined): string {
  const entry = feedOf(row, schedule);
  const statusText = feedStatusWords[entry?.status ?? schedule?.status ?? ''] ?? '更新中';
  return `${routeClassLabel(row) || '班表'}：${statusText}${ageText(entry)}`;
}

// ── Gates ──

export type GateDisplay = { value: string; label: string; display: string; compact: string; note: string };
type WithGate = { gate?: string; source_gate?: string; schedule_gate?: string };

/** Returns the gate of a schedule row or an aircraft, as texts for several purposes. */
export function gateDisplay({ gate, source_gate, schedule_gate }: WithGate): GateDisplay {
  const value = [gate, source_gate, schedule_gate].map((text) => text?.trim()).find(Boolean) ?? '';
  const label = '登機門';
  return value
    ? { value, label, display: `${value} 號`, compact: `${label} ${value}`, note: '' }
    : { value, label, display: '—', compact: '—', note: '登機門請以現場看板為準。' };
}

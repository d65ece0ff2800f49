import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import {
  feedStatusLine,
  gateDisplay,
  scheduleClockText,
  scheduleCoverageNote,
  scheduleRowsForToday,
  scheduleStatusLine,
  scheduleTimeCell,
} from './schedule-texts';

const NOW = Date.parse('2026-03-20T09:00:00+08:00') / 1000;
beforeEach(() => void vi.useFakeTimers({ now: NOW * 1000 }));
afterEach(() => void vi.useRealTimers());

const board = (services: ScheduleRow[], change: Partial<SchedulePayload> = {}): SchedulePayload => ({
  airport: 'RCTP',
  status: 'live',
  services,
  ...change,
});
const CLOCK_ONLY = { service_date_verified: false } as const;

test("lists today's flights by expected time, and none of an unavailable schedule", () => {
  const rows: ScheduleRow[] = [
    { code: 'CI1', date: '2026-03-20', scheduled: '2026-03-20T08:00', estimated: '2026-03-20T11:00' },
    { code: 'CI2', date: '2026-03-20', scheduled: '2026-03-20T10:00' },
    { code: 'CI3', date: '2026-03-19', scheduled: '2026-03-19T23:00' },
  ];
  const codes = (schedule: SchedulePayload) => scheduleRowsForToday(schedule, NOW).map(({ code }) => code);
  expect(codes(board(rows))).toEqual(['CI2', 'CI1']);
  expect(codes(board(rows, { status: 'unavailable' }))).toEqual([]);
  const undated = ['AE2', 'AE1'].map((code) => ({
    code,
    scheduled_clock: '07:00',
    service_date_status: 'not_provided',
  }));
  expect(codes(board([...rows, ...undated], CLOCK_ONLY))).toEqual(['AE1', 'AE2']);
});

test.each([
  ['07:05', '07:05'],
  ['7:05', '未提供'],
  ['24:00', '未提供'],
  [undefined, '未提供'],
])('the clock time %s is shown as %s', (value, text) => {
  expect(scheduleClockText(value)).toBe(text);
});

test.each<[string, ScheduleRow, Partial<SchedulePayload>, string]>([
  ['has left', { scheduled: '2026-03-20T08:00', actual: '2026-03-20T00:12Z' }, {}, '08:12<small>實際</small>'],
  ['is expected', { scheduled: '2026-03-20T08:00', estimated: '2026-03-20T08:30' }, {}, '08:30<small>預計</small>'],
  ['is planned', { scheduled: '2026-03-20T08:00' }, {}, '08:00<small>表訂</small>'],
  ['leaves tomorrow', { scheduled: '2026-03-21T00:05' }, {}, '3/21 00:05<small>表訂</small>'],
  [
    'has clocks only',
    { scheduled_clock: '08:00', estimated_clock: '08:10' },
    CLOCK_ONLY,
    '08:00<small>表定</small><small>預計 08:10</small>',
  ],
  ['has not even clocks', {}, CLOCK_ONLY, ''],
])('time cell of a flight that %s', (_case, row, change, content) => {
  expect(scheduleTimeCell(row, board([], change))).toBe(`<span class="flight-state">${content}</span>`);
});

test('if the schedule has no dates, its note shows the escaped status of each feed', () => {
  const feeds = [
    { feed: 'DOMDEP', status: 'stale', age_seconds: 12.7, last_attempt_ok: false, rows: 8 },
    { feed: '<b>', status: 'unavailable' },
  ];
  const schedule = board([], { ...CLOCK_ONLY, status: 'stale', feeds });
  const note = scheduleCoverageNote(schedule);
  expect(note).toContain('<strong>航班資訊持續更新中 · 更新延遲</strong>');
  expect(note).toContain('<strong>國內線出發</strong>：更新延遲 · 12 秒前<small>更新失敗；8 筆航班</small>');
  expect(note).toContain('<strong>&lt;b&gt;</strong>：班表更新失敗<small>請稍後更新</small>');
  expect(scheduleCoverageNote(board([], { feeds }))).toBe('');
  expect(feedStatusLine({ source_feed: 'DOMDEP' }, schedule)).toBe('國內線出發：更新延遲 · 12 秒前');
  expect(feedStatusLine({}, schedule)).toBe('班表：更新延遲');
});

test('the status line says when the schedule was fetched, in Taipei time', () => {
  const schedule = board([], { fetched_at: '2026-03-19T16:05:09Z', coverage_note: '含貨運' });
  expect(scheduleStatusLine(schedule, '桃園機場')).toMatch(/^最後更新 03\/20\s00:05:09 · 含貨運$/);
  expect(scheduleStatusLine(undefined, '桃園機場')).toBe('桃園機場官方航班資訊 · 依機場公告更新');
});

test('shows the first gate that is not empty', () => {
  expect(gateDisplay({ gate: '  ', schedule_gate: ' A5 ' })).toMatchObject({
    display: 'A5 號',
    compact: '登機門 A5',
    note: '',
  });
  expect(gateDisplay({})).toMatchObject({ value: '', display: '—', note: '登機門請以現場看板為準。' });
});

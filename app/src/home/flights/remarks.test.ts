// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { boardingStage, isBoardingClosed } from '../../flights/remarks';
import { readScheduleRow } from '../../flights/schedule-reader';
import { flightDetailMarkup } from '../../journeys/detail/markup';
import { flightRowMarkup, summarizeBoard } from './rows';

const NOW = Date.parse('2026-11-10T11:17:00+08:00');
const at = (clock: string) => `2026-11-10T${clock}:00+08:00`;
beforeEach(() => void vi.useFakeTimers({ now: NOW }));
afterEach(() => void vi.useRealTimers());

const LATE = { scheduled: at('11:00'), estimated: at('11:40') };
const GONE = { completed: true, actual: at('11:03') };
const ARRIVAL = { kind: 'arrival' };
type Boarding = 'final' | 'boarding' | 'closed' | undefined;

/** Every remark in the boards of the four airports, and how the pages show it. */
test.each<[string, object, string, string, Boarding, string?]>([
  // Taoyuan
  ['準時ON TIME', {}, '準時', 'on-time', undefined],
  ['準時ON TIME', LATE, '準時', 'on-time', undefined, '預計 11:40 出發'],
  ['時間更改SCHEDULE CHANGE', LATE, '時間更改', 'unknown', undefined, '預計 11:40 出發'],
  ['時間更改SCHEDULE CHANGE', { ...LATE, ...ARRIVAL }, '時間更改', 'unknown', undefined, '預計 11:40 抵達'],
  ['出發DEPARTED', GONE, '已起飛', 'completed', 'closed'],
  ['出發DEPARTED', {}, '已起飛', 'completed', 'closed'],
  ['已到ARRIVED', { ...GONE, ...ARRIVAL }, '已抵達', 'completed', 'closed'],
  ['已到ARRIVED', ARRIVAL, '已抵達', 'completed', 'closed'],
  ['取消CANCELLED', { cancelled: true }, '取消', 'cancelled', 'closed'],
  // Songshan, Kaohsiung and Taichung
  ['準時', {}, '準時', 'on-time', undefined],
  ['報到', {}, '報到', 'unknown', undefined],
  ['檢查', {}, '檢查', 'unknown', undefined],
  ['登機', {}, '登機', 'boarding', 'boarding'],
  ['登機', GONE, '已起飛', 'completed', 'closed'],
  ['出發', GONE, '已起飛', 'completed', 'closed'],
  ['出發', {}, '已起飛', 'completed', 'closed'],
  ['已飛', GONE, '已起飛', 'completed', 'closed'],
  ['延誤', {}, '延誤', 'delayed', undefined],
  ['延誤', LATE, '延誤', 'delayed', undefined, '預計 11:40 出發'],
  ['延誤', { scheduled: at('11:00'), actual: at('11:40') }, '延誤', 'delayed', undefined, '預計 11:40 出發'],
  ['取消', { cancelled: true }, '取消', 'cancelled', 'closed'],
  [
    '提早',
    { ...ARRIVAL, scheduled: at('12:10'), estimated: at('11:50') },
    '提早',
    'unknown',
    undefined,
    '預計 11:50 抵達',
  ],
  ['抵達', { ...GONE, ...ARRIVAL }, '已抵達', 'completed', 'closed'],
  ['抵達', ARRIVAL, '已抵達', 'completed', 'closed'],
  // Other remarks that have occurred
  ['出發', ARRIVAL, '出發', 'unknown', 'closed'], // has left the other airport
  ['預計抵達 11:50', ARRIVAL, '預計抵達 11:50', 'unknown', undefined],
  ['最後召集FINAL CALL', {}, '最後召集', 'boarding', 'final'],
  ['登機結束BOARDING CLOSED', {}, '登機結束', 'closed', 'closed'],
  ['Check-in closed', {}, '報到截止', 'unknown', undefined],
])('shows the remark "%s" of %o as "%s"', (remark, fields, words, state, boarding, newTime) => {
  const given = { airport: 'RCSS', kind: 'departure', code: 'AE367', date: '2026-11-10', scheduled: at('11:00') };
  const row = readScheduleRow({ ...given, remark, ...fields })!;
  const payload = {
    airport: 'RCSS',
    status: 'live' as const,
    fetched_at: new Date(NOW).toISOString(),
    services: [row],
  };
  const board = summarizeBoard(
    { payload, failed: false, loading: false },
    { now: NOW, source: { label: '', url: '' } },
  );
  const item = { flight: { ...row, airport: 'RCSS' }, fetched_at: payload.fetched_at, verified: true };
  const context = { airports: {}, fromFlights: false, sceneAvailable: false, notifications: true };
  const pages = [
    flightRowMarkup(row, { icao: 'RCSS', board, now: NOW, withCodeshares: false }),
    flightDetailMarkup({ ...item, trackingSupported: true }, context),
  ];
  const read = pages.map((markup) => {
    document.body.innerHTML = markup;
    const pill = document.querySelector<HTMLElement>('.flight-status-pill')!;
    return [pill.textContent, pill.dataset['flightStatus']];
  });
  expect(read).toEqual(pages.map(() => [words, state]));
  expect(document.querySelector('.app-flight-new-time')?.textContent).toBe(newTime);
  expect(isBoardingClosed(row) ? 'closed' : boardingStage(row.remark)).toBe(boarding);
});

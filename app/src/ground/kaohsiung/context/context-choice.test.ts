// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { demoRunwayMovement, pickLiveDemoService } from '../../../aircraft/motion/runway/demonstration';
import { parseTaipeiTime } from '../../../core/taipei-time';
import type { SchedulePayload, ScheduleRow } from '../../../flights/schedule-payload';
import { apronEstimateRows } from '../../../traffic/stands/apron-estimate-rows';
import { pickContextDepartures } from './context-choice';

const DATE = '2026-12-30';
const at = (clock: string) => parseTaipeiTime(`${DATE}T${clock}:00`);
const row = (code: string, clock: string, more: ScheduleRow = {}): ScheduleRow => ({
  airport: 'RCKH',
  kind: 'departure',
  date: DATE,
  code,
  airline_icao: 'CAL',
  model: 'A320',
  scheduled: `${DATE}T${clock}:00`,
  scheduled_clock: clock,
  ...more,
});
const board = (clock: string, services: ScheduleRow[], more: Partial<SchedulePayload> = {}): SchedulePayload => ({
  airport: 'RCKH',
  status: 'live',
  service_date_verified: true,
  fetched_at: `${DATE}T${clock}:00`,
  services,
  ...more,
});

afterEach(() => vi.unstubAllEnvs());

test('late in the evening, a flight of this morning is not shown, but one that is delayed until after midnight is', () => {
  const rows = [
    row('CI1', '00:10'),
    row('CI2', '23:40', { estimated: '2026-12-31T00:20:00', estimated_clock: '00:20' }),
    row('CI3', '00:05', { scheduled: undefined }), // a time without a date
    row('CI4', '23:55'),
    row('CI5', '24:00'),
    row('CI6', '23:20'),
  ];
  const chosen = pickContextDepartures(board('23:50', rows), at('23:50'), [{ callsign: 'CAL 4' }]);
  expect(chosen.map(({ row, delta }) => `${row?.code} ${delta}`)).toEqual(['CI3 15', 'CI2 30']);
});

test.each(['Asia/Taipei', 'America/Los_Angeles'])(
  'the estimates do not depend on the time zone of the device: %s',
  (zone) => {
    vi.stubEnv('TZ', zone);
    const arrival = (code: string, clock: string) =>
      row(code, clock, { kind: 'arrival', completed: true, actual: `${DATE}T${clock}:00` });
    const rows = [
      row('CI1', '10:51'),
      row('CI2', '09:56'),
      row('CI12', '10:10'),
      arrival('CI3', '09:45'),
      arrival('CI4', '09:46'),
    ];
    const codes = (schedule: SchedulePayload) =>
      apronEstimateRows(schedule, 'RCKH', at('10:00'), [{ callsign: 'CAL012' }]).map(({ code }) => code);
    expect(codes(board('10:00', rows))).toEqual(['CI4', 'CI2']);
    expect(codes(board('09:54', rows))).toEqual([]);
    expect(codes(board('10:00', rows, { status: 'stale' }))).toEqual([]);
  },
);

test.each<[string | undefined, Partial<SchedulePayload>, string?]>([
  ['CI2', {}],
  ['CI1', {}, 'CAL2'],
  [undefined, { service_date_verified: false }],
  [undefined, { status: 'stale' }],
  [undefined, { fetched_at: `${DATE}T09:54:59` }],
])('a runway demo uses %s from the board %j', (code, change, callsign) => {
  const schedule = board(
    '10:00',
    [row('CI1', '09:50'), row('CI2', '10:05'), row('CI3', '10:01', { completed: true })],
    change,
  );
  expect(pickLiveDemoService(schedule, 'departure', at('10:00'), [{ callsign }])?.code).toBe(code);
});

test.each([
  ['arrival', 0, -1940, 125.8, false],
  ['arrival', 67.7, 1460, 0, true],
  ['departure', 32, 1237.6, 0, false],
  ['departure', 73, 4255.2, 241.4, true],
] as const)('a runway demo of a %s after %d s', (kind, time, x, height, finished) => {
  const points: [number, number][] = [
    [0, 0],
    [3000, 0],
  ];
  const pose = demoRunwayMovement({ points, thresholds: [{ ref: '09', point: [160, 0] }] }, kind, time);
  expect(pose).toMatchObject({ position: [expect.closeTo(x, 1), expect.closeTo(height, 1), 0], finished });
});

/*
 * Checks how a board of official flights becomes simulated traffic: which rows are played and at
 * what clock time, which aircraft type stands for a flight, how fast it taxies and when its
 * propellers turn. The flight tests build boards around one fixed noon and hand over the current
 * time as an argument, so they need no fake clock. The schedule test does need one, because it
 * watches requests that are repeated by timers.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { OfficialDisplayRow } from '../../flights/schedule-payload';
import { boardOf, boardRow, DATE, unixTimeAt } from '../taichung-page.fixture';
import { chooseSimulationEquipment } from './equipment';
import type { FlightPlan } from './flight-plans';
import { activityFlights, timetableFlights } from './flights';
import { measurePath } from './measured-path';
import { createSimulationScheduleContext } from './schedule-context';
import { buildSimulatedAircraft, drawSimulatedAircraft } from './simulated-aircraft';
import { createSimulationState, PHASE, resetState } from './simulation-state';
import { taxiState } from './taxi';

const NOON = unixTimeAt('12:00:00');
afterEach(() => void vi.useRealTimers());

/**
 * A landed flight is played only with these two fields. The cases "landed" and "landed at an
 * unverified time" differ in nothing else, and 03:55 UTC is 11:55 on the airport's clock.
 */
const verified = { source: 'tdx', service_date_verified: true };

test.each<[string, Partial<OfficialDisplayRow>, string | undefined]>([
  ['on time', {}, '12:00 scheduled'],
  ['with blanks in its code', { flight_display: 'ae 761', expected_or_actual_clock: '12:10' }, '12:10 estimated'],
  ['delayed to a time in its status', { status_display: '延誤 預計 12:40' }, '12:40 estimated'],
  ['delayed without a time', { status_display: '延誤' }, undefined],
  ['landed', { ...verified, status_display: '已到', actual: `${DATE}T03:55:00Z` }, '11:55 reported'],
  ['landed at an unverified time', { status_display: '已到', actual: `${DATE}T03:55:00Z` }, undefined],
  ['departed', { direction: 'departure', status_display: '已飛', expected_or_actual_clock: '11:55' }, undefined],
  ['cancelled', { status_display: 'Cancelled' }, undefined],
  ['diverted', { status_display: '轉降 DIVERTED' }, undefined],
  ['of another day', { service_date: '2026-03-19' }, undefined],
])('a flight %s', (_, changes, played) => {
  const row = boardRow(changes);
  // The board holds the same row twice, so the single expected entry also shows that duplicates
  // are merged.
  const flights = activityFlights(boardOf([row, row], NOON), NOON);
  expect(flights.map((flight) => `${flight.code} ${flight.scene_clock} ${flight.scene_time_basis}`)).toEqual(
    played ? [`AE761 ${played}`] : [],
  );
});

test('only a recent board of today is simulated; without `replay`, only flights that are due soon', () => {
  const played = (age: number, changes = {}) =>
    activityFlights(boardOf([boardRow()], NOON - age, changes), NOON).length;
  // Ages are in seconds. A board is accepted up to 1800 s old, even if marked stale, and refused
  // at 1801 s. One dated 31 s ahead of the current time is refused, too.
  expect([played(1800, { status: 'stale' }), played(1801), played(-31)]).toEqual([1, 0, 0]);
  // The board is only 120 s old here, but the current time is 00:01 of the next day, so the change
  // of date alone rules it out.
  expect(activityFlights(boardOf([boardRow()], unixTimeAt('23:59:00')), unixTimeAt('23:59:00') + 120)).toEqual([]);

  // Around 12:00 the window reaches from 15 minutes before to 90 minutes after, both ends
  // included: 11:44 and 13:31 each miss it by one minute.
  const rows = ['11:44', '11:45', '13:30', '13:31'].map((scheduled_clock) => boardRow({ scheduled_clock }));
  expect(timetableFlights(boardOf(rows, NOON), NOON).map((flight) => flight.scheduled_clock)).toEqual([
    '11:45',
    '13:30',
  ]);
});

test.each([
  [{ models: ['A321', 'A320', '?'] }, 'A321', '航班列示機型'],
  [{ models: ['A320', 'A20N'], route_type: 'domestic' }, 'AT76', '國內線'],
  [{ source: 'tdx', code: 'AE1857' }, 'Unknown', 'TDX'],
  [{ code: 'AE1857', aliases: ['AE1857'] }, 'B738', '機隊代表'],
  [{ code: 'AE1857', aliases: ['AE1857', 'CI9857'] }, 'Unknown', '中性輪廓'],
])('%o is shown as %s', (row, model, basis) => {
  // The cast lets each case give only the fields that matter to it. The basis is compared by a
  // fragment, so the rest of its wording may change.
  expect(chooseSimulationEquipment(row as never)).toEqual({ model, basis: expect.stringContaining(basis) });
});

test('an aircraft taxies at 6 m/s on a straight, and in a bend as slowly as its yaw rate requires', () => {
  const straight = measurePath([
    [0, 0],
    [600, 0],
  ]);
  // Speeds come in km/h, hence the division by 3.6. After 10 s the aircraft is still accelerating,
  // and an infinite time stands for the end of the path, where it has stopped.
  expect([10, 50, Infinity].map((t) => taxiState(straight, t).speed / 3.6)).toEqual(
    [3.5, 6, 0].map((ms) => expect.closeTo(ms, 1)),
  );
  // An arc of 3 radians with a radius of 25 m, in steps of 0.25 m. At 1.07 m/s the aircraft turns
  // by 1.07 / 25 = 0.043 radians per second, about 2.5 degrees.
  const bend = measurePath(
    Array.from({ length: 301 }, (_, step) => [25 * Math.cos(step / 100), 25 * Math.sin(step / 100)]),
  );
  expect(taxiState(bend, 30).speed / 3.6).toBeCloseTo(1.07, 1);
});

test('propellers turn while the aircraft waits at the runway, and stop at its stand', () => {
  const plan = { flight: { direction: 'departure' }, equipment: { model: 'AT76' } } as FlightPlan;
  const model = buildSimulatedAircraft(plan);
  const frame = { dt: 0.1, time: 0, night: false, areLightsEnabled: true };
  const turnIn = (phase: string) => {
    const state = resetState(createSimulationState(), 0, 0, 0, phase);
    const aircraft = { plan, model, elapsed: 0, state } as Parameters<typeof drawSimulatedAircraft>[0];
    // 100 frames of 0.1 s give the propellers 10 s to reach the speed of their phase.
    for (let i = 0; i < 100; i++) drawSimulatedAircraft(aircraft, frame);
    return model.userData.propellerState!.angularSpeed > 1;
  };
  // The phases share one model, so their order matters: the parked run begins with propellers that
  // the hold run left turning, and must bring them to rest.
  expect([PHASE.waiting, PHASE.hold, PHASE.parked].map(turnIn)).toEqual([false, true, false]);
});

test('a loading schedule is requested again every 2 s, but only four times; good rows outlast failures', async () => {
  vi.useFakeTimers({ now: 0 });
  let answer: object | 'hangs' = boardOf([], NOON, { status: 'loading' });
  const asked: number[] = [];
  const schedule = createSimulationScheduleContext({
    doc: new EventTarget() as Document,
    events: new EventTarget(),
    fetcher: (_, init) => {
      asked.push(Date.now() / 1000);
      if (answer !== 'hangs') return Promise.resolve({ ok: true, json: async () => answer } as Response);
      // This promise settles only if the request is aborted through its signal.
      return new Promise((_, reject) => init?.signal?.addEventListener('abort', reject));
    },
  });
  await vi.advanceTimersByTimeAsync(70_000);
  // The first request and four repeats come 2 s apart. After that the next one waits 60 s,
  // although the answer still says loading.
  expect(asked).toEqual([0, 2, 4, 6, 8, 68]);

  async function after(next: typeof answer) {
    answer = next;
    schedule.refresh();
    await vi.advanceTimersByTimeAsync(13_000);
    return `${schedule.snapshot()?.status} ${schedule.snapshot()?.rows.length}`;
  }
  const good = boardOf([boardRow()], NOON);
  expect([await after(good), await after('hangs')]).toEqual(['live 1', 'live 1']);
  // An unavailable board without rows does not wipe out the row already known. It only turns the
  // status to stale, until a good answer restores it.
  expect([await after({ ...good, rows: [], status: 'unavailable' }), await after(good)]).toEqual(['stale 1', 'live 1']);
  // An answer for another airport counts as a failure as well, so the old row stays.
  expect(await after({ ...good, rows: [], airport: 'RCTP' })).toBe('stale 1');
  schedule.dispose();
  expect(vi.getTimerCount()).toBe(0);
});

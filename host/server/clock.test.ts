/*
 * Checks what new settings do to a running clock, with a real time that the test controls, and
 * which dates are rejected.
 */
import { expect, test } from 'vitest';
import { createHostSimulation, type SimulationSettings } from './clock';

const MINUTE_MS = 60_000;
const start: SimulationSettings = { hour: 10.5, date: '2026-12-30', speed: 2 };

// The clock starts at 10:30, and 20 real minutes at speed 2 add 40, hence 11:10. Weather and sound
// keep that time; a new hour, date or speed restarts the clock.
test.each<[change: string, SimulationSettings, taipeiTime: string]>([
  ['another weather', { ...start, weather: 'rain' }, '2026-12-30T11:10'],
  ['another sound', { ...start, sound: 'live' }, '2026-12-30T11:10'],
  ['another hour', { ...start, hour: 6 }, '2026-12-30T06:00'],
  ['another date', { ...start, date: '2027-01-02' }, '2027-01-02T10:30'],
  ['nothing but the real time', {}, '2026-12-29T03:20'],
])('after 20 minutes at double speed, %s', (_, next, taipeiTime) => {
  let real = Date.parse('2026-12-29T03:00:00+08:00');
  const simulation = createHostSimulation(start, () => real);
  real += 20 * MINUTE_MS;
  simulation.set(next);
  // `toISOString` prints UTC, so 8 hours are added to make it show Taipei's time.
  expect(new Date(simulation.now() + 8 * 60 * MINUTE_MS).toISOString()).toContain(taipeiTime);
});

test.each(['2026-02-30', '2026-13-01', '2026-2-3', 'tomorrow', ''])('%j is not a valid date', (date) => {
  expect(() => createHostSimulation({ date })).toThrow('a date is one such as 2028-01-01');
});

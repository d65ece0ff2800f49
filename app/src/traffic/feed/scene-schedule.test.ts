import { afterEach, expect, test, vi } from 'vitest';
import { createSceneSchedule, isClockOnlySchedule } from './scene-schedule';

const CAPABILITIES = { schedule: true, scheduleTimeBasis: 'dated', airportName: '桃園機場' } as const;
const LIVE = { airport: 'RCTP', status: 'live', service_date_verified: true, services: [{ code: 'CI1' }] };

afterEach(() => void vi.restoreAllMocks());

test('after a failed request the schedule says that it is unavailable, and lists nothing', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const answers = [Response.json(LIVE), new Response(null, { status: 503 }), Response.json('no schedule')];
  const fetcher = vi.fn(async () => answers.shift()!);
  const onChange = vi.fn();
  const inForeground = vi.fn(() => true);
  const schedule = createSceneSchedule({ icao: 'RCTP', capabilities: CAPABILITIES, onChange, fetcher, inForeground });
  expect(schedule.current()).toBeUndefined();

  await Promise.all([schedule.poll(), schedule.poll()]); // one at a time
  expect(fetcher).toHaveBeenCalledTimes(1);
  expect(fetcher).toHaveBeenCalledWith('/api/schedule?airport=RCTP&view=scene', { cache: 'no-store' });
  expect(schedule.current()).toEqual(LIVE);

  const unavailable = { status: 'unavailable', message: '桃園機場官方航班資料暫無法更新', services: [] };
  for (let failure = 0; failure < 2; failure += 1) {
    await schedule.poll();
    expect(schedule.current()).toMatchObject({ ...unavailable, service_date_verified: true });
  }
  inForeground.mockReturnValue(false);
  await schedule.poll();
  expect(onChange).toHaveBeenCalledTimes(3);
});

test('a board of bare clocks is never used to identify a flight or to call for boarding', async () => {
  const schedule = createSceneSchedule({
    icao: 'RCTP',
    capabilities: { ...CAPABILITIES, scheduleTimeBasis: 'clock-only' },
    onChange() {},
    fetcher: async () => Response.json(LIVE),
    inForeground: () => true,
  });
  expect(schedule.current()).toMatchObject({ status: 'loading', services: [] });
  await schedule.poll();
  expect(schedule.current()).toMatchObject({ status: 'live', identity_eligible: false, boarding_eligible: false });
  expect(isClockOnlySchedule(schedule.current())).toBe(true);
});

// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { isClockOnlySchedule, startSceneSchedule } from './scene-schedule';

const NOON = Date.parse('2026-12-23T12:00:00+08:00') / 1000;
const CAPABILITIES = { schedule: true, scheduleTimeBasis: 'dated', airportName: '桃園機場' } as const;
const LIVE = {
  airport: 'RCTP',
  status: 'live',
  fetched_at: '2026-12-23T11:59:50+08:00',
  service_date_verified: true,
  services: [{ code: 'CI1' }],
};
const UNAVAILABLE = { status: 'unavailable', message: '桃園機場官方航班資料暫無法更新', services: [] };

afterEach(() => void vi.restoreAllMocks());

test('after failures the last schedule stays, with a message, until it is too old; then it is unavailable', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  let now = NOON;
  const answers = [
    Response.json(LIVE),
    new Response(null, { status: 503 }),
    Response.json({}),
    Response.json({ ...LIVE, status: 'unavailable', services: [] }),
    Response.json('no schedule'),
    Response.json(LIVE),
  ];
  const onChange = vi.fn();
  const fetcher = async () => answers.shift()!;
  const schedule = startSceneSchedule({ icao: 'RCTP', capabilities: CAPABILITIES, now: () => now, onChange, fetcher });
  expect(schedule.current()).toBeUndefined();
  await schedule.refresh();
  expect(schedule.current()).toEqual(LIVE);
  for (let failure = 0; failure < 3; failure += 1) {
    await schedule.refresh();
    expect(schedule.current()).toEqual({ ...LIVE, message: UNAVAILABLE.message });
  }
  expect(onChange).toHaveBeenCalledTimes(2);
  now += 3600;
  await schedule.refresh();
  expect(schedule.current()).toMatchObject({ ...UNAVAILABLE, service_date_verified: true });
  await schedule.refresh();
  expect(schedule.current()).toEqual(LIVE);
  schedule.dispose();
});

test('a schedule whose times have no dates is not used to identify flights or to announce boarding', async () => {
  const schedule = startSceneSchedule({
    icao: 'RCTP',
    capabilities: { ...CAPABILITIES, scheduleTimeBasis: 'clock-only' },
    now: () => NOON,
    onChange() {},
    fetcher: async () => Response.json(LIVE),
  });
  expect(schedule.current()).toMatchObject({ status: 'loading', services: [] });
  await schedule.refresh();
  expect(schedule.current()).toMatchObject({ status: 'live', identity_eligible: false, boarding_eligible: false });
  expect(isClockOnlySchedule(schedule.current())).toBe(true);
  schedule.dispose();
});

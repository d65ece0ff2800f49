/*
 * Turns one observed train into a station's countdown texts and into the rows that trigger sounds.
 * Both tables vary the same base estimate by time, station or single fields.
 */
import { expect, test } from 'vitest';
import { buildStationSoundRows, formatNextTrains, listNextTrains, type TaipeiArrivalEstimate } from './next-trains';

/**
 * Stands at BR12 from 1000 to 1040, then runs 60 s and is due at BR13 at 1100.
 */
const estimate = (more: Partial<TaipeiArrivalEstimate> = {}): TaipeiArrivalEstimate => ({
  id: 'one',
  station: 'BR12',
  station_name: '',
  next_station: 'BR13',
  next_station_name: '',
  direction: 'S',
  destination: '<南港>',
  observed_at: 1000,
  expires_at: 1200,
  stop_seconds: 40,
  run_seconds: 60,
  estimated_arrival_at: 1100,
  ...more,
});
/**
 * Both share a line and destination, so only the earlier arrival, 1100, is listed.
 */
const arrivals = {
  estimates: [estimate({ estimated_arrival_at: 1150 }), estimate()],
  regional_estimates: [],
};

// At 1039 the 61 s left round up to 2 minutes. At 1040 they are exactly 1.
test.each([
  ['BR12', 1030, ['停站中']],
  ['BR12', 1041, []],
  ['BR13', 1039, ['2 分鐘後到']],
  ['BR13', 1040, ['1 分鐘後到']],
  ['BR13', 1101, ['停站中']],
  ['BR13', 1200, []],
])('the next trains at transfer station %s, at second %i, read %j', (code, now, countdowns) => {
  const fresh = { ...arrivals, observed_at: now };
  const markup = formatNextTrains(listNextTrains(fresh, { id: 'X', transfer_codes: [code] }, now), now);
  expect([...markup.matchAll(/<strong>(.*?)</g)].map(([, text]) => text)).toEqual(countdowns);
  expect(markup).toContain(countdowns.length ? '&lt;南港&gt;' : '暫無到站時間');
});

test.each<[Partial<TaipeiArrivalEstimate>, string, unknown[]]>([
  [{}, 'BR12', [{ events: ['doors'], departure: 1040 }]],
  [{}, 'BR13', []],
  [{ line: 'R' }, 'BR13', [{ events: ['arrival'], arrival: 1100 }]],
  [{ stop_seconds: 121 }, 'BR12', []],
])('an estimate with %j triggers at %s the sounds %j', (more, station, rows) => {
  // `toMatchObject` also compares array lengths, so an empty list demands that no row is built.
  expect(buildStationSoundRows([estimate(more)], station, 1010)).toMatchObject(rows);
});

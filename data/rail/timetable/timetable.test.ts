/*
 * Checks the timetables built from the recorded times, without mocks. The first test covers the
 * calendar rules that choose a kind of day. The next two examine the trips of whole days, for
 * physically possible runs and for agreement with the published departures. The last goes through
 * real dates and moments, so it also covers the overlap of service days after midnight.
 */
import { expect, test } from 'vitest';
import { midnightOf } from '../../../host/world/taipei';
import { dayKindByKaohsiungRule, dayKindByTaipeiRule } from '../calendar';
import { RAIL_SYSTEMS } from '../network';
import { publishedTimes } from './published';
import { runsBetween, tripsOnDate, tripsOnDayKind } from './timetable';
import { RUNNING, runLengthM } from './trip';

test.each([
  ['2026-12-23', 'weekday', 'weekday'],
  ['2026-12-24', 'weekday', 'before_holiday'],
  ['2026-12-25', 'sunday', 'saturday'], // Constitution Day, a Friday
  ['2026-12-26', 'saturday', 'saturday'],
  ['2026-12-27', 'sunday', 'sunday'],
  ['2025-02-08', 'weekday', 'before_holiday'], // a working Saturday
  ['2040-10-10', 'weekday', 'weekday'], // beyond the official calendar
])('%s is a %s in Taipei and a %s in Kaohsiung', (date, taipei, kaohsiung) => {
  expect([dayKindByTaipeiRule(date), dayKindByKaohsiungRule(date)]).toEqual([taipei, kaohsiung]);
});

test.each(RAIL_SYSTEMS)(
  'no train of %s goes back in time, is too fast, or passes a stop without stopping',
  (system) => {
    for (const day of ['weekday', 'before_holiday', 'saturday', 'sunday'] as const) {
      const trips = tripsOnDayKind(system, day);
      // Ids must be unique within a day, because a run's id adds only the date to them.
      expect(new Set(trips.map(({ id }) => id)).size).toBe(trips.length);
      const faults = trips.flatMap(({ id, pattern, stops }) =>
        stops.flatMap(({ station, arrival, departure }, at) => {
          const before = stops[at - 1];
          // Metres per second times 3.6 is km/h: 1200 m in 60 s is 72. A run of zero or negative
          // duration gives Infinity or a negative number, and both fail the range below. The first
          // stop has no run to check.
          const kmh = before && (3.6 * runLengthM(pattern, before.station, station)) / (arrival - before.departure);
          const isSound = departure - arrival >= 20 && (!before || (kmh > 0 && kmh <= RUNNING[system].topKmh));
          // Faults are collected as text, so a failure lists each bad stop instead of ending at
          // the first.
          return isSound ? [] : [`${id} at ${station}`];
        }),
      );
      expect(faults).toEqual([]);
    }
  },
);

test.each(['weekday', 'sunday'] as const)(
  "on a %s, the Airport MRT's trips include every published departure exactly once",
  (day) => {
    const published = publishedTimes()
      .stationTimes.filter(({ days }) => days.includes(day))
      .flatMap(({ station, direction, service, minutes }) =>
        minutes.map((minute) => `${station} ${direction} ${service} ${minute}`),
      );
    const trips = tripsOnDayKind('TYMC', day);
    // The final stop is left out, because it has no published departure. Seconds are rounded down
    // to the published minute.
    const chained = trips.flatMap(({ direction, service, stops }) =>
      stops
        .slice(0, -1)
        .map(({ station, departure }) => `${station} ${direction} ${service} ${Math.floor(departure / 60)}`),
    );
    // Sorting makes the order irrelevant but keeps duplicates, so a departure used twice or left
    // out fails.
    expect(chained.sort()).toEqual(published.sort());
    // A trip that was chained wrongly would end between these stations.
    expect(new Set(trips.map(({ stops }) => stops.at(-1)?.station))).toEqual(
      new Set(['A1', 'A12', 'A13', 'A21', 'A22'].map((code) => `TYMC:${code}`)),
    );
  },
);

test.each(['2026-12-25', '2028-01-01', '2040-06-06'])(
  'the metros run throughout %s until after midnight, but not at night',
  (date) => {
    for (const system of ['TYMC', 'TRTC', 'KRTC'] as const) {
      // 1/6 of an hour is 00:10, when the trains still running belong to the service day before.
      const running = (hours: number) => runsBetween(system, midnightOf(date) + hours * 3600).length;
      expect(tripsOnDate(system, date).length).toBeGreaterThan(280);
      expect([running(1 / 6) > 0, running(3), running(12) > 10]).toEqual([true, 0, true]);
    }
  },
);

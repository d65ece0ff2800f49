import { expect, test } from 'vitest';
import { nearestPointOnPolyline } from '../../../app/src/core/plan';
import { readMetroReport } from '../../../app/src/transit/kit/airport-line/read-report';
import { isTrainReportValid, timetableSegment } from '../../../app/src/transit/kit/airport-line/report';
import { estimateTrainPosition } from '../../../app/src/transit/kit/airport-line/train-estimate';
import { createTrackPath } from '../../../app/src/transit/kit/track-path';
import { projectorOf } from '../../../data/frames';
import { kaohsiungTimetable } from '../../../data/rail/scene/kaohsiung-timetable';
import { taoyuanMetroNetwork } from '../../../data/rail/scene/taoyuan';
import { departuresAt } from '../../../data/rail/timetable/timetable';
import { clockTextAt, DAY, HOUR, midnightOf } from '../../world/taipei';
import { ask, at, SUNDAY, WEDNESDAY } from '../ask.fixture';
import { createAirportMrtResponse } from './airport-mrt';
import { createBusResponse } from './buses';
import { coachLinesOf, coachPositionAt, coachRunsAtAirportBetween } from './coach-runs';
import { createRailwayResponse } from './railways';
import { createTaipeiMetroResponse } from './taipei-metro';

const clocksOf = (times: readonly number[]) => times.toSorted((left, right) => left - right).map(clockTextAt);

test.each([
  [WEDNESDAY, 'weekday'],
  [SUNDAY, 'sunday'],
])('on %s all four scenes show the departures of the same timetable', (date, kind) => {
  const [from, to] = [at('10:00', date), at('10:59', date)];
  const timetable = (station: string) => clocksOf(departuresAt(station, from, to).map(({ departure }) => departure));
  const inTheHour = (times: number[]) => clocksOf(times.filter((time) => time >= from && time <= to));

  const polls = Array.from({ length: 240 }, (_, count) => from + count * 15 - 60);
  const terminal1 = new Map(
    polls.flatMap((seconds) =>
      createAirportMrtResponse(seconds).arrivals.A12.map((row) => [row.trip_id, row.departure] as const),
    ),
  );
  expect(inTheHour([...terminal1.values()])).toEqual(timetable('TYMC:A12'));
  expect(timetable('TYMC:A12')).toEqual(expect.arrayContaining(['10:12', '10:27', '10:42', '10:57']));

  const songshan = new Map(
    polls
      .flatMap((seconds) => createTaipeiMetroResponse(seconds).estimates)
      .filter(({ station }) => station === 'BR13')
      .map(({ id, observed_at, stop_seconds }) => [id, observed_at + stop_seconds]),
  );
  expect(inTheHour([...songshan.values()])).toEqual(timetable('TRTC:BR13'));

  const { schedules, offsets } = kaohsiungTimetable();
  const kaohsiung = schedules.R[kind].departures.flatMap((minutes, direction) =>
    minutes.map((minute) => midnightOf(date) + minute * 60 + Number(offsets.R[direction].at(direction ? -2 : 1))),
  );
  expect(inTheHour(kaohsiung)).toEqual(timetable('KRTC:R4'));

  const highSpeed = inTheHour(
    createRailwayResponse('RCTP', 'THSR-桃園', from).departures.map(({ expected }) => expected),
  );
  expect(highSpeed).toEqual(timetable('THSR:1020'));
  expect(highSpeed).toEqual(['10:10', '10:11', '10:20', '10:20', '10:34', '10:38', '10:43']);
});

test('for a whole day, every train of the Airport MRT keeps its id and never moves backwards', () => {
  const paths = new Map(taoyuanMetroNetwork().tracks.map((track) => [track.id, createTrackPath(track)]));
  const last = new Map<string, number>();
  const faults: string[] = [];
  for (let seconds = at('04:00'); seconds < at('04:00') + DAY; seconds += 60) {
    const report = readMetroReport(createAirportMrtResponse(seconds));
    const nextPoll = seconds + 30;
    for (const train of report.trains) {
      const running = timetableSegment(train, nextPoll);
      const path = paths.get(train.direction);
      if (!running || !path) continue;
      const metres =
        Number(estimateTrainPosition(running, path, nextPoll)?.distance) * (train.direction === 'S' ? 1 : -1);
      const moved = metres - (last.get(train.id) ?? metres);
      if (!(moved >= 0 && moved < 1900) || !isTrainReportValid(train, report, nextPoll, seconds)) faults.push(train.id);
      last.set(train.id, metres);
    }
  }
  expect(faults).toEqual([]);
  expect(last.size).toBe(301);
});

test("each of Taipei's trains has one estimate, which is valid until the next poll", () => {
  let before = new Map<string, { observed_at: number }>();
  for (let seconds = at('07:00'); seconds < at('09:00'); seconds += 30) {
    const { estimates, regional_estimates } = createTaipeiMetroResponse(seconds);
    const all = [...estimates, ...regional_estimates];
    const faults = all.filter(
      ({ id, observed_at, expires_at }) =>
        observed_at > seconds || expires_at < seconds + 45 || observed_at < (before.get(id)?.observed_at ?? 0),
    );
    before = new Map(all.map((estimate) => [estimate.id, estimate]));
    expect([faults, before.size, new Set(all.map(({ line }) => line)).size]).toEqual([[], all.length, 5]);
  }
});

test.each([
  ['RCSS', 'TRA-松山', '基隆', '新竹'],
  ['RCKH', 'TRA-鳳山', '新左營', '潮州'],
  ['RCMQ', 'TRA-沙鹿', '大甲', '彰化'],
] as const)('at %s, trains leave %s northbound for %s and southbound for %s', (icao, station, north, south) => {
  const rows = [6, 9, 12, 15, 18].flatMap(
    (hour) => createRailwayResponse(icao, station, at('00:00') + hour * HOUR).departures,
  );
  const directionsTo = (name: string) => [
    ...new Set(rows.filter((row) => row.destination === name).map((row) => row.direction)),
  ];
  expect([directionsTo(north), directionsTo(south)]).toEqual([[0], [1]]);
});

test.each(['RCTP', 'RCSS', 'RCKH', 'RCMQ'] as const)(
  "%s's coaches stay on their paths, and there are few at night",
  (icao) => {
    const project = projectorOf(icao);
    const shapeOf = (id: string, direction: number) =>
      coachLinesOf(icao).find(({ busLine }) => busLine.id === id && busLine.direction === direction)?.shape.points ??
      [];
    const seen = Array.from({ length: 24 }, () => new Set<string>());
    for (let passed = 0; passed < DAY; passed += 190) {
      const seconds = at('00:00') + passed;
      const { vehicles } = createBusResponse(icao, seconds).realtime;
      const faults = vehicles.filter(
        ({ subroute_uid, direction, longitude, latitude, observed_at, speed_kmh }) =>
          nearestPointOnPolyline(shapeOf(subroute_uid, direction), project([longitude, latitude])).distance > 12 ||
          !(observed_at <= seconds && observed_at >= seconds - 30 && speed_kmh <= 40),
      );
      expect(faults).toEqual([]);
      expect(new Set(vehicles.map(({ id }) => id)).size).toBe(Math.min(vehicles.length, 40));
      for (const { id } of vehicles) seen[Math.floor(passed / HOUR)].add(id);
    }
    expect(seen[3].size).toBeLessThan(seen[12].size / 3);
  },
);

test('a coach drives without a jump, and stands at its stop at the announced time', () => {
  const now = at('10:00');
  const { stops, realtime } = createBusResponse('RCTP', now);
  const [report] = realtime.services.filter(({ stop_name, route }) => stop_name === stops[0].name && route === '1819');
  const [drive] = coachLinesOf('RCTP').filter(
    ({ busLine }) => busLine.id === report.subroute_uid && busLine.direction === report.direction,
  );
  const due = now + report.estimated_seconds + 1;
  const [run] = coachRunsAtAirportBetween(drive, due - 600, due + 60);
  const { longitude, latitude } = stops[0].coordinate;
  const [x, z] = projectorOf('RCTP')([longitude, latitude]);
  const standing = coachPositionAt(run, due);
  expect(standing?.speedMps).toBe(0);
  expect(Math.hypot(Number(standing?.point[0]) - x, Number(standing?.point[1]) - z)).toBeLessThan(80);

  const alongs = Array.from(
    { length: 2400 },
    (_, second) => coachPositionAt(run, due - 1200 + second)?.distanceM ?? [],
  ).flat();
  const moves = alongs.slice(1).map((along, index) => along - alongs[index]);
  expect([Math.min(...moves) > -1e-6, Math.max(...moves) < 9]).toEqual([true, true]);
});

test('every response says that it is simulated, and is the same within a second', async () => {
  const requests: [string, Record<string, string>][] = [
    ['metro', {}],
    ['metro', { airport: 'TSA' }],
    ['metro', { airport: 'RCKH' }],
    ['bus', { airport: 'RCMQ' }],
    ['transit/national-rail', { airport: 'RCKH', station: 'THSR-左營' }],
    ['transit/catalog', { airport: 'RCKH' }],
    ['transit/plan', { airport: 'RCSS', mode: 'to', origin: 'TRTC:R28', destination: 'TRTC:BR13' }],
  ];
  for (const [path, query] of requests) {
    const answer = await ask(path, query, at('10:00'));
    expect(JSON.stringify(answer.json), path).toContain('桌面主機');
    expect(await ask(path, query, at('10:00') + 0.9)).toEqual(answer);
  }
});

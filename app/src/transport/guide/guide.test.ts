// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { SOURCE_CARDS } from '../../home/more/data-source-cards';
import type { JourneyFlightItem } from '../../journeys/journey-state';
import { NOW, parsed } from '../../journeys/transit/transit.fixture';
import { resolvePlanningTime } from '../page/planning-time';
import { createOpeningState } from '../page/state';
import {
  findGuideMethod,
  liveTerminalId,
  transportAirports,
  transportAirportsForFlight,
  transportChoiceSummary,
  transportLocation,
  transportModeForFlight,
  transportPlaces,
} from './access-guide';
import { transportItemMarkup } from './item-markup';
import { parkingLabel, roadNavigationURL } from './road';
import { roadRouteMarkup } from './road-markup';

/**
 * `ageS` is the age of the schedule in seconds, and a negative value puts the fetch after `NOW`.
 * Fields in `flight` replace the default airport, and those in `more` replace fields of the item
 * around it.
 */
const flightItem = (flight: object, ageS = 0, more = {}): JourneyFlightItem => ({
  flight: { airport: 'RCTP', ...flight },
  fetched_at: new Date(NOW - ageS * 1000).toISOString(),
  verified: true,
  ...more,
});
/**
 * `more` is spread last, so a case names only the fields that matter to it.
 */
const stateAt = (airport: string, more = {}) => ({
  ...createOpeningState(null, { airport, inputMode: 'manual' }, false),
  ...more,
});

test('has advice for every means of transport at every terminal, and links to official pages', () => {
  const items = Object.values(transportAirports).flatMap(({ items }) => items);
  // `filter(Boolean)` drops the missing `location` and `fee_note` values. Otherwise several
  // `undefined` entries would count as repeated advice.
  const advice = items.flatMap(({ points, location, locations = {}, places = [], fee_note }) =>
    [...points, location, ...Object.values(locations), ...places.map((place) => place.location), fee_note].filter(
      Boolean,
    ),
  );
  // A set keeps one copy of equal texts, so its size falls below the list's as soon as a text is
  // used twice, even at different airports.
  expect(new Set(advice).size).toBe(advice.length);
  for (const { terminals, items } of Object.values(transportAirports))
    for (const { id } of terminals)
      for (const item of items) {
        // The terminal is known here, so the answer must not ask the user to confirm it first.
        // Each item thus needs a text for this id or one for all terminals.
        expect(transportLocation(item, id)).not.toContain('請先確認航廈');
        expect(transportPlaces(item, id).length > 0).toBe(item.id === 'drive');
        for (const { url } of [item.source, ...(item.extra_sources ?? [])])
          expect(url).toMatch(/^https:\/\/[\w.-]+\.(?:tw|taipei|com)\//);
      }
});

test('gives the same review date in the guide and on the page of sources', () => {
  // `0?` takes the leading zero out of month and day, so "05" is compared as "5". The bus is used
  // because its details contain the card with the date, whereas those of the metro are empty.
  const [, ...day] = /指南核對 (\d+)-0?(\d+)-0?(\d+)/.exec(
    transportItemMarkup(stateAt('RCMQ'), findGuideMethod('RCMQ', 'bus')!),
  )!;
  expect(SOURCE_CARDS[0]!.paragraphs[0]).toContain(`${day[0]} 年 ${day[1]} 月 ${day[2]} 日核對`);
});

test("offers a flight's airports, and takes its terminal only from a recent schedule", () => {
  // The lower case and the trailing space are deliberate: "t2 " must still give the id T2.
  const terminal = (ageS: number, more = {}) =>
    liveTerminalId(flightItem({ terminal: 't2 ' }, ageS, more), 'RCTP', NOW);
  // A schedule counts for 1800 seconds and no longer. One from 60 seconds in the future is
  // accepted, one from 120 seconds isn't, and a stale payload is refused even at age 0.
  expect([
    terminal(1800),
    terminal(1801),
    terminal(-60),
    terminal(-120),
    terminal(0, { payloadStatus: 'stale' }),
  ]).toEqual(['T2', '', 'T2', '', '']);
  // The second and third flights keep the default airport RCTP. NRT and RCQC aren't in the guide
  // and drop out, and a cargo flight offers no airport at all.
  const flights = [{ airport: 'RCSS', other: 'KHH' }, { other: 'NRT' }, { is_cargo: true }, { airport: 'RCQC' }];
  expect(flights.map((flight) => transportAirportsForFlight(flightItem(flight)))).toEqual([
    ['RCSS', 'RCKH'],
    ['RCTP'],
    [],
    [],
  ]);
  const choice = { airport: 'RCTP', entry: 'drive', terminal: 'T2', place: 'P1', mode: 'pickup' } as const;
  // The first summary shows a pickup as travel to the airport. The second choice names rail and
  // T2, neither of which exists at RCMQ, so the user is told to choose again.
  expect([choice, { ...choice, airport: 'RCMQ', entry: 'rail' }].map(transportChoiceSummary)).toEqual([
    'TPE · 第二航廈 · 前往機場 · 自行開車與停車',
    '安排資料已變更，請重新選擇',
  ]);
});

test.each([
  ['drive', { terminal: 'T1' }, '桃園國際機場 第一航廈 出境大廳'],
  ['drive', { terminal: 'T2', drivePurpose: '', place: 'P4' }, '桃園國際機場 第二航廈 P4 停車場'],
  ['drive', { terminal: 'T2', drivePurpose: 'parking', place: 'P1' }, null],
  ['drive', { terminal: 'T1', item: flightItem({ kind: 'arrival' }) }, '桃園國際機場 第一航廈 入境大廳'],
  ['taxi', { terminal: '' }, null],
  ['taxi', { terminal: 'T1', mode: 'from' }, '台北&101'],
])('opens the navigation by %s with the right destination (%#)', (entry, choices, destination) => {
  // The typed destination has spaces around it and an "&" inside. The spaces must go, and the "&"
  // must be encoded, or "101" would become a parameter of its own.
  const url = roadNavigationURL(stateAt('RCTP', choices), findGuideMethod('RCTP', entry)!, ' 台北&101 ');
  // Compares the pairs as a list, so an extra parameter or another order fails too. Where no
  // destination is expected, the URL itself must be null.
  expect(url && [...new URL(url).searchParams]).toEqual(
    destination && Object.entries({ api: '1', destination, travelmode: 'driving', dir_action: 'navigate' }),
  );
});

test('shows free parking spaces only from a recent, verified count, and at most 200 steps of a route', () => {
  const label = (lot: object) =>
    parkingLabel(
      { airport: 'RCTP', lots: { P1: { verified: true, available: 7, updatedAt: NOW, ...lot } } },
      'P1',
      NOW,
      'RCTP',
    );
  // The limit is 300 seconds or slightly more, since a count that is 301 seconds old gives no
  // label. Half a space and an unverified count give none either.
  expect([{}, { updatedAt: NOW - 301_000 }, { available: 3.5 }, { verified: false }].map(label)).toEqual([
    '剩餘7',
    '',
    '',
    '',
  ]);
  // Ten of the 250 steps are blank, which leaves 240. Getting 200 rows shows that blank steps are
  // removed before the list is cut; the other way round, 190 would remain.
  const steps = Array.from({ length: 250 }, (_, index) => ({
    instructions: index < 10 ? ' ' : '右轉',
    distance: 999.6,
  }));
  const rows = parsed(roadRouteMarkup({ status: 'ready', steps })).querySelectorAll('.app-road-route-step');
  expect([rows.length, rows[0]!.textContent]).toEqual([200, '1右轉1000 公尺']);
});

test.each([
  ['a passenger who has landed leaves the airport', 'arrival', 'self', 'from'],
  ['a user who meets a passenger travels to the airport', 'arrival', 'pickup', 'to'],
  ['a user who drops off a passenger travels to the airport', 'departure', 'pickup', 'to'],
] as const)('%s', (_, kind, role, mode) => {
  const item = flightItem({ kind }, 0, { t: { role } });
  expect(transportModeForFlight(item, 'RCTP')).toBe(mode);
});

// Travel to the airport aims at three hours before the flight: 13:20 gives 10:20, and 01:30 gives
// 22:30 on the day before. Travel from it starts an hour after, so 09:00 gives 10:00. A typed time
// counts only with `manualTravelTime`, and an impossible day with 24:00 falls back to 10:05 on the
// current day.
test.each([
  [{ item: flightItem({ scheduled: '2026-03-09T13:20:00' }) }, '2026-03-09 10:20 arrive false'],
  [{ item: flightItem({ scheduled: '2026-03-09T13:21:00' }), bufferMinutes: 45 }, '2026-03-09 10:21 arrive true'],
  [{ item: flightItem({ scheduled: '2026-03-09T01:30:00' }), travelTime: '09:00' }, '2026-03-08 22:30 arrive true'],
  [{ item: flightItem({ scheduled: '2026-03-09T09:00:00' }), mode: 'from' }, '2026-03-09 10:00 depart false'],
  [{ manualTravelTime: true, travelDate: '2026-02-30', travelTime: '24:00' }, '2026-03-09 10:05 depart false'],
  [{ manualTravelTime: true, travelDate: '2026-03-10', travelTime: '10:05' }, '2026-03-10 10:05 depart true'],
])('works out the planning time (%#)', (choices, expected) => {
  const { date, clock, timeMode, referenceOnly } = resolvePlanningTime(stateAt('RCTP', choices), NOW);
  expect([date, clock, timeMode, referenceOnly].join(' ')).toBe(expected);
});

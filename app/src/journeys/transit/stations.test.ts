/*
 * Checks the small functions behind the transit and trips pages: distances, coordinates, the age
 * of departure times, directions of travel, terminal names and times of day. The cases sit mostly
 * on the limits, with a value just inside and one just outside. Times are fixed or passed in, so
 * the results don't depend on the clock of the machine.
 */
import { expect, test } from 'vitest';
import { haversineMeters, isRouteEndpoint, isValidCoordinate } from '../../flights/geo-helpers';
import { terminalDisplayName } from '../../flights/terminal-facts';
import { tripsHeroPhase } from '../pages/trips-hero';
import { isTimingStale } from './responses';
import { isStationId, patternsFromStation } from './stations';

const at = (latitude: number, longitude: number) => ({ latitude, longitude });

test('measures distances on the globe, also to its other side', () => {
  expect(haversineMeters(at(25, 121), at(25, 121))).toBe(0);
  // The second point is the antipode of the first, so the distance is half the circumference of a
  // sphere with a radius of 6,371 km.
  expect(haversineMeters(at(25, 121), at(-25, -59))).toBeCloseTo(Math.PI * 6_371_000);
  expect(haversineMeters(at(0, 0), at(1, 0))).toBeCloseTo((Math.PI * 6_371_000) / 180);
});

test('distinguishes valid positions from those in Taiwan', () => {
  // Latitude 85.06 exists on the globe but is refused, while longitude -180 is still accepted.
  expect([at(85.06, 0), at(0, -180), at(0, Number.NaN), undefined].map(isValidCoordinate)).toEqual([
    false,
    true,
    false,
    false,
  ]);
  expect([at(25, 121.5), at(35, 139)].map(isRouteEndpoint)).toEqual([true, false]);
});

test('recognises outdated departure times', () => {
  const now = 1_000_000_000_000;
  const stream = (until: number, source_status: string) => ({
    streams: { timing: { fresh_until: now / 1000 + until, source_status } },
  });
  // `fresh_until` equal to `now` is already stale. An unusable status is stale even with a current
  // server time, since the timing entry decides alone when present. Without it, a server time may
  // lie 180 seconds behind or 60 ahead, and one second more makes it stale.
  expect([
    isTimingStale(stream(1, 'live'), undefined, now),
    isTimingStale(stream(0, 'live'), undefined, now),
    isTimingStale(stream(99, 'estimated'), now / 1000, now),
    ...[-180, -181, 60, 61].map((offset) => isTimingStale({}, now / 1000 + offset, now)),
    isTimingStale({}, 'soon', now),
  ]).toEqual([false, true, true, false, true, false, true, true]);
});

test('offers a service only in its own direction', () => {
  const patterns = [
    { id: 'out', stations: ['A', 'B', 'C'] },
    { id: 'back', stations: ['C', 'B', 'A'] },
    { id: 'nowhere', stations: [] },
  ];
  const ids = (station: string, alighting?: string) =>
    patternsFromStation({ patterns }, station, alighting).map((found) => `${found.id} to ${found.alighting}`);
  // From C, the pattern `out` is left out because C is its last station and nothing follows. From
  // B both directions are offered until an alighting station rules one out.
  expect([ids('B'), ids('B', 'C'), ids('C')]).toEqual([['out to C', 'back to A'], ['out to C'], ['back to A']]);
});

test.each([
  ['T2', '第2航廈'],
  [' 1 ', '第1航廈'],
  ['INT', '國際線航廈'],
  ['T3', 'T3'],
  [undefined, '航廈尚未公告'],
])('calls the terminal %s %s', (terminal, name) => {
  expect(terminalDisplayName({ terminal })).toBe(name);
});

test("recognises station ids, and chooses the light of the trips' picture", () => {
  // TRA is not among the accepted prefixes, and a prefix needs at least one character after it.
  expect(['TYMC:A12', 'TRA:1000', 'TYMC:', 5].map(isStationId)).toEqual([true, false, false, false]);
  // The offset in the date string fixes these clocks to Taipei time. The picture changes at 06:00,
  // 16:00 and 18:00 sharp.
  const clocks = ['05:59', '06:00', '15:59', '16:00', '17:59', '18:00'];
  expect(clocks.map((clock) => tripsHeroPhase(new Date(`2026-03-09T${clock}+08:00`)))).toEqual([
    'night',
    'day',
    'day',
    'sunset',
    'sunset',
    'night',
  ]);
});

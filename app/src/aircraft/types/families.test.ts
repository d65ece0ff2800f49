/*
 * Checks how designators are sorted into families, which flight records count as domestic, and how
 * the two combine when a designator is chosen for drawing. The first two tests call the family
 * lookup directly, and the last shows that a recognised type outranks the route.
 */
import { expect, test } from 'vitest';
import {
  type AircraftFamily,
  aircraftFamilyOf,
  type FlightRecord,
  isDomesticFlight,
  resolveAircraftType,
} from './families';

/**
 * Samples sit near the borders between rules. A321-271 becomes A321271 and its 7 selects A320neo,
 * while the 3 in A321-231 leaves it to the A320 prefix. B38MX fails the whole-text rule for B38M
 * and falls through to 737. En dashes are not stripped, so the last sample stays Unknown.
 */
const DESIGNATORS: Partial<Record<AircraftFamily, string[]>> = {
  737: ['737-800', 'B738', '737MAX', 'B38MX', 'B732'],
  B37M: ['B37M', '737 MAX 7'],
  B38M: ['737-8', '737 MAX 8', 'b38m', '7378MAX'],
  B38M200: ['737-8200', 'B737MAX8200', '738200'],
  B39M: ['737-9', 'B39M'],
  B3XM: ['737-10', 'B3XM', '737 MAX 10'],
  B738BCF: ['737-800BCF', '738F'],
  747: ['B744', '747-400', 'B74S'],
  B748: ['747-8', '747-8i', 'B748'],
  B748F: ['747-8F'],
  B744F: ['747-400F', 'B744F'],
  B744LCF: ['BLCF', 'Dreamlifter'],
  777: ['B77W', 'B77L', '777-300ER'],
  B77F: ['777F', 'B77F'],
  A320: ['a320', 'A321-211', 'A321-231', 'A320-232', 'A320-200', 'A319N', 'A\u00a0321', 'A\u3000318'],
  A320neo: ['A21N', 'A321neo', 'A321-271', 'A320-251N', 'A321-252'],
  A330: ['A333', 'A330-300'],
  A330neo: ['A339', 'A330-900'],
  A340: ['A340-300'],
  A346: ['A340-600', 'A345'],
  A350: ['A35K', 'A359'],
  BelugaXL: ['A330-743L', 'A337'],
  BelugaST: ['A300-600ST'],
  ATR72: ['ATR 72-600', 'AT75', 'AT76'],
  DHC6: ['Twin Otter', 'DHC-6-400'],
  C130: ['C-130H', 'L100'],
  Unknown: ['A310', 'E170', 'E75L', 'AT45', 'GLEX', 'DHC-6-300', '', '🛩️', 'A320'.split('').join('–')],
};

test.each(Object.entries(DESIGNATORS))('the designators of %s', (family, designators) => {
  // The designator stands in both arrays so that a failure shows which sample broke.
  for (const designator of designators)
    expect([designator, aircraftFamilyOf(designator)]).toEqual([designator, family]);
});

test('assigns everything but known designators to the family "Unknown"', () => {
  // An object without a prototype cannot be converted to a string, so the type check must come
  // before the conversion.
  for (const value of [undefined, null, {}, Object.create(null), Symbol('A320')])
    expect(aircraftFamilyOf(value)).toBe('Unknown');
});

// The last two rows hold conflicting evidence: one international mark, even in a nested record,
// outweighs domestic ones.
test.each<[boolean, FlightRecord | null]>([
  [false, null],
  [false, {}],
  [true, { route_type: 'domestic' }],
  [true, { matchedService: { terminal: 'DOM' } }],
  [true, { matchedRows: [null, { domestic: true }] }],
  [false, { route_type: 'domestic', matchedRows: [{ terminal: 'INT' }] }],
  [false, { domestic: true, board_match: { route_type: 'international' } }],
])('domestic is %s for %j', (domestic, flight) => {
  expect(isDomesticFlight(flight)).toBe(domestic);
});

test('draws a domestic flight of unknown type as an ATR 72-600', () => {
  const domestic = { route_type: 'domestic' };
  // A recognised designator comes back as written, not normalised.
  expect(resolveAircraftType('a321 neo', domestic)).toBe('a321 neo');
  expect(resolveAircraftType('ZZZZ', domestic)).toBe('AT76');
  expect(resolveAircraftType('ZZZZ', { route_type: 'international' })).toBe('ZZZZ');
  expect(resolveAircraftType('', null)).toBe('Unknown');
});

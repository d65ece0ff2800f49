/*
 * Checks how gate references are normalised and which stands two airports offer a flight. `stand`
 * builds a domestic stand with a bridge, which a test changes field by field, and `refs` reduces
 * the result to names, so each expectation covers the order as well as the choice.
 */
import { expect, test } from 'vitest';
import type { AirportSceneData, SceneFeature } from '../../../scene/contracts/scene-data';
import { compatibleStandsFor, normalizeGateRef } from './stand-candidates';

// Zeros go only where a digit follows them, so "A00" keeps its last zero and "0" stays whole.
test.each([
  [' a05 ', 'A5'],
  ['007', '7'],
  ['A00', 'A0'],
  ['0', '0'],
  [12, '12'],
  [undefined, ''],
])('gate reference %s', (value, expected) => {
  expect(normalizeGateRef(value)).toBe(expected);
});

const stand = (ref: string, change: Partial<SceneFeature> = {}): SceneFeature => ({
  id: `STAND-${ref}`,
  kind: 'stand',
  ref,
  center: [0, 0],
  route_types: ['domestic'],
  boarding_type: 'bridge',
  ...change,
});
const refs = (data: unknown, row: object, preferred?: string) =>
  compatibleStandsFor(data as AirportSceneData, row, preferred).map(({ ref }) => ref);

test('Songshan: the stands of the gate and the route, turboprops where they can be towed', () => {
  const features = [
    stand('10'),
    stand('9'),
    stand('12'),
    stand('2', { boarding_type: 'remote' }),
    stand('3A', { boarding_type: 'remote' }),
    stand('5', { route_types: ['international'] }),
    { id: 'GATE-3', kind: 'gate', ref: '3', center: [0, 0], candidate_stands: ['12', '9'] },
    { id: 'GATE-4', kind: 'gate', ref: '4', center: [0, 0], candidate_stands: [] },
  ];
  const data = { meta: { icao: 'RCSS' }, features, bridges: [] };
  // "04" finds gate 4, whose empty candidate list excludes nothing. Remote stands follow those
  // with a bridge, among which 9 comes last.
  expect(refs(data, { terminal: 'T2', gate: '04' })).toEqual(['10', '12', '9', '2', '3A']);
  // After the preferred 2, the turboprop stands 3A and 12 share a rank, so their names decide,
  // with 3 before 12.
  expect(refs(data, { terminal: 'T2', models: ['AT76'] }, '2')).toEqual(['2', '3A', '12', '10', '9']);
  expect(refs(data, { terminal: 'T2', lounge: '3' })).toEqual(['12', '9']);
  expect(refs(data, { terminal: 'T2', parking_stand: '10' }, '9')).toEqual(['10']);
  expect(refs(data, { route_type: 'international' })).toEqual(['5']);
  // Without a list for the long 787, no stand is offered, not even 5, which suits the route.
  expect(refs(data, { route_type: 'international', model: 'B78X' })).toEqual([]);
  const long = { ...data, stand_compatibility: { long_787: ['5'] } };
  expect(refs(long, { route_type: 'international', model: 'B78X' })).toEqual(['5']);
  expect(refs(data, {})).toEqual([]);
  expect(refs({ ...data, meta: { icao: 'RCTP' } }, { terminal: 'T2' })).toEqual([]);
});

test('Kaohsiung: stands large enough, of the flight’s own terminal and with a bridge first', () => {
  const features = [
    stand('12', { max_aircraft: 'A321NEO', center: [500, 0] }),
    stand('D4', { max_aircraft: 'A321', route_types: undefined }),
    stand('31', { max_aircraft: 'B777-300ER', route_types: ['international'], center: [100, 0] }),
    stand('22', { max_aircraft: 'A333', route_types: ['international'], center: [900, 0] }),
    stand('40', { max_aircraft: 'hangar', route_types: ['international'] }),
  ];
  // Only the last point counts as the bridge's end: it is 20 m from stand 31, but 80 m from D4.
  const bridges = [
    {
      id: 'B',
      gate_id: 'G',
      points: [
        [50, 0],
        [80, 0],
      ],
    },
  ];
  const data = { meta: { icao: 'RCKH' }, features, bridges };
  // Stands of the other route type are moved back, not removed. D4 has no route types and counts
  // as domestic by its name.
  expect(refs(data, { route_type: 'international', model: 'A321' })).toEqual(['31', '22', '12', 'D4']);
  expect(refs(data, { route_type: 'domestic', models: ['A321'] })).toEqual(['12', 'D4', '31', '22']);
  expect(refs(data, { other: '東京', model: 'B77W' })).toEqual(['31']);
  expect(refs(data, { model: 'A321' })).toEqual([]);
  expect(refs(data, { route_type: 'domestic', model: '???' })).toEqual([]);
});

/*
 * Checks the house planner on one straight 400 m street, with one mapped building beside it, and
 * the street narrowing against that same building. The first test runs the planner once and reads
 * kinds, height, coverage and street clearance from its result.
 */
import { expect, test } from 'vitest';
import { type PlanPoint, pointInPolygon } from '../../app/src/core/plan';
import type { Address } from '../lib/city-map';
import { bufferLine, intersect } from '../lib/plan';
import { planHouses } from './houses';
import { fitStreetsBetweenHouses } from './street-room';

const STREET: PlanPoint[] = [
  [0, 0],
  [400, 0],
];
const MAPPED: PlanPoint[] = [
  [300, 6],
  [330, 6],
  [330, 25],
  [300, 25],
];

test('turns a row of house numbers into one terrace behind its street, numbers on high floors into a block of flats, and adds nothing at mapped houses', () => {
  const terrace = (z: number): Address[] => [20, 24.5, 29, 33.5, 38].map((x) => ({ point: [x, z] }));
  // Points in a row are 4.5 m apart, so they merge, while 14 m across the street keeps the rows
  // separate. The last address lies 1 m from the mapped outline and is dropped.
  const addresses = [...terrace(5), ...terrace(-9), { point: [150, 14], floors: 12 }, { point: [310, 5] }] as Address[];
  const houses = planHouses({
    addresses,
    streets: [STREET],
    obstacles: [
      { points: STREET, clearance: 3, closed: false },
      { points: MAPPED, clearance: 1, closed: true },
    ],
  });

  expect(houses.map(({ tags }) => tags?.building)).toEqual(['apartments', 'house', 'house']);
  // 12 floors × 3.3 m; tall addresses are placed first, hence index 0.
  expect(houses[0].height).toBeCloseTo(39.6);
  for (const { point } of addresses.slice(0, -1))
    expect(houses.some(({ points }) => pointInPolygon(points, ...point))).toBe(true);
  for (const { points } of houses) expect(intersect([[points]], bufferLine(STREET, 6))).toEqual([]);
});

test('a street that was narrowed between houses keeps its usual width for the lamps', () => {
  const streets = [14, 12].map((width) => ({ points: STREET, width }));
  const narrowed = { points: STREET, width: 13, usualWidth: 14 };
  expect(fitStreetsBetweenHouses(streets, [{ points: MAPPED }])).toEqual([narrowed, streets[1]]);
});

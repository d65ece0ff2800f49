import { expect, test } from 'vitest';
import type { PlanPoint } from '../../app/src/scene/contracts/scene-data';
import { intersect, ringArea, widenLine } from '../lib/plan';
import { placeHouses, type Street } from './houses';

const STREETS: Street[] = [
  {
    kind: 'residential',
    width: 6,
    points: [
      [0, 0],
      [400, 20],
    ],
  },
  {
    kind: 'residential',
    width: 6,
    points: [
      [0, 60],
      [400, 80],
    ],
  },
  {
    kind: 'residential',
    width: 6,
    points: [
      [200, -120],
      [210, 200],
    ],
  },
  {
    kind: 'motorway',
    width: 12,
    points: [
      [0, -60],
      [400, -60],
    ],
  },
];
const POND: PlanPoint[] = [
  [300, 20],
  [360, 20],
  [360, 50],
  [300, 50],
];

test('houses line the streets without standing on a road, a pond or each other, alike on every run', () => {
  const plan = {
    streets: STREETS,
    obstacles: [
      ...STREETS.map(({ points, width }) => ({ points, clearance: width / 2, closed: false })),
      { points: POND, clearance: 0, closed: true },
    ],
    landAt: ([x]: PlanPoint) => (x < 60 ? 'wood' : 'residential'),
  };
  const houses = placeHouses(plan);

  expect(houses.length).toBeGreaterThan(20);
  expect(placeHouses(plan)).toEqual(houses);
  const blocked = [...STREETS.map(({ points, width }) => widenLine(points, width)), [[POND]]];
  houses.forEach((house, index) => {
    const others = houses.slice(index + 1).map(({ points }) => [[points]]);
    for (const area of [...blocked, ...others]) expect(intersect([[house.points]], area)).toEqual([]);
    expect(Math.abs(ringArea(house.points))).toBeGreaterThan(60);
    expect(house.height).toBeGreaterThan(5);
    expect(house.tags).toMatchObject({ source: 'illustrative' });
    expect(house.center[0]).toBeGreaterThan(40); // the wood stays a wood
  });
});

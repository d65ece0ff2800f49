import { expect, test } from 'vitest';
import { aircraftFootprint, type Footprint } from '../../placement/footprints';
import { EASTWARD_BEARING, groundReport, observed } from '../flight-reports.fixture';
import {
  createGroundOccupancy,
  groundCorridorFootprint,
  inflateFootprint,
  isAboutToTouch,
  type TrackedGround,
} from './occupancy';

const at = (x: number): Footprint => aircraftFootprint('A321', [x, 0], [1, 0]);
const meet = (one: Footprint, other: Footprint) =>
  one.bounds.minX < other.bounds.maxX && one.bounds.maxX > other.bounds.minX;

function createGround() {
  const tracked: TrackedGround[] = [];
  const occupancy = createGroundOccupancy({
    clear: (layout, others) => others.every((other) => !meet(layout, other)),
    clock: () => 100,
    protect: inflateFootprint,
  });
  const untrack = occupancy.track('aircraft', () => tracked);
  return { occupancy, tracked, untrack };
}

test('an aircraft does not block itself, and hidden, invalid or repeated entries do not count', () => {
  const { occupancy, tracked, untrack } = createGround();
  const layout = at(0);
  const broken = { ...at(50), bounds: { minX: Number.NaN, maxX: 1, minZ: 0, maxZ: 1 } };
  tracked.push(
    { owner: 'flight:a', layout },
    { owner: 'flight:b', layout: at(50), active: false },
    { owner: 'flight:b', layout: broken },
  );
  occupancy.track('again', () => [{ owner: 'flight:a', layout }]);
  expect(occupancy.blockers('flight:a')).toEqual([]);
  expect(occupancy.blockers('flight:b')).toEqual([inflateFootprint(layout)]);
  untrack();
  expect(occupancy.blockers('flight:b')).toHaveLength(1);
  occupancy.dispose();
  expect(occupancy.blockers('flight:b')).toEqual([]);
});

test('an owner can reserve one stand, which no other can take until it is released or expired', () => {
  const { occupancy, tracked } = createGround();
  const stand = (id: number, until = 200) => ({ resource: `stand:${id}`, layout: at(id * 100), until });
  expect(occupancy.reserve('flight:a', stand(1))).toBe(true);
  expect(occupancy.reserve('flight:a', stand(2))).toBe(true);
  expect(occupancy.snapshot()).toEqual([{ owner: 'flight:a', resource: 'stand:2', kind: 'stand', until: 200 }]);

  const length = at(0).bounds.maxX - at(0).bounds.minX;
  const refused = [
    { ...stand(2), layout: at(900) }, // taken
    { ...stand(3), layout: at(200 + length + 2) }, // touches the margin of a
    stand(3, 100), // expired
    stand(3, Number.NaN),
    { ...stand(3), resource: '' },
  ];
  expect(occupancy.reserve('flight:b', stand(1))).toBe(true);
  for (const reservation of refused) expect(occupancy.reserve('flight:b', reservation)).toBe(false);
  expect(occupancy.reserve('', stand(4))).toBe(false);
  expect(occupancy.claim('flight:b')).toMatchObject({ resource: 'stand:1' });

  tracked.push({ owner: 'flight:c', layout: at(900), resource: 'stand:5' });
  expect(occupancy.reserve('flight:b', stand(5))).toBe(false);
  occupancy.release('flight:a');
  expect(occupancy.reserve('flight:b', stand(2))).toBe(true);
  expect(occupancy.claim('flight:b', 200)).toBeNull();
});

test('a margin of three metres surrounds every part, at the same heights', () => {
  const layout = at(0);
  const grown = inflateFootprint(layout);
  expect(inflateFootprint(layout)).toBe(grown);
  expect(grown.bounds.maxX).toBeCloseTo(layout.bounds.maxX + 3);
  expect(grown.bounds.minZ).toBeCloseTo(layout.bounds.minZ - 3);
  expect(grown.parts.map(({ minY, maxY }) => [minY, maxY])).toEqual(layout.parts.map(({ minY, maxY }) => [minY, maxY]));
});

test('a reported aircraft covers the ground over which it moves next', () => {
  const corridor = (reports: Parameters<typeof observed>[0], time: number) =>
    groundCorridorFootprint(observed(reports), time, EASTWARD_BEARING, 'A321');
  const rolling = [0, 10, 20, 30].map((time) => groundReport(time, time * 10, 36));
  const swept = corridor(rolling, 5)!;
  const half = at(0).bounds.maxX;
  expect(swept.bounds.minX).toBeLessThan(50 - half);
  expect(swept.bounds.maxX).toBeGreaterThan(165 + half);
  expect(swept.bounds.maxX).toBeLessThan(180 + half);

  expect(corridor(rolling, 29.95)).toBeNull();
  const standing = [0, 10, 20, 30].map((time) => groundReport(time, 0, 0));
  expect(corridor(standing, 5)).toBeNull();
});

test('a reported aircraft is about to touch what is ahead of it, but not what only its corridor reaches', () => {
  const rolling = observed([0, 10, 20, 30].map((time) => groundReport(time, time * 10, 36)));
  const half = at(0).bounds.maxX;
  const touches = (x: number) => isAboutToTouch(rolling, at(x), 5, EASTWARD_BEARING, 'A321');
  expect([touches(100), touches(170 + 2 * half - 2), touches(170 + 2 * half + 2)]).toEqual([true, true, false]);
});

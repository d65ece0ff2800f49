/*
 * Checks door and window placement against the real profiles and door tables, so a changed table
 * entry can fail a test here. Doors are built first and then passed to the window function, which
 * drops windows that would overlap them. Expected positions are mostly distances behind the nose
 * tip, converted from model x, whose origin lies half a length behind the nose.
 */
import { expect, test } from 'vitest';
import type { AircraftFamily } from '../types/families';
import { aircraftProfiles } from '../types/profiles';
import { type AircraftDoor, aircraftDoorsFor, cabinWindowsFor, doorCutPolygons } from './doors-windows';

const doorsOf = (family: AircraftFamily) => aircraftDoorsFor(aircraftProfiles[family], family);
const windowsOf = (family: AircraftFamily) => cabinWindowsFor(aircraftProfiles[family], family, doorsOf(family));
const behindNose = (family: AircraftFamily, x: number) => aircraftProfiles[family].length / 2 - x;
/** The door at which a boarding bridge docks. */
const bridgeDoor = (doors: AircraftDoor[]) =>
  doors.find(({ side, id }) => side !== 1 && !['CARGO', 'HOLD', 'OVERWING'].some((word) => id.includes(word)));

test.each([
  ['A320', 'D1 D2 D3 D4', 'D1', 5.07],
  ['A380', 'M1 M2 M3 M4 M5 U1 U2 U3', 'M1', 6.46],
  ['B38M200', 'L1 R1 OVERWING0 OVERWING1 MID-EXIT L2 R2 FWD-HOLD AFT-HOLD', 'L1', 5.03],
  ['ATR72', 'FWD-CARGO FWD-SERVICE PAX AFT-SERVICE', 'PAX', 21.3],
  ['DHC6', 'CREW PAX-L PAX-R', 'CREW', 2.86],
  ['B748', 'D1 D2 D3 D4 D5 UPPER', 'D1', 9.5],
  ['B744F', 'CREW AFT-CREW UPPER-CREW MAIN-CARGO FWD-HOLD AFT-HOLD BULK', 'CREW', 9.5],
  ['B77F', 'CREW CREW MAIN-CARGO FWD-HOLD AFT-HOLD BULK', 'CREW', 6.74],
  ['BelugaXL', 'CREW', 'CREW', 5.6],
  ['B744LCF', 'CREW', 'CREW', 6.6],
  ['C130', 'CREW PARA PARA', 'CREW', 4.9],
] as const)('a %s has the doors %s; a bridge takes %s', (family, ids, id, d) => {
  // The joined ids pin both the set of doors and their order. For the ATR72, FWD-CARGO drops out
  // by its id and FWD-SERVICE by its side, which leaves PAX.
  const doors = doorsOf(family);
  expect(doors.map((door) => door.id).join(' ')).toBe(ids);
  const door = bridgeDoor(doors)!;
  expect(door.id).toBe(id);
  expect(behindNose(family, door.x)).toBeCloseTo(d);
});

test('places doors by the height of the cabin windows, overwing exits higher and cargo hold doors below the cabin', () => {
  // Both heights come from one window height of 0.70: 0.70 - 0.58 = 0.12 for the door and 0.70 -
  // 0.27 = 0.43 for the exit.
  const [front, exit] = doorsOf('A320neo');
  expect(front).toMatchObject({ y: expect.closeTo(0.12), height: 1.88 });
  expect(exit).toMatchObject({ y: expect.closeTo(0.43), height: 1.05 });
  expect(doorsOf('B763F')[2]).toMatchObject({ id: 'FWD-HOLD', y: expect.closeTo(-1.509), side: 1, deck: 'lower' });
  const foremost = doorsOf('ATR72').reduce((best, door) => (door.x > best.x ? door : best));
  expect(foremost.id).toBe('FWD-SERVICE');
});

test('moves the doors and the last window of an A340-600 aft by its additional length', () => {
  const stations = doorsOf('A346').map(({ x }) => behindNose('A346', x));
  // The additional length is 11.7 m. The first door stays put, the second moves by 0.52 × 11.7 =
  // 6.084, and the others by the full amount.
  expect(stations).toEqual([5.9, 17.57 + 6.084, 36.12 + 11.7, 51.16 + 11.7].map((d) => expect.closeTo(d)));
  const last = Math.min(...windowsOf('A346').map(({ x }) => x));
  expect(behindNose('A346', last)).toBeGreaterThan(50.18 + 11.7 - 0.56);
});

test('leaves no window that touches a door, and only upper-deck windows on freighters', () => {
  for (const family of Object.keys(aircraftProfiles) as AircraftFamily[]) {
    const doors = doorsOf(family);
    for (const { x, y, width, height, side } of windowsOf(family)) {
      const touched = doors.filter(
        (door) =>
          door.side !== -side &&
          Math.abs(door.x - x) < (door.width + width) / 2 &&
          Math.abs(door.y - y) < (door.height + height) / 2,
      );
      expect(touched, family).toEqual([]);
    }
  }
  // Each distance appears twice because every station yields a left and a right window.
  expect(windowsOf('B744F').map(({ x }) => behindNose('B744F', x))).toEqual(
    [11.3, 11.3, 11.96, 11.96, 12.62, 12.62].map((d) => expect.closeTo(d)),
  );
  expect(windowsOf('B763F')).toEqual([]);
  expect(windowsOf('C130')).toEqual([]);
});

test('cuts a door from the inside out: window, handle, panel, seam', () => {
  const cuts = doorCutPolygons(doorsOf('ATR72').slice(1, 2));
  expect(cuts.map(({ tag }) => tag)).toEqual(['glass', 'doorSeam', 'body', 'doorSeam']);
  expect(cuts.every(({ side }) => side === 1)).toBe(true);
  const widths = cuts.map(({ polygon }) => Math.max(...polygon.map(([x]) => x)) - Math.min(...polygon.map(([x]) => x)));
  // The panel is narrower than the door by a seam of 0.018 on each side: 0.67 - 0.036 = 0.634.
  expect(widths).toEqual([0.21, 0.23, 0.634, 0.67].map((width) => expect.closeTo(width)));
});

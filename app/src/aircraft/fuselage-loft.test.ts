/*
 * Checks the fuselages that are made from the aircraft profiles, in two ways. Some tests read the
 * stations, rows that start with a position x and ascend to the nose at half the length. The
 * others read the skin's triangles, either for gaps or for the largest y or z near some x.
 */
import { Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { AircraftFamily } from './families';
import { buildFuselage, type FuselageStation, fuselageStations } from './fuselage-loft';
import { aircraftProfiles } from './profiles';

const build = (family: AircraftFamily) => buildFuselage(aircraftProfiles[family], family);

test('every fuselage runs from its tail to its nose tip in steps that stay small', () => {
  for (const family of Object.keys(aircraftProfiles) as AircraftFamily[]) {
    const { stations } = build(family);
    expect(stations.at(-1)![0], family).toBeCloseTo(aircraftProfiles[family].length / 2);
    const gaps = stations.slice(1).map((row, i) => row[0] - stations[i][0]);
    expect(Math.min(...gaps), family).toBeGreaterThan(0);
    expect(Math.max(...gaps), family).toBeLessThan(0.851);
  }
});

test.each(['A320', '747', 'BelugaXL', 'DHC6'] as const)(
  'the skin of a %s has no gap and is lit from outside',
  (family) => {
    const { position, normal } = build(family).body!.attributes;
    const point = (attribute: typeof position, i: number) => new Vector3().fromBufferAttribute(attribute, i);
    const ids = new Map<string, number>();
    const corners = Array.from({ length: position.count }, (_, i) => {
      // Corners at the same place must get the same id, so rounding to 5 decimals joins those that
      // differ by calculation errors. A tiny negative value would give "-0.00000" and a second id
      // for the same place.
      const place = [position.getX(i), position.getY(i), position.getZ(i)].map((value) =>
        value.toFixed(5).replace('-0.00000', '0.00000'),
      );
      const key = place.join();
      if (!ids.has(key)) ids.set(key, ids.size);
      return ids.get(key)!;
    });
    const edges = new Set<number>();
    let wrongSide = 0;
    for (let i = 0; i < corners.length; i += 3) {
      // Start and end make one number that keeps the direction: with 100 ids, the edge from 3 to 7
      // is 307 and its reverse 703. Two triangles that run the same way along an edge would add
      // only one entry.
      for (let k = 0; k < 3; k++) edges.add(corners[i + k] * ids.size + corners[i + ((k + 1) % 3)]);
      const [a, b, c] = [0, 1, 2].map((k) => point(position, i + k));
      const lit = point(normal, i)
        .add(point(normal, i + 1))
        .add(point(normal, i + 2));
      // The cross product points to the front of the triangle, so a negative result means that its
      // normals point to the back.
      if (b.sub(a).cross(c.sub(a)).dot(lit) < 0) wrongSide++;
    }
    // every edge belongs to two triangles, which run along it in opposite directions
    expect(edges.size).toBe(corners.length);
    const open = [...edges].filter((edge) => !edges.has((edge % ids.size) * ids.size + Math.floor(edge / ids.size)));
    expect(open).toEqual([]);
    expect(wrongSide).toBeLessThan(family === 'DHC6' ? 5 : 1); // four corners lie on the edge of its windscreen
  },
);

test('an A320 has three sections of full size between its tail cone and its nose', () => {
  const rows = fuselageStations(aircraftProfiles.A320, 'A320');
  const full = rows.filter(([x]) => x > -7.9 && x < 12.3);
  expect(full.map(([x]) => x)).toEqual([1.5028, 4.5084, 7.514].map((x) => expect.closeTo(x, 4)));
  for (const row of full) expect(row.slice(1)).toEqual([expect.closeTo(2.07), 1.975, 0]);
});

test('a coarse nose table gets a round cap', () => {
  // Reversed, the list starts at the nose tip. Of every second station, this takes the tip, the
  // next one and the seventh.
  const [tip, first, , , , , last] = fuselageStations(aircraftProfiles['787'], '787')
    .reverse()
    .filter((_, i) => i % 2 === 0);
  const reach = (row: FuselageStation) => (row[2] - tip[2]) / (0.36 - tip[2]);
  // The third value rises from the tip towards 0.36 like a square root, steep at first and then
  // flatter, which makes the cap round: 16% of the rise here, 82% at the last station.
  expect(reach(first)).toBeCloseTo(Math.sqrt(0.025));
  expect(reach(last)).toBeCloseTo(Math.sqrt(0.67));
});

test.each([
  ['747', 12.5, 4.7215],
  ['747', 22.5, 4.7215],
  ['747', 29.5, 3.25],
  ['B748', 25, 4.7215], // a longer upper deck
  ['B744F', 24.5, 3.25], // and a shorter one
] as const)('the top of a %s stands %d m behind its nose at %d m', (family, d, height) => {
  const { position } = build(family).body!.attributes;
  const x = aircraftProfiles[family].length / 2 - d;
  let top = 0;
  for (let i = 0; i < position.count; i++) {
    // A slice 1 m long is searched, because no corner has to lie exactly at x.
    if (Math.abs(position.getX(i) - x) < 0.5) top = Math.max(top, position.getY(i));
  }
  expect(top).toBeCloseTo(height, 1);
});

test('a BelugaXL is narrow below its hold', () => {
  const { position } = build('BelugaXL').body!.attributes;
  let hold = 0;
  let hull = 0;
  for (let i = 0; i < position.count; i++) {
    if (Math.abs(position.getX(i)) > 5) continue;
    // Corners with y from -0.1 to 1 count for neither width.
    if (position.getY(i) > 1) hold = Math.max(hold, position.getZ(i));
    if (position.getY(i) < -0.1) hull = Math.max(hull, position.getZ(i));
  }
  expect(hold).toBeCloseTo(4.4, 1);
  expect(hull).toBeLessThan(2.83);
});

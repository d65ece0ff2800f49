/*
 * Builds fuselages from the real aircraft profiles and measures the result, instead of comparing
 * it with stored geometry. Some tests read the cross-sections, which run from tail to nose; the
 * others walk the vertex buffers, where every three positions form one triangle. The closed-skin
 * test relies on a solid-angle helper that takes the origin as its viewpoint.
 */
import { Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { AircraftFamily } from '../types/families';
import { aircraftProfiles } from '../types/profiles';
import { buildFuselage, type FuselageStation, fuselageStations } from './fuselage-loft';

const build = (family: AircraftFamily) => buildFuselage(aircraftProfiles[family], family);

test('runs every fuselage from tail tip to nose tip in small steps', () => {
  for (const family of Object.keys(aircraftProfiles) as AircraftFamily[]) {
    const { stations } = build(family);
    expect(stations.at(-1)![0], family).toBeCloseTo(aircraftProfiles[family].length / 2);
    const gaps = stations.slice(1).map((row, i) => row[0] - stations[i][0]);
    expect(Math.min(...gaps), family).toBeGreaterThan(0);
    // Gaps are filled to at most 0.85 m; the extra millimetre absorbs rounding.
    expect(Math.max(...gaps), family).toBeLessThan(0.851);
  }
});

test.each(['A320', 'A380', 'B748F', 'BelugaXL', 'DHC6', 'C130'] as const)(
  'the skin of a %s, with all that is cut into it, has no gap and is lit from outside',
  (family) => {
    const { stations, ...skin } = build(family);
    const [a, b, c, normal] = Array.from({ length: 4 }, () => new Vector3());
    // Samples every tenth section and skips the thin ones near the tips. The eye sits slightly off
    // the plane z = 0, where the two halves of the skin meet.
    for (const [x, , , centreY] of stations.filter(([, , halfWidth], i) => i % 10 === 5 && halfWidth > 0.5)) {
      const eye = new Vector3(x, centreY, 0.1);
      let covered = 0; // solid angle of all triangles as seen from inside; 4π if they enclose the point
      for (const { attributes } of Object.values(skin)) {
        for (let i = 0; i < attributes.position.count; i += 3) {
          [a, b, c].map((corner, k) => corner.fromBufferAttribute(attributes.position, i + k).sub(eye));
          covered += solidAngle(a, b, c);
        }
      }
      // A hole lowers the sum, and a triangle wound the wrong way subtracts its angle instead of
      // adding it.
      expect(covered / (4 * Math.PI)).toBeCloseTo(1, 5);
    }

    let wrongSide = 0;
    for (const { attributes } of Object.values(skin)) {
      for (let i = 0; i < attributes.position.count; i += 3) {
        [a, b, c].map((corner, k) => corner.fromBufferAttribute(attributes.position, i + k));
        normal.fromBufferAttribute(attributes.normal, i);
        // This overwrites b and c, which is fine because the corners are reloaded for each
        // triangle.
        if (b.sub(a).cross(c.sub(a)).dot(normal) < 0) wrongSide++;
      }
    }
    expect(wrongSide).toBeLessThan(family === 'DHC6' ? 20 : 1); // some vertices lie on the edge of its windscreen
  },
);

/** Positive if the corners run counter-clockwise as seen from the side away from the origin. */
function solidAngle(a: Vector3, b: Vector3, c: Vector3): number {
  const [la, lb, lc] = [a.length(), b.length(), c.length()];
  const volume = a.dot(new Vector3().crossVectors(b, c));
  // With corners at unit distance on the three axes, this is 2 * atan2(1, 1) = π/2, an eighth of
  // the full 4π. atan2 also copes with a divisor that is zero or negative, as for very large
  // triangles.
  return 2 * Math.atan2(volume, la * lb * lc + a.dot(b) * lc + b.dot(c) * la + c.dot(a) * lb);
}

test('gives an A320 three full-size sections between its tail cone and its nose', () => {
  const rows = fuselageStations(aircraftProfiles.A320, 'A320');
  const full = rows.filter(([x]) => x > -7.9 && x < 12.3);
  expect(full.map(([x]) => x)).toEqual([1.5028, 4.5084, 7.514].map((x) => expect.closeTo(x, 4)));
  for (const row of full) expect(row.slice(1)).toEqual([expect.closeTo(2.07), 1.975, 0]);
});

test('rounds the nose tip of a coarse nose table', () => {
  // Refinement puts a halfway section after each one, so the even indices hold the tip and then
  // the six rounding sections.
  const [tip, first, , , , , last] = fuselageStations(aircraftProfiles['787'], '787')
    .reverse()
    .filter((_, i) => i % 2 === 0);
  // Half-width grows with the square root of the distance share: about 0.158 at 0.025 and 0.819 at
  // 0.67.
  const reach = (row: FuselageStation) => (row[2] - tip[2]) / (0.36 - tip[2]);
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
    // Sections are at most 0.85 m apart, so this 1 m window contains at least one.
    if (Math.abs(position.getX(i) - x) < 0.5) top = Math.max(top, position.getY(i));
  }
  expect(top).toBeCloseTo(height, 1);
});

test('makes a BelugaXL narrow below its cargo hold', () => {
  const { position } = build('BelugaXL').body!.attributes;
  let hold = 0;
  let hull = 0;
  for (let i = 0; i < position.count; i++) {
    if (Math.abs(position.getX(i)) > 5) continue;
    if (position.getY(i) > 1) hold = Math.max(hold, position.getZ(i));
    // The lobes join at y = 0, so heights close to it are left out.
    if (position.getY(i) < -0.1) hull = Math.max(hull, position.getZ(i));
  }
  expect(hold).toBeCloseTo(4.4, 1);
  expect(hull).toBeLessThan(2.83);
});

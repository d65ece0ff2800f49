/*
 * Pins the legs computed from the real profiles to fixed numbers, for families that between them
 * reach both the measured and the estimated layout.
 */
import { expect, test } from 'vitest';
import type { AircraftFamily } from '../types/families';
import { aircraftProfiles } from '../types/profiles';
import { gearLayoutFor } from './layout';

/**
 * Rounding to millimetres lets `toEqual` compare computed floats; `single` defaults to false
 * because centre, body and estimated legs leave it out.
 */
const legsOf = (family: AircraftFamily) =>
  gearLayoutFor(aircraftProfiles[family], family).map(({ x, z, n, single = false }) => [
    Number(x.toFixed(3)),
    Number(z.toFixed(3)),
    n,
    single,
  ]);

// Global gets the estimated layout, from a length of 33.8: 0.34 * 33.8 = 11.492 and -0.08 * 33.8 =
// -2.704.
test.each<[AircraftFamily, [x: number, z: number, wheels: number, single: boolean][]]>([
  // biome-ignore format: a table
  ['A320', [[13.715, 0, 2, false], [1.075, -3.795, 2, false], [1.075, 3.795, 2, false]]],
  // biome-ignore format: a table
  ['A380', [[31.39, 0, 2, false], [2.785, -6.228, 4, false], [2.785, 6.228, 4, false], [-0.491, -2.632, 6, false], [-0.491, 2.632, 6, false]]],
  // biome-ignore format: a table
  ['A346', [[31.1, 0, 2, false], [-1.78, -5.34, 4, false], [-1.78, 5.34, 4, false], [-2.53, 0, 4, false]]],
  // biome-ignore format: a table
  ['DHC6', [[5.985, 0, 1, true], [1.455, -1.85, 1, true], [1.455, 1.85, 1, true]]],
  // biome-ignore format: a table
  ['C130', [[11.39, 0, 2, false], [2.398, -2.17, 2, true], [2.398, 2.17, 2, true]]],
  // biome-ignore format: a table
  ['Global', [[11.492, 0, 2, false], [-2.704, -1.775, 2, false], [-2.704, 1.775, 2, false]]],
])('%s: nose, main, centre and body legs, in this order', (family, legs) => {
  // Order matters here as well as values: `animateLandingGear` steers the first leg of a rig.
  expect(legsOf(family)).toEqual(legs);
});

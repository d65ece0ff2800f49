/*
 * Checks wing geometry in two stages: the stations that a plan derives from a type's profile and
 * planform, then the mesh built through them. The expected numbers restate aircraft data, so
 * editing a profile or planform can fail a test although the geometry code is unchanged. Planforms
 * measure back from the nose while x points forwards from mid-length, hence the terms of half the
 * length minus a distance.
 */
import { expect, test } from 'vitest';
import type { AircraftFamily } from '../types/families';
import { aircraftProfiles } from '../types/profiles';
import type { Side } from './skin-surfaces';
import { buildLiftingSurface, wingAt, wingPlanFor } from './wings';

const planFor = (family: AircraftFamily) => wingPlanFor(aircraftProfiles[family], family);

test('an A320 wing rises to its tip and ends in a curved sharklet 2.43 m high', () => {
  const { stations, surfaceStations, lowerStations, tip, half } = planFor('A320');
  expect(surfaceStations.length).toBe(stations.length + 16);
  expect(lowerStations).toBeNull();
  expect(stations[0]).toMatchObject({ z: 1.38, y: expect.closeTo(-0.948), leading: expect.closeTo(37.57 / 2 - 12.9) });
  expect(tip).toEqual([expect.closeTo(37.57 / 2 - 20.23), expect.closeTo(-0.948 + 0.8), 16.29]);

  const end = surfaceStations.at(-1)!;
  expect(end.z).toBeCloseTo(half);
  expect(end.y - tip[1]).toBeCloseTo(2.43);
  expect(end.leading - end.trailing).toBeCloseTo(0.22);
  const middle = surfaceStations[stations.length + 7]; // a quarter ellipse at 45°
  expect(middle.z - tip[2]).toBeCloseTo(1.61 * Math.SQRT1_2);
  expect(middle.y - tip[1]).toBeCloseTo(2.43 * (1 - Math.SQRT1_2));
});

// The upper device omits the wing's end, which the stations already hold. The lower part is a
// surface of its own and repeats it, so 12 steps give 13 stations.
test.each([
  ['777', 0, 0], // raked
  ['B744LCF', 0, 0], // has a tip rise but a plain tip
  ['B748', 0, 0],
  ['A330', 16, 0], // kinked
  ['B38M', 16, 13], // split
] as const)('the tip of a %s has %d upper and %d lower stations', (family, upper, lower) => {
  const plan = planFor(family);
  expect(plan.surfaceStations.length - plan.stations.length).toBe(upper);
  expect(plan.lowerStations?.length ?? 0).toBe(lower);
});

test('bends a winglet over its first 12 % and then runs it straight', () => {
  const { stations, surfaceStations, tip } = planFor('A330');
  const rises = surfaceStations.slice(stations.length).map((station) => station.y - tip[1]);
  // The first step, t = 0.0625, still lies in the bend. Dividing by 0.94 makes the last step reach
  // the full height.
  expect(rises[0]).toBeCloseTo((1.6 * (1 / 16) ** 2) / (2 * 0.12) / 0.94);
  expect(rises[7]).toBeCloseTo((1.6 * (0.5 - 0.06)) / 0.94);
  expect(rises[15]).toBeCloseTo(1.6);
});

test("runs a turboprop's wing across the fuselage and interpolates it at any distance from the centre line", () => {
  const plan = planFor('ATR72');
  expect(plan.stations[0].z).toBe(0);
  const root = { leading: 27.17 / 2 - 10.1, trailing: 27.17 / 2 - 12.8, y: 0.45 * 2.87 };
  expect(wingAt(plan, -1)).toEqual(root);
  // Flex begins at 0.35 * 2.87 = 1.0045 m, just outboard of this point.
  expect(wingAt(plan, 1)).toMatchObject({ y: expect.closeTo(root.y) }); // no flex this near to the root
  expect(wingAt(plan, 99)).toMatchObject({
    y: expect.closeTo(root.y + 0.15),
    leading: expect.closeTo(27.17 / 2 - 10.75),
  });
});

test.each([
  [-1, {}],
  [1, {}],
  [1, { fence: true }],
] as const)('the surface of side %d is a closed section, cambered and lit from outside (%o)', (side, options) => {
  const profile = aircraftProfiles.A380;
  const plan = planFor('A380');
  const { attributes, index } = buildLiftingSurface(plan, profile, side as Side, options);
  const { position, normal } = attributes;
  const sections = 'fence' in options ? 9 : plan.surfaceStations.length;
  expect(position.count).toBe(26 * sections);
  // Each gap between sections has 26 quads of two triangles, and each of the two end caps has 24
  // triangles.
  expect(index!.count / 3).toBe(52 * (sections - 1) + 48);
  expect(Math.sign(position.getZ(0))).toBe(side);
  // A fence starts at the wing's end, so the root chord used below does not apply to it.
  if ('fence' in options) return;

  const chord = plan.stations[0].leading - plan.stations[0].trailing;
  expect(position.getX(0) - position.getX(13)).toBeCloseTo(chord, 4);
  const [upper, lower] = [7, 19]; // both at 40 % of the chord
  expect(position.getX(upper)).toBeCloseTo(position.getX(lower), 4);
  // Averaging both skins cancels the thickness and leaves the camber, 0.009 * sin(0.4π) of the
  // chord.
  expect((position.getY(upper) + position.getY(lower)) / 2 - plan.stations[0].y).toBeCloseTo(0.009 * chord * 0.951, 3);
  const mid = 26 * 8;
  // Mirroring a side reverses its triangles, so the normals point outwards only if the winding is
  // swapped, too.
  expect(normal.getY(mid + upper)).toBeGreaterThan(0.9);
  expect(normal.getY(mid + lower)).toBeLessThan(-0.9);
});

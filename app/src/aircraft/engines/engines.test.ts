/*
 * Checks where engines sit and what shape they add, using a build that holds no other parts. Each
 * test asks for the engine positions of one side, and those that examine shapes then add an engine
 * and merge the parts. The last test also compares the propeller rim with the support points of a
 * complete model.
 */
import { Box3, type BufferGeometry, Group } from 'three';
import { expect, test } from 'vitest';
import { buildAircraftModel } from '../aircraft-model';
import { type AirframeBuild, createAirframeParts } from '../airframe/build';
import { createAirframeMaterials } from '../airframe/materials';
import { wingPlanFor } from '../airframe/wings';
import type { AircraftFamily } from '../types/families';
import { aircraftPlanforms } from '../types/planforms';
import { aircraftProfiles } from '../types/profiles';
import { addEngine, enginePositionsFor, propellerRimPoints } from './engines';

function engineBuild(family: AircraftFamily): AirframeBuild & { shapes(): Map<string, BufferGeometry> } {
  const profile = aircraftProfiles[family];
  const parts = createAirframeParts();
  return {
    model: new Group(),
    designator: family,
    family,
    profile,
    planform: aircraftPlanforms[family],
    wingPlan: wingPlanFor(profile, family),
    fuselageSections: [],
    materials: createAirframeMaterials({ profile, finColor: 0, isKnownFromScheduleOnly: false }),
    parts,
    castsShadow: true,
    // Merges at the time of the call, so call it after the engine has been added.
    shapes: () => new Map<string, BufferGeometry>(parts.merge()),
  };
}

test.each([
  ['A320', [[11.19, 5.75]], undefined],
  [
    'A380',
    [
      [22.23, 14.8],
      [29.94, 25.7],
    ],
    undefined,
  ],
  ['Global', [[24.3, 2.25]], 0.2 * 2.69],
  ['DHC6', [[3.9, 2.97]], 1.06],
] as const)('the nacelles of a %s begin where its plan says', (family, engines, height) => {
  const build = engineBuild(family);
  // A profile's own nacelle length takes precedence over the multiple of the engine size.
  const { length, engine, nacelleLength = engine * (family === 'Global' ? 3.9 : 3.15) } = build.profile;
  const positions = enginePositionsFor(build, -1);
  // The nacelle's front lies 0.54 of its length ahead of its centre x. Side -1 has negative z,
  // while the table lists positive distances.
  expect(positions.map(({ x, z }) => [length / 2 - x - 0.54 * nacelleLength, z])).toEqual(
    engines.map(([d, z]) => [expect.closeTo(d), -z]),
  );
  const [{ y, wing }] = positions;
  // Without a height in the table, the engine must hang 1.05 engine sizes below the wing's height
  // at its own distance from the centre line.
  expect(y).toBeCloseTo(height ?? wing.y - 1.05 * engine);
});

test('flattens the nacelles of a 737-800, and makes those of a MAX round and serrated', () => {
  const [flat, round] = (['737', 'B38M'] as const).map((family) => {
    const build = engineBuild(family);
    const [engine] = enginePositionsFor(build, 1);
    addEngine(build, engine);
    // The parts started empty, so this box measures one engine alone.
    const { max, min } = new Box3().setFromBufferAttribute(build.shapes().get('body')!.attributes.position as never);
    const radius = build.profile.engine;
    return { top: (max.y - engine.y) / radius, bottom: (min.y - engine.y) / radius };
  });
  expect(flat.top).toBeCloseTo(1);
  // The underside reaches only 0.72 of the radius below the centre, while the top keeps the full
  // radius.
  expect(flat.bottom).toBeCloseTo(-0.72);
  expect(round.bottom).toBeCloseTo(-1);
});

test("includes the propeller's rim in the support points of a turboprop", () => {
  const build = engineBuild('ATR72');
  const [engine] = enginePositionsFor(build, 1);
  addEngine(build, engine);
  const rim = propellerRimPoints(build.profile, engine);
  expect(rim).toHaveLength(32);
  // Leaving x out measures the radius within the plane of the disc.
  for (const [, y, z] of rim) expect(Math.hypot(y - engine.y, z - engine.z)).toBeCloseTo(1.965);
  expect([...build.shapes().keys()]).not.toContain('fanFace');
  // Support points are a flat list of coordinates, so 32 points take up the last 96 numbers. This
  // requires the rim of side 1 to come last, with its points in the same order.
  expect(buildAircraftModel('ATR72').userData.supportPoints.slice(-96)).toEqual(rim.flat());
});

import type { AircraftFamily } from '../types/families';
import { aircraftPlanforms, type PlanformGear } from '../types/planforms';
import type { AircraftProfile } from '../types/profiles';

/** A leg with its wheels. Metres, model frame: x towards the nose, z to the right. */
export type GearLeg = {
  x: number;
  z: number; // 0 for nose and centre legs
  n: number; // number of wheels
  radius: number;
  pair: number; // distance between the two wheels of an axle
  axle: number; // distance between successive axles
  single?: boolean; // one wheel on each axle
  center?: boolean;
  body?: boolean; // attached to the fuselage, not to the wing
};

const SIDES = [-1, 1] as const;

/**
 * Returns the legs of a type, always in this order: nose, left and right main leg, centre leg, left and right body leg.
 */
export function gearLayoutFor(profile: AircraftProfile, family: AircraftFamily): GearLeg[] {
  const { gear } = aircraftPlanforms[family];
  return gear ? measuredLayout(gear, profile, family) : estimatedLayout(profile);
}

function measuredLayout(gear: PlanformGear, profile: AircraftProfile, family: AircraftFamily): GearLeg[] {
  const noseX = profile.length / 2;
  const { axle, radius, pair, track, center, centerWheels, body, bodyTrack } = gear;
  const main = { radius, pair, axle };
  const legs: GearLeg[] = [
    {
      x: noseX - gear.nose,
      z: 0,
      n: profile.fixedGear ? 1 : 2,
      radius: gear.noseRadius,
      pair: gear.nosePair,
      axle,
      single: family === 'DHC6',
    },
  ];
  const single = family === 'DHC6' || family === 'C130';
  for (const side of SIDES) {
    legs.push({ ...main, x: noseX - gear.main, z: (side * track) / 2, n: profile.wheels, single });
  }
  if (center !== undefined) legs.push({ ...main, x: noseX - center, z: 0, n: centerWheels!, center: true });
  if (body !== undefined) {
    const n = family === 'A380' ? 6 : 4;
    for (const side of SIDES) legs.push({ ...main, x: noseX - body, z: (side * bodyTrack!) / 2, n, body: true });
  }
  return legs;
}

/** Returns an estimated layout for a family whose gear was never measured. */
function estimatedLayout({ length, width, wheels, rearEngines }: AircraftProfile): GearLeg[] {
  const radius = rearEngines ? 0.42 : 0.61;
  const pair = 0.96 * radius;
  return [
    { x: 0.34 * length, z: 0, n: 2, radius, pair, axle: 0 },
    ...SIDES.map((side) => ({
      x: -0.08 * length,
      z: side * 0.66 * width,
      n: wheels,
      radius,
      pair,
      axle: 1.75 * radius,
    })),
  ];
}

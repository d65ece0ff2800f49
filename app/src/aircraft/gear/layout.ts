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
  center?: boolean; // a main leg between the left and the right one
  body?: boolean; // attached to the fuselage, not to the wing
};

const SIDES = [-1, 1] as const;

export const isNoseLeg = ({ z, center: isCentreMainLeg }: GearLeg): boolean => z === 0 && !isCentreMainLeg;

/**
 * Returns the legs of a type, always in this order: nose, left and right main leg, centre leg, left and right body leg.
 */
export function gearLayoutFor(profile: AircraftProfile, family: AircraftFamily): GearLeg[] {
  const { gear } = aircraftPlanforms[family];
  return gear ? measuredLayout(gear, profile, family) : estimatedLayout(profile);
}

function measuredLayout(gear: PlanformGear, profile: AircraftProfile, family: AircraftFamily): GearLeg[] {
  const noseX = profile.length / 2;
  const { radius, pair: wheelSpacing, axle: axleSpacing, center: centreLegDistance, body: bodyLegsDistance } = gear;
  const mainWheels = { radius, pair: wheelSpacing, axle: axleSpacing };
  const hasSingleWheels = family === 'DHC6' || family === 'C130';
  const noseLeg: GearLeg = {
    x: noseX - gear.nose,
    z: 0,
    n: profile.fixedGear ? 1 : 2,
    radius: gear.noseRadius,
    pair: gear.nosePair,
    axle: axleSpacing,
    single: family === 'DHC6',
  };
  const legs = [noseLeg];
  for (const side of SIDES) {
    const z = (side * gear.track) / 2;
    legs.push({ ...mainWheels, x: noseX - gear.main, z, n: profile.wheels, single: hasSingleWheels });
  }
  if (centreLegDistance !== undefined) {
    legs.push({ ...mainWheels, x: noseX - centreLegDistance, z: 0, n: gear.centerWheels!, center: true });
  }
  if (bodyLegsDistance !== undefined) {
    const wheelCount = family === 'A380' ? 6 : 4;
    for (const side of SIDES) {
      const z = (side * gear.bodyTrack!) / 2;
      legs.push({ ...mainWheels, x: noseX - bodyLegsDistance, z, n: wheelCount, body: true });
    }
  }
  return legs;
}

/** Returns an estimated layout for a family whose gear was never measured. */
function estimatedLayout({ length, width, wheels, rearEngines }: AircraftProfile): GearLeg[] {
  const radius = rearEngines ? 0.42 : 0.61;
  const wheelSpacing = 0.96 * radius;
  const axleSpacing = 1.75 * radius;
  return [
    { x: 0.34 * length, z: 0, n: 2, radius, pair: wheelSpacing, axle: 0 },
    ...SIDES.map((side) => ({
      x: -0.08 * length,
      z: side * 0.66 * width,
      n: wheels,
      radius,
      pair: wheelSpacing,
      axle: axleSpacing,
    })),
  ];
}

import type { GearLeg } from '../gear/layout';
import type { AircraftFamily } from '../types/families';
import type { AircraftProfile } from '../types/profiles';
import type { Triple } from './build';
import { type FuselageStation, fuselageSectionAt } from './fuselage-loft';
import { type WingStation, wingBottomAt } from './wings';

/** Returns the edges and the height of the wing at a distance from the centre line. */
export type WingLookup = (z: number) => Omit<WingStation, 'z'>;
/**
 * Returns the height of the underside at the position (x, z). For a single part, such as a gear pod, it returns
 * Infinity beside that part.
 */
export type UndersideLookup = (x: number, z: number) => number;

/** Returns the height of the underside of fuselage, belly fairing and wing. */
function airframeUndersideAt(
  profile: AircraftProfile,
  fuselageSections: readonly FuselageStation[],
  wingAt: WingLookup,
  x: number,
  z: number,
): number {
  const bellyY = bellyAt(profile, fuselageSections, x, z);
  return profile.turboprop ? bellyY : Math.min(bellyY, outerWingBottomAt(profile, wingAt, x, Math.abs(z)));
}

/**
 * Returns the height of the underside of fuselage and belly fairing. Turboprops have high wings and no such fairing.
 */
export function bellyAt(
  profile: AircraftProfile,
  fuselageSections: readonly FuselageStation[],
  x: number,
  z = 0,
): number {
  const fuselageY = fuselageBottomAt(fuselageSections, x, z);
  return profile.turboprop ? fuselageY : Math.min(fuselageY, fairingBottomAt(profile, x, z));
}

/**
 * Returns a function that finds the height of the underside into which the gear retracts. This includes the pods beside
 * the fuselage that hold the main gear of the ATR 72 and the C-130.
 */
export function createUndersideLookup(
  profile: AircraftProfile,
  family: AircraftFamily,
  legs: readonly GearLeg[],
  fuselageSections: readonly FuselageStation[],
  wingAt: WingLookup,
): UndersideLookup {
  const bodyRadius = profile.width / 2;
  const pods = legs.filter((leg) => leg.z !== 0).map((leg) => createPodUndersideLookup(profile, family, leg));
  return (x, z) => {
    let bottom = airframeUndersideAt(profile, fuselageSections, wingAt, x, z);
    for (const pod of pods) bottom = Math.min(bottom, pod(x, z));
    return bottom === Infinity ? -bodyRadius : bottom;
  };
}

function createPodUndersideLookup(
  { length, width, cargo: isMilitary }: AircraftProfile,
  family: AircraftFamily,
  leg: GearLeg,
): UndersideLookup {
  const bodyRadius = width / 2;
  const side = Math.sign(leg.z);
  if (family === 'ATR72') {
    const podZ = side * (Math.abs(leg.z) - 0.35);
    return (x, z) => {
      // the pod is twice as wide towards the fuselage
      const across = (z - podZ) / ((z - podZ) * side > 0 ? 0.46 : 0.92);
      return ellipsoidBottom((x - leg.x) / (0.105 * length), across, -0.55 * bodyRadius, 0.48);
    };
  }
  if (isMilitary) {
    const podZ = side * 0.95 * bodyRadius;
    return (x, z) => ellipsoidBottom((x - leg.x + 0.3) / (0.145 * length), (z - podZ) / 0.76, -0.6 * bodyRadius, 0.85);
  }
  return () => Infinity;
}

/** Returns the height of an ellipsoid's underside. `u` and `v` are distances from its centre as shares of its radii. */
function ellipsoidBottom(u: number, v: number, middle: number, depth: number): number {
  const inside = 1 - u ** 2 - v ** 2;
  return inside > 0 ? middle - depth * Math.sqrt(inside) : Infinity;
}

function fuselageBottomAt(fuselageSections: readonly FuselageStation[], x: number, z: number): number {
  if (x < fuselageSections[0][0] || x > fuselageSections.at(-1)![0]) return Infinity;
  const [, halfHeight, halfWidth, centreY] = fuselageSectionAt(fuselageSections, x);
  return Math.abs(z) < halfWidth ? centreY - halfHeight * Math.sqrt(1 - (z / halfWidth) ** 2) : Infinity;
}

/**
 * Returns the ellipsoid that covers the joint of wing and fuselage. It is deeper on a deeper fuselage, so that it
 * covers the belly, too.
 */
export function wingBodyFairing({ length, width, bodyAspect = 1 }: AircraftProfile): { middle: Triple; radii: Triple } {
  return {
    middle: [-0.035 * length, -0.275 * width, 0],
    radii: [0.19 * length, 0.3 * width * bodyAspect, 0.605 * width],
  };
}

function fairingBottomAt(profile: AircraftProfile, x: number, z: number): number {
  const { middle, radii } = wingBodyFairing(profile);
  return ellipsoidBottom((x - middle[0]) / radii[0], z / radii[2], middle[1], radii[1]);
}

function outerWingBottomAt(profile: AircraftProfile, wingAt: WingLookup, x: number, z: number): number {
  if (z <= 0.35 * profile.width) return Infinity;
  const section = wingAt(z);
  return x < section.trailing || x > section.leading ? Infinity : wingBottomAt(profile, z, section, x);
}

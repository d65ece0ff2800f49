import type { GearLeg } from '../gear/layout';
import type { AircraftFamily } from '../types/families';
import type { AircraftProfile } from '../types/profiles';
import { type FuselageStation, fuselageSectionAt } from './fuselage-loft';
import { ATR_POD_WIDENING, type Ellipsoid, gearPodFor } from './gear-pods';
import { type WingStation, wingBottomAt, wingRootZ } from './wings';

/** Returns the edges and the height of the wing at a distance from the centre line. */
export type WingLookup = (z: number) => Omit<WingStation, 'z'>;
/** Returns the height of the underside at the position (x, z). */
export type UndersideLookup = (x: number, z: number) => number;
/** The height of a part's underside at positions that the part does not cover. */
const NO_UNDERSIDE = Infinity;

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
  return profile.turboprop ? fuselageY : Math.min(fuselageY, ellipsoidBottomAt(wingBodyFairing(profile), x, z));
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
  const pods = legs.map((leg) => gearPodFor(profile, family, leg)).filter((pod) => pod !== null);
  return (x, z) => {
    let bottom = airframeUndersideAt(profile, fuselageSections, wingAt, x, z);
    for (const pod of pods) bottom = Math.min(bottom, podBottomAt(pod, family, x, z));
    return bottom === NO_UNDERSIDE ? -bodyRadius : bottom;
  };
}

/** Returns the height of the underside of a gear pod at (x, z), or `NO_UNDERSIDE` beside the pod. */
function podBottomAt(pod: Ellipsoid, family: AircraftFamily, x: number, z: number): number {
  const isTowardsFuselage = Math.abs(z) < Math.abs(pod.middle[2]);
  const widening = family === 'ATR72' && isTowardsFuselage ? ATR_POD_WIDENING : 1;
  return ellipsoidBottomAt(pod, x, z, widening);
}

/**
 * Returns the height of an ellipsoid's underside at (x, z), or `NO_UNDERSIDE` beside it. `widening` is a factor for its
 * radius along z.
 */
function ellipsoidBottomAt({ middle, radii }: Ellipsoid, x: number, z: number, widening = 1): number {
  const alongShare = (x - middle[0]) / radii[0];
  const acrossShare = (z - middle[2]) / (radii[2] * widening);
  const heightShareSquared = 1 - alongShare ** 2 - acrossShare ** 2;
  return heightShareSquared > 0 ? middle[1] - radii[1] * Math.sqrt(heightShareSquared) : NO_UNDERSIDE;
}

function fuselageBottomAt(fuselageSections: readonly FuselageStation[], x: number, z: number): number {
  if (x < fuselageSections[0][0] || x > fuselageSections.at(-1)![0]) return NO_UNDERSIDE;
  const [, halfHeight, halfWidth, centreY] = fuselageSectionAt(fuselageSections, x);
  return Math.abs(z) < halfWidth ? centreY - halfHeight * Math.sqrt(1 - (z / halfWidth) ** 2) : NO_UNDERSIDE;
}

/**
 * Returns the ellipsoid that covers the joint of wing and fuselage. It is deeper on a deeper fuselage, so that it
 * covers the belly, too.
 */
export function wingBodyFairing({ length, width, bodyAspect = 1 }: AircraftProfile): Ellipsoid {
  return {
    middle: [-0.035 * length, -0.275 * width, 0],
    radii: [0.19 * length, 0.3 * width * bodyAspect, 0.605 * width],
  };
}

function outerWingBottomAt(profile: AircraftProfile, wingAt: WingLookup, x: number, z: number): number {
  const isInsideFuselage = z <= wingRootZ(profile);
  if (isInsideFuselage) return NO_UNDERSIDE;
  const section = wingAt(z);
  const isBelowWing = x >= section.trailing && x <= section.leading;
  return isBelowWing ? wingBottomAt(profile, z, section, x) : NO_UNDERSIDE;
}

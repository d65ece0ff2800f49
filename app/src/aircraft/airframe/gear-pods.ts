import type { GearLeg } from '../gear/layout';
import type { AircraftFamily } from '../types/families';
import type { AircraftProfile } from '../types/profiles';
import type { Triple } from './build';

/** An ellipsoid in the model frame. */
export type Ellipsoid = { middle: Triple; radii: Triple };

/** Factor by which the ATR 72's pods are widened towards the fuselage, so that no gap is left between them. */
export const ATR_POD_WIDENING = 2;

/** Returns the pod beside the fuselage that holds a main leg. Only the ATR 72 and the C-130 have such pods. */
export function gearPodFor({ length, width }: AircraftProfile, family: AircraftFamily, leg: GearLeg): Ellipsoid | null {
  const side = Math.sign(leg.z);
  if (side === 0) return null;
  if (family === 'ATR72') {
    return {
      middle: [leg.x, -0.275 * width, side * (Math.abs(leg.z) - 0.35)],
      radii: [0.105 * length, 0.48, 0.46],
    };
  }
  if (family === 'C130') {
    return { middle: [leg.x - 0.3, -0.3 * width, side * 0.475 * width], radii: [0.145 * length, 0.85, 0.76] };
  }
  return null;
}

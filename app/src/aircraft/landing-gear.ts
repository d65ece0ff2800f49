// Not built yet: models stand without gear, and no bay is cut out of the skin.
import { type BufferGeometry, Group, type Material } from 'three';
import type { AircraftFamily } from './families';
import type { FuselageStation } from './fuselage-loft';
import type { GearLeg } from './gear-layout';
import type { AircraftProfile } from './profiles';
import type { WingStation } from './wings';

export type GearBay = {
  id: string;
  x0: number;
  x1: number;
  z0: number;
  z1: number;
  ceiling: number;
  exposed: boolean;
};

/**
 * Returns a new, empty group on each call and reads none of its arguments, so a caller can add the
 * result to a model without a null check, and the model passed in stays unchanged.
 */
export function buildLandingGear(
  _model: Group,
  _profile: AircraftProfile,
  _family: AircraftFamily,
  _legs: readonly GearLeg[],
  _wingAt: (z: number) => Omit<WingStation, 'z'>,
  _materials: { metal: Material; rubber: Material; door: Material },
  _options: { rings: readonly FuselageStation[] },
): Group {
  return new Group();
}

/**
 * Returns the very geometry it was given, not a copy, so disposing either disposes both.
 */
export function clipGearBays(geometry: BufferGeometry, _bays: readonly GearBay[]): BufferGeometry {
  return geometry;
}

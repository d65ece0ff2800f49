// Not built yet: windows, doors and seams are not cut, so the whole skin is body.
import type { AircraftFamily } from './families';
import type { AircraftProfile } from './profiles';
import type { Side, SkinPoint, SkinSurfaces } from './skin-surfaces';

export type SkinCutterOptions = {
  profile: AircraftProfile;
  family: AircraftFamily;
  model: string; // type designator
  surfaces: SkinSurfaces;
};

/** Returns what files one skin triangle, given in right-side coordinates, for the side that it is for. */
export function createSkinCutter({ surfaces }: SkinCutterOptions) {
  return (triangle: readonly SkinPoint[], side: Side): void => surfaces.add('body', triangle, side);
}

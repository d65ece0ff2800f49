// Not built yet: no aircraft has gear legs.
import type { AircraftFamily } from './families';
import type { AircraftProfile } from './profiles';

export type GearLeg = {
  x: number;
  z: number; // 0 for nose and centre legs
  n: number; // wheels
  radius: number;
  pair: number;
  axle: number;
  single?: boolean; // one wheel for each axle
  center?: boolean;
  body?: boolean;
};

export function gearLayoutFor(_profile: AircraftProfile, _family: AircraftFamily): GearLeg[] {
  return [];
}

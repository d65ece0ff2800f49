// Not built yet: military transports stay plain grey.
import type { Group, Material } from 'three';
import type { FuselageStation } from './fuselage-loft';
import type { AircraftProfile } from './profiles';

export function applyMilitaryLivery(
  _model: Group,
  _materials: ReadonlySet<Material>,
  _profile: AircraftProfile,
  _options: { rings: readonly FuselageStation[] },
): void {}

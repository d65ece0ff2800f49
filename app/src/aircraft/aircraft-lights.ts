// Not built yet: models carry no lights.
import type { Group, MeshStandardMaterial } from 'three';
import type { AircraftFamily } from './families';
import type { AircraftProfile } from './profiles';

export function buildAircraftLights(
  _model: Group,
  _profile: AircraftProfile,
  _family: AircraftFamily,
  _cockpitMaterial: MeshStandardMaterial,
  _cabinMaterial: MeshStandardMaterial | null,
): void {}

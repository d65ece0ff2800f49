// Not built yet: engines have no thrust reversers.
import type { Group, Material } from 'three';
import type { EnginePosition } from './engines';
import type { AircraftFamily } from './families';
import type { NacelleShell } from './nacelle-shell';
import type { AircraftProfile } from './profiles';

export type ReverserKind = 'propeller' | 'pivot' | 'target' | 'cascade';

/** Returns whether it built the aft part of the nacelle. */
export function buildThrustReverser(
  _model: Group,
  _engine: {
    model: string; // type designator
    family: AircraftFamily;
    profile: AircraftProfile;
    engine: EnginePosition;
    length: number; // of the nacelle
    shell: NacelleShell;
    material: Material;
  },
): boolean {
  return false;
}

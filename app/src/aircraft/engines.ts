// Not built yet: models have no engines.
import type { AirframeBuild, Triple } from './airframe-build';
import type { Side } from './skin-surfaces';
import type { WingStation } from './wings';

/** The centre of a nacelle, and the wing at its distance from the centre line. */
export type EnginePosition = { x: number; y: number; z: number; wing: Omit<WingStation, 'z'> };

export function enginePositionsFor(_build: AirframeBuild, _side: Side): EnginePosition[] {
  return [];
}

/** Adds nacelle, reverser, fan or propeller, and pylon; returns the rim of the propeller disc, if there is one. */
export function addEngine(_build: AirframeBuild, _engine: EnginePosition): Triple[] {
  return [];
}

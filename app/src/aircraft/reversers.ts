// Not built yet: engines have no thrust reversers.
import type { Group, Material, Object3D } from 'three';
import type { EnginePosition } from './engines';
import type { AircraftFamily } from './families';
import type { AircraftPose } from './motion/aircraft-pose';
import type { NacelleShell } from './nacelle-shell';
import type { AircraftProfile } from './profiles';

export type ReverserKind = 'propeller' | 'pivot' | 'target' | 'cascade';

/** All that a designator changes on the engines of its family. */
export function reverserKindFor(designator: string, family: AircraftFamily): ReverserKind {
  const text = designator.toUpperCase();
  if (family === 'ATR72' || family === 'C130' || family === 'DHC6') return 'propeller';
  if (family === 'Unknown') return 'pivot';
  if (family === 'Global' || text.startsWith('B732')) return 'target';
  if (family === 'A320') return /^A(20N|21N|320N|321N)/.test(text) ? 'cascade' : 'pivot';
  if (family === 'A330') return /^A33[89]/.test(text) ? 'cascade' : 'pivot';
  return 'cascade';
}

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

export function updateThrustReversers(
  _model: Object3D,
  _pose: AircraftPose,
  _options: { dt?: number; lost?: boolean; goAround?: boolean } = {},
): void {}

// Not built yet: models carry no lights.
import type { Group, MeshStandardMaterial, Object3D } from 'three';
import type { AircraftFamily } from './families';
import type { AircraftProfile } from './profiles';

export function buildAircraftLights(
  _model: Group,
  _profile: AircraftProfile,
  _family: AircraftFamily,
  _cockpitMaterial: MeshStandardMaterial,
  _cabinMaterial: MeshStandardMaterial | null,
): void {}

export type AircraftLightState = {
  enabled?: boolean;
  night?: boolean;
  ground?: boolean;
  /** km/h */
  speed?: number;
  /** Metres above the ground. */
  height?: number;
  /** Placed from the schedule, not observed. */
  inferred?: boolean;
  /** Seconds of any steady clock. */
  time?: number;
  /** Real beams are wanted. */
  project?: boolean;
  engineRunning?: boolean;
  /** Text of the ground movement. */
  phase?: string;
  groundDispatch?: object | null;
};

export function updateAircraftLights(_model: Object3D, _state: AircraftLightState = {}): void {}

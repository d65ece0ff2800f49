// Not built yet: engines have no fan and no propeller that turn.
import { type Group, type Material, Mesh, type Object3D } from 'three';
import type { Triple } from './airframe-build';

export function addJetFanRotor(_model: Group, _position: Triple, _radius: number, _material: Material): Mesh {
  return new Mesh();
}

export function addPropellerRotor(
  _model: Group,
  _position: Triple,
  _radius: number,
  _options: { blade: Material; tip: Material; bladeCount?: number },
): void {}

export type AircraftEngineState = {
  ground?: boolean;
  /** km/h */
  speed?: number;
  onApron?: boolean;
  /** Parked as the schedule says, with no departure under way. */
  inferredParked?: boolean;
  engineRunning?: boolean;
  paused?: boolean;
  /** Seconds. */
  dt?: number;
};

export function updateAircraftEngines(_model: Object3D, _state: AircraftEngineState = {}): void {}

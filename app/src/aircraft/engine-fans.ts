// Not built yet: engines have no fan and no propeller that turn.
import { type Group, type Material, Mesh } from 'three';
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

// Not built yet: the buildings round the control tower and the airport's headquarters.
import type { Object3D } from 'three';
import type { SceneFeature } from '../../scene/scene-data';
import type { BuildOperations } from './build-operations';

export function buildTowerCompoundBuilding(_group: Object3D, _feature: SceneFeature): void {}

export function buildAirportHeadquarters(
  _group: Object3D,
  _feature: SceneFeature,
  _batchBox: BuildOperations['batchBox'],
): void {}

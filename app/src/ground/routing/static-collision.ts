// Not built yet: which structures ground crews must go around.
import type { Object3D } from 'three';
import type { AirportSceneData } from '../../scene/contracts/scene-data';

export function registerServiceStructures(_data: AirportSceneData, _buildings: Object3D): void {}

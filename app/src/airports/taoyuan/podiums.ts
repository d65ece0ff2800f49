// Not built yet: the podium with the people mover's passage and the car park beneath the headquarters.
import type { Group, Material, Object3D } from 'three';
import type { SceneFeature } from '../../scene/scene-data';
import type { TaoyuanSite } from './build-operations';

/** False when the feature has no such podium. */
export function buildApmPassagePodium(_group: Object3D, _feature: SceneFeature, _material: Material): boolean {
  return false;
}

export type ParkingPodiumOptions = Pick<
  TaoyuanSite,
  'data' | 'groups' | 'planned' | 'features' | 'selectables' | 'polygon' | 'box' | 'batchBox'
>;

export function buildParkingPodium(_options: ParkingPodiumOptions): Group | undefined {
  return undefined;
}

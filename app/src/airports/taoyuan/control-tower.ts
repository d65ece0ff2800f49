// Not built yet: the control tower.
import { Group, type Object3D } from 'three';
import type { SceneFeature } from '../../scene/scene-data';

/** `bearing` is the airport's, in degrees. */
export function buildControlTower(group: Object3D, _feature: SceneFeature, _bearing = 53): Group {
  const tower = new Group();
  group.add(tower);
  return tower;
}

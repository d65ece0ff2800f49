// Not built yet: roof openings, window bands and flag panels of the concourses.
import type { Material, Object3D } from 'three';
import type { SceneFeature } from '../../scene/scene-data';
import type { TaoyuanMaterials } from './palette';

/** False when the feature has a plain roof, which the caller then builds. */
export function buildConcourseRoofOpenings(_group: Object3D, _feature: SceneFeature, _roof: Material): boolean {
  return false;
}

/** False when the feature has no window bands of its own. */
export function buildLegacyConcourseGlazing(
  _group: Object3D,
  _feature: SceneFeature,
  _materials: TaoyuanMaterials,
): boolean {
  return false;
}

import type { PlanPoint } from '../../core/plan';
import type { SceneFeature } from '../contracts/scene-data';

/** Distance of the camera from a feature of these kinds, unless the feature has a `focus_distance` of its own. */
const ADJUSTABLE_BY_KIND_M: Partial<Record<string, number>> = { bus: 320, facility: 150, place: 650, landmark: 90 };
const STREETSCAPE_M = 1800;
/** Distance of the camera from a feature of these kinds. Their `focus_distance` is ignored. */
const FIXED_BY_KIND_M: Partial<Record<string, number>> = {
  gate: 220,
  stand: 220,
  tower: 250,
  parking: 450,
  concourse: 930,
  runway: 4200,
  river: 9000,
};
const TERMINAL_3_M = 1000;
const OTHER_KINDS_M = 650;
/** A landmark fills at most this share of the view's width. */
const MAX_WIDTH_SHARE = 0.6;
/**
 * Camera distance at which a whole landmark is visible, as a multiple of its diagonal. It is longer in upright windows,
 * because the card covers nearly half of their height.
 */
const DISTANCE_PER_DIAGONAL = { upright: 2.7, wide: 1.65 };

/** Returns the distance from which the camera looks at a feature, metres. */
export function focusDistance(feature: SceneFeature, cameraAspect: number): number {
  const { id, kind, focus_distance: ownDistance, road_context, city_landmark } = feature;
  const adjustableDistance = road_context ? STREETSCAPE_M : ADJUSTABLE_BY_KIND_M[kind];
  const isFixed = adjustableDistance === undefined;
  if (isFixed) return id === 'T3' ? TERMINAL_3_M : (FIXED_BY_KIND_M[kind] ?? OTHER_KINDS_M);
  const distance = ownDistance ?? adjustableDistance;
  const mustBeFullyVisible = kind === 'landmark' && city_landmark;
  return mustBeFullyVisible ? Math.max(distance, distanceForFullView(feature, cameraAspect)) : distance;
}

/** Returns the distance from which a whole landmark is visible, metres. */
function distanceForFullView(feature: SceneFeature, cameraAspect: number): number {
  const width = measureExtent(feature, 0);
  const depth = measureExtent(feature, 1);
  const diagonal = Math.hypot(width, depth, feature.height ?? 0);
  const distancePerDiagonal = DISTANCE_PER_DIAGONAL[cameraAspect < 1 ? 'upright' : 'wide'];
  const distanceForWidth = width / (MAX_WIDTH_SHARE * cameraAspect);
  return Math.max(diagonal * distancePerDiagonal, distanceForWidth);
}

/** Returns the size of a feature with all its parts along x (0) or z (1), metres. */
function measureExtent({ points = [], parts = [] }: SceneFeature, axis: 0 | 1): number {
  let min = Infinity;
  let max = -Infinity;
  const includePoint = (point: PlanPoint) => {
    min = Math.min(min, point[axis]);
    max = Math.max(max, point[axis]);
  };
  points.forEach(includePoint);
  for (const part of parts) part.points.forEach(includePoint);
  return Math.max(0, max - min);
}

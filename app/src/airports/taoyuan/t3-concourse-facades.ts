// Not built yet: the facades that the concourses of Terminal 3 turn to the road.
import type { Object3D } from 'three';
import type { PlanPoint } from '../../scene/blocks/surface-geometry';
import type { SceneFeature } from '../../scene/scene-data';
import type { BuildOperations } from './build-operations';

/** `start` and `end` are the ends of the outline's edge that faces the road. */
export function buildT3ConcourseRoadFacade(
  _group: Object3D,
  _start: PlanPoint,
  _end: PlanPoint,
  _feature: SceneFeature,
  _batchBox: BuildOperations['batchBox'],
): void {}

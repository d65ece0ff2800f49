import type { Group, Object3D } from 'three';
import { atOnce, type BuildSteps } from '../../../scene/blocks/geometry/build-steps';
import type { CityLightingState } from '../../../scene/blocks/lights/city-lighting';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { addGroup } from '../build-tools';
import type { LandmarkSite } from '../scene-data';

export type TaipeiLandmarkGroup = {
  root: Group;
  /** The groups of the selectable sites by their ids; each has `landmarkId` and `status` in its user data. */
  buildings: Map<string, Object3D>;
  /** The mapped buildings in whose place the landmarks stand. */
  replacedIds: Set<string>;
  /** A level from 0 to 1, or the city's state. */
  lighting(state: number | CityLightingState): void;
};

export const buildTaipeiLandmarks = atOnce(buildTaipeiLandmarkSteps);

// Not built yet: the models of the landmarks. Their sites stay empty.
export function* buildTaipeiLandmarkSteps(
  parent: Object3D,
  sites: readonly LandmarkSite[],
  _terrainHeight: GroundHeight,
): BuildSteps<TaipeiLandmarkGroup> {
  yield;
  const replacedIds = new Set(sites.flatMap(({ sourceIds }) => sourceIds));
  return { root: addGroup(parent, '臺北地標'), buildings: new Map(), replacedIds, lighting() {} };
}

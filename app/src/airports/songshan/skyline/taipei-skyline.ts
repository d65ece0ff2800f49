import type { Group, Object3D } from 'three';
import { atOnce, type BuildSteps } from '../../../scene/blocks/geometry/build-steps';
import type { CityLightingState } from '../../../scene/blocks/lights/city-lighting';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { addGroup } from '../build-tools';
import type { CityLandmarkRecord } from '../scene-data';

export type TaipeiSkylineContext = {
  /** Holds a group for each record, under the record's name. */
  root: Group;
  taipei101: Object3D | null;
  taipei101Mall: Object3D | null;
  scenario(name: string): void;
  night(on: boolean): void;
  lighting(state: CityLightingState): void;
};

export const buildTaipeiSkyline = atOnce(buildTaipeiSkylineSteps);

// Not built yet: the high buildings of the skyline.
export function* buildTaipeiSkylineSteps(
  parent: Object3D,
  _records: readonly CityLandmarkRecord[] = [],
  _heightAt: GroundHeight = () => 0,
): BuildSteps<TaipeiSkylineContext> {
  yield;
  const root = addGroup(parent, 'Taipei skyline context · no labels');
  return { root, taipei101: null, taipei101Mall: null, scenario() {}, night() {}, lighting() {} };
}

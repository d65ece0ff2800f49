import type { Object3D } from 'three';
import type { GroundLook } from '../../scene/blocks/geometry/ground-look';
import type { SceneModel } from '../../scene/contracts/scene-model';
import type { SongshanBuildTools, SurfaceBatches } from './build-tools';
import type { TerrainHeight } from './city/basin-terrain';
import type { SongshanData } from './scene-data';

/** The model while it is being built, with the data and tools that its builders share. */
export type SongshanSite = SongshanBuildTools & {
  data: SongshanData;
  groups: SceneModel['groups'];
  features: SceneModel['features'];
  selectables: Object3D[];
  heightAt: TerrainHeight;
  surfaceBatches: SurfaceBatches;
  groundLook: GroundLook;
};

/** How a part of the model reacts to nightfall, and moves in each frame. */
export type FeatureBehaviour = { night(on: boolean): void; update?(dt: number): void };

// Not built yet: the Songshan scene. Without a builder, its page says so.
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { SceneBuilder } from '../../scene/contracts/scene-model';

/** A mapped site of a Taipei landmark. */
export type LandmarkSite = Record<string, unknown>;

export const buildSongshan = undefined as
  | SceneBuilder<AirportSceneData, { landmarkSites?: LandmarkSite[] }>
  | undefined;

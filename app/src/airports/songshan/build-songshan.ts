// Not built yet: the Songshan scene. Without a builder, its page says so.
import type { AirportSceneData } from '../../scene/scene-data';
import type { SceneBuilder } from '../../scene/scene-model';

/** A mapped site of a Taipei landmark. */
export type LandmarkSite = Record<string, unknown>;

export const buildSongshan = undefined as
  | SceneBuilder<AirportSceneData, { landmarkSites?: LandmarkSite[] }>
  | undefined;

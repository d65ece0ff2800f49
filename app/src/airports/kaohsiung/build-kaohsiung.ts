// Not built yet: the Kaohsiung scene. Without a builder, its page says so.
import type { AirportSceneData } from '../../scene/scene-data';
import type { SceneBuilder } from '../../scene/scene-model';
import type { MetroEntrance } from '../../transit/metro-layer';

export const buildKaohsiung = undefined as
  | SceneBuilder<AirportSceneData, { metroEntrances?: MetroEntrance[] }>
  | undefined;

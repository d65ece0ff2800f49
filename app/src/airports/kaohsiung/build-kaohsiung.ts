// Not built yet: the Kaohsiung scene. Without a builder, its page says so.
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { SceneBuilder } from '../../scene/contracts/scene-model';
import type { MetroEntrance } from '../../transit/kit/network-data';

export const buildKaohsiung = undefined as
  | SceneBuilder<AirportSceneData, { metroEntrances?: MetroEntrance[] }>
  | undefined;

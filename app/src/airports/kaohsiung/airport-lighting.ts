// Not built yet: the lamps of Kaohsiung's airfield and apron. None are lit.
import type { AirportSceneData } from '../../scene/scene-data';
import type { SceneModel } from '../../scene/scene-model';

export function addKaohsiungAirportLighting(_model: SceneModel, _data: AirportSceneData): unknown {
  return undefined;
}

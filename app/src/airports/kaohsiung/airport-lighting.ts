// Not built yet: the lamps of Kaohsiung's airfield and apron. None are lit.
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { SceneModel } from '../../scene/contracts/scene-model';

export function addKaohsiungAirportLighting(_model: SceneModel, _data: AirportSceneData): unknown {
  return undefined;
}

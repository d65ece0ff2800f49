// Not built yet: the lamps of Taoyuan's car parks and central roads. None are lit.
import type { AirportSceneData } from '../../scene/scene-data';
import type { SceneModel } from '../../scene/scene-model';

export function addTaoyuanParkingLighting(_model: SceneModel, _data: AirportSceneData): unknown {
  return undefined;
}

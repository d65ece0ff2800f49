// Not built yet: the coach station in the basement of Taoyuan's Terminal 1.
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { SceneModel } from '../../scene/contracts/scene-model';

export type T1BusStation = NonNullable<SceneModel['t1BusStation']>;

/** Null when the airport's ground has no opening for it. */
export function buildT1BusStation(_model: SceneModel, _data: AirportSceneData): T1BusStation | null {
  return null;
}

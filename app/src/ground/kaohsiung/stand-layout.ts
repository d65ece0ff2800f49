// Not built yet: where model aircraft may stand at Kaohsiung.

import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { SceneModel } from '../../scene/contracts/scene-model';

export function createKaohsiungStandLayout(_data: AirportSceneData, _model: SceneModel): StandPlacer | null {
  return null;
}

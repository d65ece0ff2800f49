// Not built yet: whether Kaohsiung's observed aircraft are carried on over the ground. They are not.
import type { AirportSceneData } from '../../scene/contracts/scene-data';

export function isKaohsiungObservedGroundEnabled(_data: AirportSceneData, _preview = false): boolean {
  return false;
}

// Not built yet: the named places around Taichung's airport. There are none.
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import type { TransportGuideData } from '../../transit/buses/taichung-guide';

export function taichungPlaces(_data: AirportSceneData, _guide: TransportGuideData): SceneFeature[] {
  return [];
}

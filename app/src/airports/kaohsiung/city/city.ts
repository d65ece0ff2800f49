// Not built yet: the city and harbour of Kaohsiung. Nothing is added.
import type { SourceLink } from '../../../core/capabilities';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { SceneModel } from '../../../scene/contracts/scene-model';

export const kaohsiungLandmarkSources: SourceLink[] = [];
export const kaohsiungCityNote = '';

export function attachKaohsiungCity(
  _model: SceneModel,
  _data: AirportSceneData,
  _city: unknown,
  _elevation: unknown,
  _horizon: unknown,
): SceneModel['city'] {
  return undefined;
}

// Not built yet: what stands around Kaohsiung's airport. Nothing is added.
import type { SourceLink } from '../../core/capabilities';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { SceneModel, SceneSurroundings } from '../../scene/contracts/scene-model';

export const kaohsiungSurroundingSources: SourceLink[] = [];
export const kaohsiungSurroundingNote = '';

export function attachKaohsiungSurroundings(
  _model: SceneModel,
  _data: AirportSceneData,
): SceneSurroundings | undefined {
  return undefined;
}

// Not built yet: what stands around Kaohsiung's airport. Nothing is added.
import type { SourceLink } from '../../scene/capabilities';
import type { AirportSceneData } from '../../scene/scene-data';
import type { SceneModel, SceneSurroundings } from '../../scene/scene-model';

export const kaohsiungSurroundingSources: SourceLink[] = [];
export const kaohsiungSurroundingNote = '';

export function attachKaohsiungSurroundings(
  _model: SceneModel,
  _data: AirportSceneData,
): SceneSurroundings | undefined {
  return undefined;
}

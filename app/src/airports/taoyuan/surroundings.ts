// Not built yet: coast, hills, towns and roads around Taoyuan's airport. Nothing is added.
import type { ContextBuilding } from '../../scene/blocks/building-classes';
import type { SourceLink } from '../../scene/capabilities';
import type { SceneProgress } from '../../scene/load-status';
import type { AirportSceneData, SceneFeature } from '../../scene/scene-data';
import type { SceneModel, SceneSurroundings } from '../../scene/scene-model';
import type { TaoyuanTerrainPair } from './terrain';

/** The file /static/data/taoyuan-surroundings.json. */
export type TaoyuanSurroundingsData = {
  meta: { bounds: [number, number, number, number] };
  note?: string;
  buildings: ContextBuilding[];
  sources?: SourceLink[];
  /**
   * Members beyond the named ones are accepted too, but as `unknown`, so code must narrow their
   * type before using them.
   */
  [member: string]: unknown;
};

/**
 * Adds `places` as a required member, so a result that isn't `undefined` must carry the list, even
 * if it is empty.
 */
export type TaoyuanSurroundings = SceneSurroundings & { places: SceneFeature[] };

export async function attachTaoyuanSurroundingsAsync(
  _model: SceneModel,
  _data: AirportSceneData,
  _surroundings: TaoyuanSurroundingsData,
  _options: {
    terrainPair: TaoyuanTerrainPair;
    yieldControl(): Promise<unknown>;
    onProgress(step: SceneProgress): void;
    facadePilot: { bounds: [number, number, number, number] };
  },
): Promise<TaoyuanSurroundings | undefined> {
  // The promise resolves without an argument being read: neither `yieldControl` nor `onProgress`
  // is called, so no progress step is reported from here, and callers must handle `undefined`.
  return undefined;
}

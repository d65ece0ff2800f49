// Not built yet: the land around Taoyuan's airport. It is flat.
import type { GroundHeight } from '../../scene/scene-model';

export type TaoyuanTerrain = { height: GroundHeight };
export type TaoyuanTerrainPair = { farTerrain: TaoyuanTerrain; terrain: TaoyuanTerrain };

export function taoyuanTerrainPair(_surroundings: unknown): TaoyuanTerrainPair {
  const flat = { height: () => 0 };
  return { farTerrain: flat, terrain: flat };
}

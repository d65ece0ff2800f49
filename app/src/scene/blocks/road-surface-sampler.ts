// Not built yet: the height of the mapped roads. No road is near anything.
import type { AirportSceneData, PlanPoint } from '../scene-data';
import { type RoadSurface, type SceneModel, terrainHeightAt } from '../scene-model';

export function createRoadSurfaceSampler(
  model: SceneModel,
  _data: AirportSceneData,
  _options: { centers: readonly PlanPoint[] },
): RoadSurface {
  const ground = (x: number, z: number) => terrainHeightAt(model, x, z);
  return { roads: [], at: ground, near: ground };
}

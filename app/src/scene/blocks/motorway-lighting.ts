// Not built yet: lamps along mapped motorways. None are lit; the roads' heights are known to the model.
import { Group, type Object3D } from 'three';
import type { AirportSceneData, PlanPoint } from '../scene-data';
import type { SceneModel } from '../scene-model';
import { createRoadSurfaceSampler } from './road-surface-sampler';

export type MotorwayLighting = { root: Object3D; lamps: readonly unknown[]; roadCount: number };

export function addMotorwayLighting(
  model: SceneModel,
  data: AirportSceneData,
  options: { centers: readonly PlanPoint[] },
): MotorwayLighting {
  model.roadSurface = createRoadSurfaceSampler(model, data, options);
  const lighting: MotorwayLighting = { root: new Group(), lamps: [], roadCount: 0 };
  model.highwayLighting = lighting;
  return lighting;
}

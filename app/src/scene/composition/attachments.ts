import type { PlanPoint } from '../../core/plan';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import { addBusWaitingAreas } from '../../transit/buses/stops';
import { buildPerimeterWall } from '../blocks/airfield/perimeter-wall';
import { finishInSlices } from '../blocks/geometry/sliced-build';
import { addMotorwayLightingInSlices } from '../blocks/lights/motorway-lighting';
import { createRoadSurfaceSampler } from '../blocks/roads/surface-sampler';
import type { SceneFeature } from '../contracts/scene-data';
import { type SceneModel, terrainHeightAt } from '../contracts/scene-model';
import { applyFacilityFacades } from '../render/facility-facades';
import type { RetainedInputs } from '../start/scene-inputs';
import { releaseOnLeave } from './leaving';

type Attaching = RetainedInputs & { model: SceneModel; featureIndex: Map<string, SceneFeature> };

/** What the airport itself gets besides its builder's work: facades, its city, and the features that came with it. */
export async function attachToModel(scene: Attaching): Promise<void> {
  const { traits, data, model, featureIndex } = scene;
  for (const feature of model.cityLandmarkFeatures ?? []) featureIndex.set(feature.id, feature);
  applyFacilityFacades(model, data);
  if (traits.attachInSlices) await finishInSlices(traits.attachInSlices(model, scene));
  const known = new Set(data.features.map(({ id }) => id));
  for (const feature of [...(model.surroundings?.features ?? []), ...(model.city?.landmarks?.features ?? [])]) {
    featureIndex.set(feature.id, feature);
    if (!known.has(feature.id)) data.features.push(feature);
  }
}

/** Lamps, the heights of the roads and the bus stops, once the model stands in the scene. */
export async function addLandside(scene: Attaching): Promise<void> {
  const { traits, data, model, busStops } = scene;
  await traits.addLamps?.(model, scene);
  await yieldToMain();
  const roads = { centers: roadCenters(busStops) };
  if (traits.hasLateSurroundings) model.roadSurface = createRoadSurfaceSampler(model, data, roads);
  else await finishInSlices(addMotorwayLightingInSlices(model, data, roads));
  addBusWaitingAreas(model, busStops);
  data.features.push(...busStops);
}

/** Places near which coaches drive and motorways are lit. */
export const roadCenters = (busStops: readonly SceneFeature[]): PlanPoint[] =>
  busStops.length > 0 ? busStops.map(({ center }) => center) : [[0, 0]];

/** A builder may have made the wall; every other airport has a plan that its page cannot do without. */
export async function addPerimeterWall({ airport, model }: Attaching): Promise<void> {
  if (model.perimeterWall) return;
  const { perimeterPlan } = await import(/* @vite-ignore */ `/static/data/perimeter-${airport}.js`);
  const heightAt = model.city?.terrain?.height ?? model.terrainHeight;
  const wall = buildPerimeterWall(model, perimeterPlan, heightAt);
  model.perimeterWall = wall;
  releaseOnLeave(wall);
}

export const terrainOf = (model: SceneModel) => (x: number, z: number) => terrainHeightAt(model, x, z);

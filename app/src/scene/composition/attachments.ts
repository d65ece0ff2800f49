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
import { disposeOnLeave } from './leaving';

/** The airport as its builder returns it. The functions below add what is missing. */
type UnfinishedScene = RetainedInputs & { model: SceneModel; featureIndex: Map<string, SceneFeature> };

/** Adds facades to the airport's buildings, then the airport's surroundings, whose features become selectable. */
export async function addFacadesAndSurroundings(scene: UnfinishedScene): Promise<void> {
  const { airportDefinition, data, model } = scene;
  applyFacilityFacades(model, data);
  if (airportDefinition.addSurroundingsInSlices)
    await finishInSlices(airportDefinition.addSurroundingsInSlices(model, scene));
  registerModelFeatures(scene);
}

/** Makes those features selectable that are only in the model, not in the airport's data. */
function registerModelFeatures({ data, model, featureIndex }: UnfinishedScene): void {
  // These stay out of `data.features`. Otherwise the search, which also reads them from the model, would list them
  // twice.
  for (const feature of model.cityLandmarkFeatures ?? []) featureIndex.set(feature.id, feature);
  const knownIds = new Set(data.features.map(({ id }) => id));
  for (const feature of [...(model.surroundings?.features ?? []), ...(model.city?.landmarks?.features ?? [])]) {
    featureIndex.set(feature.id, feature);
    if (!knownIds.has(feature.id)) data.features.push(feature);
  }
}

/** Adds the lamps, then the bus stops, and measures how high the roads lie (`model.roadSurface`). */
export async function addLampsAndBusStops(scene: UnfinishedScene): Promise<void> {
  const { airportDefinition, data, model, busStops } = scene;
  await airportDefinition.addLamps?.(model, scene);
  await yieldToMain();
  const nearAirport = { centers: getAirportPoints(busStops) };
  // Motorways of large surroundings are built later, with their lamps. Until then, only the roads' heights are needed.
  const areMotorwaysBuiltLater = airportDefinition.hasLargeSurroundings;
  if (areMotorwaysBuiltLater) model.roadSurface = createRoadSurfaceSampler(model, data, nearAirport);
  else await finishInSlices(addMotorwayLightingInSlices(model, data, nearAirport)); // sets `roadSurface`, too
  addBusWaitingAreas(model, busStops);
  data.features.push(...busStops);
}

/**
 * Returns the points that mark where the airport is: its bus stops, or else the scene's origin. Coaches drive, and
 * motorways have lamps, only near these points.
 */
export function getAirportPoints(busStops: readonly SceneFeature[]): PlanPoint[] {
  const sceneOrigin: PlanPoint = [0, 0];
  return busStops.length > 0 ? busStops.map(({ center }) => center) : [sceneOrigin];
}

/** Builds the wall around the airport, unless the airport's builder has done so. Fails if its plan cannot be loaded. */
export async function addPerimeterWall({ airport, model }: UnfinishedScene): Promise<void> {
  if (model.perimeterWall) return;
  const { perimeterPlan } = await import(/* @vite-ignore */ `/static/data/perimeter-${airport}.js`);
  const heightAt = model.city?.terrain?.height ?? model.terrainHeight;
  const wall = buildPerimeterWall(model, perimeterPlan, heightAt);
  model.perimeterWall = wall;
  disposeOnLeave(wall);
}

export const createTerrainHeightLookup = (model: SceneModel) => (x: number, z: number) => terrainHeightAt(model, x, z);

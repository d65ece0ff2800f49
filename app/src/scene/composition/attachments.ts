import type { PlanPoint } from '../../core/plan';
import type { KaohsiungStandLayout } from '../../ground/kaohsiung/layout/stand-layout';
import { addBusWaitingAreas } from '../../transit/buses/stops';
import { buildPerimeterWall } from '../blocks/airfield/perimeter-wall';
import { type BuildSteps, finishInSlices } from '../blocks/geometry/build-steps';
import { addMotorwayLightingSteps } from '../blocks/lights/motorway-lighting';
import { createRoadSurfaceSampler } from '../blocks/roads/surface-sampler';
import type { SceneFeature } from '../contracts/scene-data';
import { type SceneModel, terrainHeightAt } from '../contracts/scene-model';
import { applyFacilityFacades } from '../render/facility-facades';
import type { LastingInputs } from '../start/scene-inputs';
import { releaseOnLeave } from './leaving';

type Attaching = LastingInputs & { model: SceneModel; featureIndex: Map<string, SceneFeature> };

/** What the airport itself gets besides its builder's work: facades, its city, its lamps. */
export async function attachToModel(scene: Attaching): Promise<{ standLayout: KaohsiungStandLayout | null }> {
  const { data, model, featureIndex } = scene;
  for (const feature of model.cityLandmarkFeatures ?? []) featureIndex.set(feature.id, feature);
  applyFacilityFacades(model, data);
  if (!scene.kaohsiung) return { standLayout: null };
  // Before anything is drawn together: a mesh of many buildings would cover the aprons between them.
  const standLayout = await finishInSlices(scene.kaohsiung.createKaohsiungStandLayoutSteps(data, model));
  await finishInSlices(attachKaohsiungSteps(scene, scene.kaohsiung));
  return { standLayout };
}

function* attachKaohsiungSteps(
  { data, model, featureIndex }: Attaching,
  kaohsiung: NonNullable<Attaching['kaohsiung']>,
): BuildSteps<void> {
  yield* kaohsiung.drawKaohsiungTogetherSteps(model);
  yield* kaohsiung.attachKaohsiungSurroundingSteps(model, data);
  if (!kaohsiung.files) return;
  const { city, elevation, horizon } = kaohsiung.files;
  const attached = yield* kaohsiung.attachKaohsiungCitySteps(model, data, city, elevation, horizon);
  const known = new Set(data.features.map(({ id }) => id));
  for (const feature of attached.landmarks.features) {
    featureIndex.set(feature.id, feature);
    if (!known.has(feature.id)) data.features.push(feature);
  }
}

/** Lamps, the heights of the roads and the bus stops, once the model stands in the scene. */
export async function addLandside({
  airport,
  data,
  model,
  featureIndex,
  busStops,
  kaohsiung,
}: Attaching): Promise<void> {
  if (airport === 'RCMQ') {
    for (const feature of model.surroundings?.features ?? []) {
      featureIndex.set(feature.id, feature);
      data.features.push(feature);
    }
  }
  if (airport === 'RCTP') {
    const { addTaoyuanParkingLighting } = await import('../../airports/taoyuan/parking/lighting');
    addTaoyuanParkingLighting(model, data);
  }
  kaohsiung?.addKaohsiungAirportLighting(model, data);

  const roads = { centers: roadCenters(busStops) };
  if (airport === 'RCTP') {
    model.roadSurface = createRoadSurfaceSampler(model, data, roads); // its motorways come with the surroundings
  } else {
    await finishInSlices(addMotorwayLightingSteps(model, data, roads));
  }
  addBusWaitingAreas(model, busStops);
  data.features.push(...busStops);
}

/** Places near which coaches drive and motorways are lit. */
export const roadCenters = (busStops: readonly SceneFeature[]): PlanPoint[] =>
  busStops.length > 0 ? busStops.map(({ center }) => center) : [[0, 0]];

/** Taichung's builder makes its own wall; every other airport has a plan that its page cannot do without. */
export async function addPerimeterWall({ airport, model }: Attaching): Promise<void> {
  if (airport === 'RCMQ') return;
  const { perimeterPlan } = await import(/* @vite-ignore */ `/static/data/perimeter-${airport}.js`);
  const heightAt = model.city?.terrain?.height ?? model.terrainHeight;
  const wall = buildPerimeterWall(model, perimeterPlan, heightAt);
  model.perimeterWall = wall;
  releaseOnLeave(wall);
}

export const terrainOf = (model: SceneModel) => (x: number, z: number) => terrainHeightAt(model, x, z);

/*
 * Assembles the whole city on a scene model, in an order set by what each step needs. The coast
 * comes first, since it returns the terrain height on which buildings, roads, landmarks and lamps
 * are placed. Landmark features and the road list are then handed to the street lights, and the
 * ground texture is marked last. The result is stored on the model, which is how a later call
 * finds it.
 */
import type { Group } from 'three';
import type { ContextBuildingGroup } from '../../../scene/blocks/buildings/context-buildings';
import { buildContextLandmarksInSlices } from '../../../scene/blocks/buildings/context-landmarks';
import { drawSurroundingsTextureInSlices } from '../../../scene/blocks/geometry/ground-pictures';
import { type SlicedBuild, withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import type { RoadLampNetwork } from '../../../scene/blocks/lights/road-lamps';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { SceneModel } from '../../../scene/contracts/scene-model';
import { buildCityBuildingsInSlices } from './blocks';
import { cityBounds } from './bounds';
import { buildCoastInSlices } from './coast';
import { kaohsiungCityFeatures } from './features-table';
import { buildKaohsiungLandmarksInSlices, type KaohsiungLandmarks } from './landmarks/landmarks';
import type { ElevationGrid, KaohsiungCityData, KaohsiungHorizonData } from './records';
import { buildCityRoadsInSlices, listCityRoads } from './roads';
import type { KaohsiungSkyline } from './skyline';
import { addKaohsiungCityStreetLightsInSlices } from './street-lights';
import type { TerrainHeightField } from './terrain';

export { kaohsiungLandmarkSources } from './landmarks/landmarks';

/**
 * `buildingCount` covers the regional blocks that were built, whereas `sourceBuildingCount` covers
 * all buildings in the map data, including those drawn in another way.
 */
export type KaohsiungCityContext = {
  root: Group;
  buildings: ContextBuildingGroup;
  landmarks: KaohsiungLandmarks;
  streetLights: RoadLampNetwork;
  skyline: KaohsiungSkyline;
  roads: Group;
  terrain: TerrainHeightField;
  data: KaohsiungCityData;
  buildingCount: number;
  sourceBuildingCount: number;
  roadCount: number;
};

/**
 * The sampling steps of 120 m and 600 m are written into this text, not read from the grids, so it
 * has to be changed together with the elevation data.
 */
export const kaohsiungCityNote =
  '市區、港池、旗津與海岸依 OSM；平原低地與孤立取樣突起經平整，連續山丘採 120m 地形取樣，遠景以 600m 取樣接續海岸與山勢。建物高度、道路寬度、橋墩及軌道高程為估計，並非現場測量或即時交通。未繪輪廓的街廓依門牌坐標估計。';

const GROUND_TEXTURE_CELL_M = 40; // this coarse, because the city is 32 km long

/**
 * Builds the city around the airport: coast and hills, buildings, roads, landmarks and lamps. Returns the existing city
 * if the model already has one.
 */
export const attachKaohsiungCity = withoutPauses(attachKaohsiungCityInSlices);

/**
 * The form that pauses between steps. It takes the same arguments as `attachKaohsiungCity`, and
 * its return value is the finished city.
 */
export function* attachKaohsiungCityInSlices(
  model: SceneModel,
  airport: AirportSceneData,
  city: KaohsiungCityData,
  elevation: ElevationGrid,
  horizon?: KaohsiungHorizonData,
): SlicedBuild<KaohsiungCityContext> {
  // Both inputs must belong to this airport. The check comes before anything is added, so a wrong
  // pairing leaves the model untouched.
  if (airport.meta.icao !== 'RCKH' || city.meta.airport !== 'RCKH') throw new Error('KHH city scope required');
  if (model.city) return model.city as KaohsiungCityContext;

  // An airport without a mapped boundary gives an empty ring here.
  const boundary = airport.meta.airport_boundary?.points ?? [];
  const { root, terrain } = yield* buildCoastInSlices(model, boundary, city, elevation, horizon);
  const { height } = terrain;
  const { skyline, featureBlocks, buildings, buildingCount } = yield* buildCityBuildingsInSlices(
    model.groups.buildings,
    city,
    height,
  );
  // One list serves the roads, the lamps and `roadCount`, so the three agree on which roads exist.
  const roadList = listCityRoads(city.roads);
  const roads = yield* buildCityRoadsInSlices(model.groups.roads, roadList, height, airport.roads, model.groundLook);
  const landmarks = yield* buildKaohsiungLandmarksInSlices(model, height);
  const landmarkFeatures = kaohsiungCityFeatures.filter(({ kind }) => kind !== 'road');
  // These features have to join the landmarks before the street lights are built, because that
  // step receives the same list.
  landmarks.features.push(...(yield* buildContextLandmarksInSlices(model, landmarkFeatures, height)));
  yield;
  const streetLights = yield* addKaohsiungCityStreetLightsInSlices(
    model,
    airport,
    city,
    height,
    landmarks.features,
    roadList,
  );
  // Reads the lamp networks that the model holds at this moment. A network added afterwards would
  // leave no mark on the ground.
  yield* markBuiltUpGroundInSlices(model, airport, city);

  for (const { lighting } of [buildings, landmarks, featureBlocks, skyline, streetLights]) model.lights.add(lighting);
  const context: KaohsiungCityContext = {
    root,
    buildings,
    landmarks,
    streetLights,
    skyline,
    roads,
    terrain,
    data: city,
    buildingCount,
    sourceBuildingCount: city.buildings.length,
    roadCount: roadList.length,
  };
  // Set at the very end, so `model.city` never holds a half-built city.
  model.city = context;
  return context;
}

/**
 * Finds built-up areas by the positions of street lamps and houses, and marks them in the ground texture. The ground
 * there looks paved by day and glows at night, which stands in for the many lanes that are not drawn.
 */
function* markBuiltUpGroundInSlices(
  { groundLook, contextReviewLights: roadLampNetworks = [] }: SceneModel,
  airport: AirportSceneData,
  city: KaohsiungCityData,
): SlicedBuild<void> {
  // Without a ground look there is nothing to receive the texture, and the costly drawing is
  // skipped.
  if (!groundLook) return;
  const roadLamps = roadLampNetworks.flatMap(({ lamps }) => lamps.map(({ center }) => center));
  // Building centres are plan points [x, z]. They get a height of 0 to match the three coordinates
  // of the lamp centres, so both can go into one list.
  const buildingCentres = city.buildings.map(({ center: [x, z] }) => [x, 0, z] as const);
  const builtUpPoints = [...roadLamps, ...buildingCentres];
  yield;
  // With cells of 40 m, a length of 32 km takes about 800 cells.
  const surroundings = {
    bounds: cityBounds(city),
    water: [city.waterSurface],
    lamps: builtUpPoints,
    yards: city.yardSurface,
    cellM: GROUND_TEXTURE_CELL_M,
  };
  groundLook.setSurroundingsTexture(yield* drawSurroundingsTextureInSlices(airport, surroundings));
}

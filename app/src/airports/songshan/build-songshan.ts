/*
 * Builds the whole scene as a generator, so that the caller can pause between steps. Terrain comes
 * first, because its height function places most of what follows. The shared `site` then carries
 * data, groups, materials and queued surfaces from builder to builder. Once the features and the
 * city stand, meshes are merged and queued surfaces drawn. Finally the parts' light switches are
 * registered with the model, which passes on changes of street light and night.
 */
import { Group } from 'three';
import { buildContextLandmarksInSlices } from '../../scene/blocks/buildings/context-landmarks';
import { addGroup } from '../../scene/blocks/geometry/scene-objects';
import { type SlicedBuild, withoutPauses } from '../../scene/blocks/geometry/sliced-build';
import { createSceneLights } from '../../scene/contracts/scene-lights';
import type { SceneModel } from '../../scene/contracts/scene-model';
import { buildSongshanBoardingBridges } from './airfield/boarding-bridges';
import { buildPavements } from './airfield/pavements';
import { addRunwayLights } from './airfield/runway';
import { createBuildTools, createSurfaceBatches, mergeMeshesBySharedMaterial } from './build-tools';
import { createTaipeiBasinTerrainInSlices } from './city/basin-terrain';
import { buildCityInSlices, skylineRecords } from './city/context';
import { buildGroundInSlices, createGroundLookInSlices } from './city/ground';
import { buildMedianLampsInSlices } from './city/median-lamps';
import { buildCityParksAndPathsInSlices } from './city/parks';
import { createApronPanelMaterial } from './city/paving';
import { buildTaipeiRiverBridgesInSlices } from './city/river-bridges';
import { buildTaipeiRoadSurfacesInSlices } from './city/road-surfaces';
import { CIVIC_SQUARE_PARK_ID, GRAND_HOTEL_HILL, nangangStationRecords, taipeiEastRiverReach } from './city/tables';
import { buildFeaturesInSlices } from './features';
import { addCityLandmarkFeatures, type LandmarkReviewEntry, listLandmarks } from './landmark-review';
import { buildTaipeiLandmarksInSlices } from './landmarks/taipei-landmarks';
import { buildSongshanForecourtInSlices } from './landside/forecourt';
import { buildSongshanForecourtLampsInSlices } from './landside/forecourt-lamps';
import { createSongshanMaterials, setPaletteNight } from './palette';
import type { LandmarkSite, SongshanData } from './scene-data';
import type { SongshanSite } from './site';
import { buildTaipeiSkylineInSlices } from './skyline/taipei-skyline';
import { createFacadeLightSwitch } from './terminals/facade-signs';

export type SongshanOptions = { landmarkSites?: readonly LandmarkSite[] | undefined };
export type SongshanModel = SceneModel & { landmarkReview: LandmarkReviewEntry[] };

/**
 * Emissive intensity of the roads at a street light level of 1; a level of 0.5 gives 0.1.
 */
const ROAD_GLOW = 0.2;

/** Like `buildSongshanInSlices`, but runs in one go. */
export const buildSongshan = withoutPauses(buildSongshanInSlices);

/** Builds the airport and the city in time slices. Later parts are placed on or beside earlier ones. */
export function* buildSongshanInSlices(
  data: SongshanData,
  { landmarkSites = [] }: SongshanOptions = {},
): SlicedBuild<SongshanModel> {
  const { forecourt, roads, waterSurface = [] } = data;
  // As this is a generator, the error appears at the first step and not at the call itself.
  if (!forecourt) throw new Error('松山機場的航站前廣場資料不完整，請重新載入');
  const root = new Group();
  root.name = 'Taipei Songshan · airport and river landscape';
  const groups = {
    terrain: addGroup(root, 'terrain'),
    airfield: addGroup(root, 'airfield'),
    roads: addGroup(root, 'roads'),
    buildings: addGroup(root, 'buildings'),
    gates: addGroup(root, 'gates'),
  };
  const mats = createSongshanMaterials();
  const groundLook = yield* createGroundLookInSlices(data, mats);
  yield;
  // Hills are left out on water, so the added river reach must be part of the polygons given to
  // the terrain.
  const water = [...waterSurface, ...taipeiEastRiverReach];
  // The mapped buildings decide where hills in the dense city are levelled; the last argument
  // exempts one hill from that.
  const hills = yield* createTaipeiBasinTerrainInSlices(data.terrainElevation, water, data.context, [GRAND_HOTEL_HILL]);
  const { height: heightAt } = hills;
  const surfaceBatches = createSurfaceBatches();
  // `features` and `selectables` start empty and go into the model as the same objects, so entries
  // that builders add to them appear there without copying.
  const site: SongshanSite = {
    ...createBuildTools(mats),
    data,
    groups,
    features: new Map(),
    selectables: [],
    heightAt,
    surfaceBatches,
    groundLook,
  };
  yield;
  yield* buildGroundInSlices(site, hills);
  yield* buildContextLandmarksInSlices(site, nangangStationRecords, heightAt);
  // The same material instance goes to the pavements here and to the lamp builder below. With a
  // copy, changes made there would not show on the aprons.
  const apronMaterial = groundLook.addGroundDetail(createApronPanelMaterial(mats.concrete), 'panels');
  buildPavements(site, apronMaterial);
  yield;

  // The bridges come before the roads, because the road builder needs their decks.
  const riverBridges = yield* buildTaipeiRiverBridgesInSlices(groups.roads, roads, heightAt);
  const { asphalt, paint } = mats;
  const road = yield* buildTaipeiRoadSurfacesInSlices({
    group: groups.roads,
    roads,
    heightAt,
    railedDecks: riverBridges.decks,
    asphalt,
    paint,
    surfaceBatches,
  });
  groundLook.addGroundDetail(road, 'paving');
  const houses = data.context.map(({ points }) => points);
  const medianLamps = yield* buildMedianLampsInSlices(groups.roads, roads, heightAt, data.roadLightingTracks, houses);

  const animated = yield* buildFeaturesInSlices(site);
  buildSongshanBoardingBridges(groups.gates, data.bridges, site);
  yield;
  const forecourtModel = yield* buildSongshanForecourtInSlices(groups.roads, forecourt);
  groundLook.addGroundDetail(forecourtModel.materials.road, 'paving');
  groundLook.addGroundDetail(forecourtModel.materials.white, 'paint');
  yield;
  // If the landmarks include the civic square, the mapped park with the matching id is left out,
  // or both would stand in the same place.
  const replacesPark = landmarkSites.some(({ id }) => id === 'civic-square');
  const { city_parks: mappedParks = [] } = data;
  const parksToBuild = replacesPark ? mappedParks.filter(({ id }) => String(id) !== CIVIC_SQUARE_PARK_ID) : mappedParks;
  const landmarkRings = landmarkSites.flatMap(({ rings }) => rings);
  // The parks get a copy of the data with the shorter list, so `data` itself keeps all its parks.
  const parks = yield* buildCityParksAndPathsInSlices(
    groups.terrain,
    { ...data, city_parks: parksToBuild },
    heightAt,
    groundLook.addGroundDetail,
    landmarkRings,
    houses,
  );
  yield;

  const skyline = yield* buildTaipeiSkylineInSlices(groups.buildings, skylineRecords(data), heightAt);
  const landmarks = yield* buildTaipeiLandmarksInSlices(groups.buildings, landmarkSites, heightAt);
  const landmarkReview = listLandmarks(landmarks, skyline, site.features);
  const cityLandmarkFeatures = addCityLandmarkFeatures(landmarkReview, skyline, site);
  yield;
  // Comes after the landmarks, since it needs the ids of the buildings that they replace.
  const city = yield* buildCityInSlices(site, landmarks.replacedIds);

  // The set ensures that a feature that is also a child of `gates` is merged only once. This runs
  // before the queued surfaces are drawn, so their meshes in `gates` are not visited.
  for (const object of new Set([...site.features.values(), ...groups.gates.children])) {
    mergeMeshesBySharedMaterial(object, mats);
    yield;
  }
  // Strips reach the scene only here. One queued later would not be drawn, so all builders that
  // use the batches must have run.
  yield* surfaceBatches.finish();
  const runwayLights = addRunwayLights(site);
  yield;
  const airportLamps = yield* buildSongshanForecourtLampsInSlices(groups.buildings, {
    data: { ...data, forecourt },
    roadParent: groups.roads,
    apronParent: groups.airfield,
    apronMaterial,
    pavingMaterial: forecourtModel.materials.paving,
  });
  yield;
  const switchFacades = createFacadeLightSwitch(root);

  const nightParts = [forecourtModel, airportLamps, ...animated, runwayLights];
  // Parts without an `update` contribute an empty list, so the loop run on each update needs no
  // check.
  const updates = [...animated, runwayLights].flatMap(({ update }) => update ?? []);
  const model: SongshanModel = {
    root,
    groups,
    features: site.features,
    selectables: site.selectables,
    materials: mats,
    planned: [],
    landmarkReview,
    cityLandmarkFeatures,
    contextReviewLights: [medianLamps],
    terrainHeight: heightAt,
    groundLook,
    scenario: (name) => skyline.scenario(name),
    ...createSceneLights(),
    update(dt = 0) {
      for (let i = 0; i < updates.length; i++) updates[i](dt);
    },
  };
  for (const { lighting } of [landmarks, city, skyline, medianLamps, parks]) model.lights.add(lighting);
  // The street light is a level, so these parts can be dimmed; the callback below passes on
  // `night` to the parts that are switched.
  model.lights.add(({ street }) => {
    road.emissiveIntensity = ROAD_GLOW * street;
    riverBridges.night(street);
    groundLook.setStreetLightLevel(street);
  });
  model.lights.add(({ night }) => {
    for (const part of nightParts) part.night(night);
    setPaletteNight(mats, night);
    switchFacades(night);
  });
  return model;
}

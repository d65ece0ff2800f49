/*
 * Builds the three.js model of Taoyuan Airport as a generator that yields between steps, so that a
 * caller can spread the work over time. Materials and the ground's look come first, then a shared
 * `site` object passes through the builders, which add meshes to its layer groups and enter what
 * can be selected in its maps and lists. Batched shapes become meshes only after the builders have
 * run. Materials for the night are collected next, before the airfield lights join the scene.
 * Last, the scene model is put together and its light listeners are connected.
 */
import { Group, type Material, Mesh, type Object3D } from 'three';
import { standGuideSegments } from '../../aircraft/placement/taoyuan-gate-plans';
import type { PlanPoint } from '../../core/plan';
import { buildRunwayMarkings } from '../../scene/blocks/airfield/runway-markings';
import { buildContextBuildings, type ContextBuildingGroup } from '../../scene/blocks/buildings/context-buildings';
import { createGroundLook, type GroundLook } from '../../scene/blocks/geometry/ground-look';
import { drawSurroundingsTextureInSlices, drawWearTextureInSlices } from '../../scene/blocks/geometry/ground-pictures';
import { addGroup } from '../../scene/blocks/geometry/scene-objects';
import { type SlicedBuild, withoutPauses } from '../../scene/blocks/geometry/sliced-build';
import { buildRibbonGeometry, surfaceLayerHeights } from '../../scene/blocks/geometry/surface-geometry';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import { createSceneLights } from '../../scene/contracts/scene-lights';
import type { SceneModel } from '../../scene/contracts/scene-model';
import { buildT1BusStation } from '../../transit/buses/t1-bus-station';
import { addRunwayEdgeLights, buildTaoyuanRunwayEndPaving } from './airfield/details';
import { buildAprons, buildStands, buildTaxiways, buildTerrain, MODEL_BOUNDS } from './airfield/ground-surfaces';
import { buildGateGroups, buildJetBridgesInSlices } from './airfield/jet-bridges';
import { addAirfieldNightLightsInSlices } from './airfield/lights';
import { createBuildOperations, type TaoyuanSite } from './build-operations';
import { BUILDING_KINDS, buildBuildingInSlices, findReplacedBuildings } from './dispatch-table';
import { applyTransparentGlazing, collectNightMaterials, switchNightGlow } from './night-glow';
import { createTaoyuanMaterials, paletteMaterial, type TaoyuanMaterials, tagForNight } from './palette';
import { buildLandsideInSlices } from './parking/landside-parking';
import { plantForecourtTrees } from './roads/forecourt-trees';
import { buildTaoyuanRoadsInSlices, patchT2ForecourtRoads } from './roads/mapped-roads';
import { createScenarioSwitch } from './scenarios';
import { COUNTRYSIDE } from './surroundings/terrain';
import { buildParkingPodium } from './terminals/podiums';

/**
 * Keep this above `surfaceLayerHeights.runway`, the height of the asphalt strip, or the paint
 * disappears under it.
 */
const RUNWAY_PAINT_Y = 0.32;
/**
 * Features of these kinds do not keep surrounding buildings away. The outlines of all other kinds
 * do.
 */
const NOT_BUILDINGS = new Set(['runway', 'gate', 'stand']);

/** Builds the whole airport without a pause. It is day in the new model, and planned buildings look finished. */
export const buildTaoyuan = withoutPauses(buildTaoyuanInSlices);

/** Builds the whole airport in time slices. */
export function* buildTaoyuanInSlices(source: AirportSceneData): SlicedBuild<SceneModel> {
  // In a generator this error comes with the first step, not with the call itself.
  if (source.meta.icao !== 'RCTP') throw new Error('桃園建模器無法處理此機場');
  // A shallow copy: the caller's object keeps its own road list. The steps below must read `data`,
  // not `source`, or the forecourt roads return to their mapped places.
  const data = { ...source, roads: patchT2ForecourtRoads(source.roads) };
  const root = new Group();
  root.name = 'Taoyuan Airport · exterior reconstruction';
  const groups = addLayerGroups(root);
  const mats = createTaoyuanMaterials();
  // This material is not part of `mats`, so it is handed on by itself to the ground look, the
  // aprons and the night lights. All three need this same object.
  const plannedApronMaterial = paletteMaterial(0xb5b9be);
  const groundLook = yield* createGroundLookInSlices(data, mats, plannedApronMaterial);
  // Cloned, so that the settings for the night apply to this steel alone and `mats.steel` keeps
  // its own. The glass below is cloned for the same reason.
  const buildingSteel = tagForNight(mats.steel.clone(), {
    surfaceLight: true,
    nightGlow: 0.035,
    nightColor: 0x58707e,
  });
  const jetBridgeWindows = tagForNight(mats.glass.clone(), { glazingNightGlow: 0.45 });
  jetBridgeWindows.name = 'Jet bridge illuminated windows';
  // `finishBatches` stays out of `site`: the builders may add to batches, but only this function
  // ends them, after the last builder.
  const { finishBatches, ...operations } = createBuildOperations(mats.yellow);
  // The builders fill `features`, `selectables` and `planned` in place, and the finished model
  // takes over the same collections.
  const site: TaoyuanSite = {
    ...operations,
    data,
    groups,
    features: new Map(),
    selectables: [],
    planned: [],
    mats,
    buildingSteel,
    jetBridgeWindows,
  };

  yield;
  buildTerrain(site, groundLook.addGroundDetail);
  // The spread makes a new object, but its maps, lists and groups are still those of `site`, so
  // what the landside enters there is not lost.
  yield* buildLandsideInSlices({ ...site, addGroundDetail: groundLook.addGroundDetail, terminalOwnsP4: true });
  buildAprons(site, plannedApronMaterial);
  yield;
  buildParkingPodium(site);
  yield;
  buildTaxiways(site);
  yield;
  buildStands(site);
  yield* buildTaoyuanRoadsInSlices(site);
  const surroundingBuildings = buildSurroundingBuildings(site);
  yield;
  buildRunways(site);
  yield* buildBuildingsInSlices(site);
  yield* buildJetBridgesInSlices(site);
  buildGateGroups(site);
  yield;
  // Reaches just the meshes that are in the group by now, so it must follow the builders of
  // buildings. Batched meshes get their shadow settings in the loop below.
  groups.buildings.traverse((object) => {
    if (object instanceof Mesh) object.receiveShadow = false;
  });
  plantForecourtTrees(site);
  for (const mesh of finishBatches()) {
    // A batch whose parent hangs directly in the airfield layer, such as one in a runway's group,
    // neither casts nor receives shadows. A batch within the buildings casts but does not receive,
    // and the remaining ones do both.
    mesh.castShadow = mesh.parent!.parent !== groups.airfield;
    mesh.receiveShadow = mesh.castShadow && !isWithin(mesh, groups.buildings);
  }

  yield;
  // collected before the airfield lights are added, because those switch their own materials
  const nightMaterials = collectNightMaterials(root);
  // The lights get a copy of the features with swapped thresholds. `site.data` keeps the order of
  // the source, which the runway markings read together with `reverse: true`.
  const airfieldLights = yield* addAirfieldNightLightsInSlices({
    data: { ...data, features: data.features.map(swapDisplacedThresholds) },
    groups,
    features: site.features,
    apronMaterials: [mats.concrete, plannedApronMaterial],
  });
  applyTransparentGlazing(nightMaterials);
  yield;

  // T3 is looked up through a function, so the scenario switch finds whatever group the map holds
  // when it asks. The listeners below need `model.lights`, which the spread of
  // `createSceneLights()` brings in.
  const model: SceneModel = {
    root,
    groups,
    features: site.features,
    planned: site.planned,
    selectables: site.selectables,
    materials: mats,
    groundLook,
    scenario: createScenarioSwitch(site.planned, () => site.features.get('T3')),
    ...createSceneLights(),
  };
  model.lights.add(surroundingBuildings.lighting);
  model.lights.add(({ street }) => groundLook.setStreetLightLevel(street));
  // One listener drives both the airfield lights and the glowing materials, so the two get the
  // same night value.
  model.lights.add(({ night }) => {
    airfieldLights.night(night);
    switchNightGlow(nightMaterials, night);
  });
  // Comes last because it receives the model itself, with groups and lights in place. Without a
  // mapped opening there is no station, and the field is null.
  model.t1BusStation = data.surfaceLayout?.t1_bus_opening ? buildT1BusStation(model, data) : null;
  return model;
}

/**
 * Creates the ground's look: the grain and wear of grass, concrete and asphalt, and the faint light on them at night.
 */
function* createGroundLookInSlices(
  data: AirportSceneData,
  mats: TaoyuanMaterials,
  plannedApronMaterial: Material,
): SlicedBuild<GroundLook> {
  const look = createGroundLook({ countryside: COUNTRYSIDE, axis: findRunwayDirection(data) });
  look.addGroundDetail(mats.grass, 'open');
  look.addGroundDetail(mats.yellow, 'paint');
  // The planned apron gets the same detail as the existing concrete, so the two differ by their
  // own material settings and not by their grain.
  for (const material of [mats.concrete, plannedApronMaterial]) look.addGroundDetail(material, 'concrete');
  for (const material of [mats.taxi, mats.asphalt, mats.road]) look.addGroundDetail(material, 'paving');
  // The result may be empty. The look then goes on without a wear texture.
  const wear = yield* drawWearTextureInSlices(data, standGuideSegments(data));
  if (wear) look.setWearTexture(wear);
  yield;
  look.setSurroundingsTexture(
    yield* drawSurroundingsTextureInSlices(data, { bounds: MODEL_BOUNDS, water: [], lamps: [] }),
  );
  return look;
}

/** Returns a vector along the first runway, not normalized, or +x if there is no runway. */
function findRunwayDirection({ features }: AirportSceneData): PlanPoint {
  // A runway with fewer than two points has no direction and is passed over in favour of the next
  // one.
  const runway = features.find(({ kind, points }) => kind === 'runway' && (points?.length ?? 0) > 1);
  if (!runway?.points) return [1, 0];
  const [start, end] = [runway.points[0], runway.points.at(-1)!];
  // Only the two ends count, not the points between them: a runway from [100, 50] to [3100, 450]
  // gives [3000, 400].
  return [end[0] - start[0], end[1] - start[1]];
}

function addLayerGroups(root: Group): SceneModel['groups'] {
  return {
    terrain: addGroup(root, 'terrain'),
    airfield: addGroup(root, 'airfield'),
    roads: addGroup(root, 'roads'),
    buildings: addGroup(root, 'buildings'),
    gates: addGroup(root, 'gates'),
  };
}

/**
 * Builds the mapped buildings that are not features of the airport. Usually `data.context` has none yet, because they
 * are loaded later.
 */
function buildSurroundingBuildings({ data, groups, features, selectables }: TaoyuanSite): ContextBuildingGroup {
  const boundary = data.meta.airport_boundary?.points;
  // A feature with parts gives one outline for each part, and its own outline is then not used.
  // Entries without points are dropped.
  const outlines = data.features
    .filter((feature) => !NOT_BUILDINGS.has(feature.kind))
    .flatMap((feature) => (feature.parts ?? [feature]).map((part) => part.points))
    .filter((points): points is PlanPoint[] => points !== undefined);
  // Whatever the airport models itself, car parks included, is excluded, or buildings would stand
  // inside each other. The area within the airport boundary stays unlit; without a boundary no
  // area does.
  const surroundingBuildings = buildContextBuildings(groups.buildings, data.context, {
    selectionId: (building) => building.selection_id ?? null,
    sparseLighting: true,
    unlitAreas: boundary ? [boundary] : [],
    exclude: [...outlines, ...data.parking.map((parking) => parking.points)],
  });
  // Entered like the airport's own features, so that a selection finds these groups by id in the
  // same map.
  for (const [id, group] of surroundingBuildings.selectionGroups) {
    features.set(id, group);
    selectables.push(group);
  }
  return surroundingBuildings;
}

function buildRunways(site: TaoyuanSite): void {
  const { data, groups, mats } = site;
  for (const runway of data.features) {
    if (runway.kind !== 'runway') continue;
    const group = addFeatureGroup(site, groups.airfield, runway);
    // Missing points or a missing width lead to an empty strip instead of an error.
    const strip = buildRibbonGeometry(runway.points ?? [], runway.width ?? 0, surfaceLayerHeights.runway);
    const surface = new Mesh(strip, mats.asphalt);
    surface.receiveShadow = true;
    surface.userData.featureId = runway.id;
    group.add(surface);
    // runway points start at the 23 end, but runway names start with 05
    buildRunwayMarkings(group, runway, mats.white, { reverse: true, height: RUNWAY_PAINT_Y });
    buildTaoyuanRunwayEndPaving(group, runway, mats.yellow);
    addRunwayEdgeLights(group, runway, mats);
  }
}

function* buildBuildingsInSlices(site: TaoyuanSite): SlicedBuild<void> {
  const replaced = findReplacedBuildings(site.data);
  for (const feature of site.data.features) {
    // A skipped feature gets no group at all, so it cannot be found in `features` or selected
    // either.
    if (!BUILDING_KINDS.has(feature.kind) || replaced.has(feature.id)) continue;
    const group = addFeatureGroup(site, site.groups.buildings, feature);
    if (feature.status === 'planned') site.planned.push(group);
    // Raises the whole group, so a builder's heights within it count from the feature's base: a
    // wall top at 10 with a base height of 4 ends up at 14.
    group.position.y = feature.base_height ?? 0;
    yield* buildBuildingInSlices(site, group, feature);
  }
}

/**
 * Creates a feature's group and enters it in the shared collections, before the caller adds any
 * shapes to it. A second feature with the same id would replace the first in the map, while the
 * list would hold both.
 */
function addFeatureGroup({ features, selectables }: TaoyuanSite, parent: Object3D, feature: SceneFeature): Group {
  const group = new Group();
  group.name = feature.name ?? feature.id;
  group.userData.featureId = feature.id;
  parent.add(group);
  features.set(feature.id, group);
  selectables.push(group);
  return group;
}

/**
 * Puts a runway's displaced thresholds in the order of its points. The data lists the 05 end first, as in the runway's
 * name, but the points begin at the 23 end.
 */
function swapDisplacedThresholds(feature: SceneFeature): SceneFeature {
  if (feature.kind !== 'runway' || !feature.displaced) return feature;
  // For example, [300, 0] becomes [0, 300]. The feature is copied, because the source data must
  // keep its order.
  const [atLastPoint, atFirstPoint] = feature.displaced;
  return { ...feature, displaced: [atFirstPoint, atLastPoint] };
}

function isWithin(object: Object3D, ancestor: Object3D): boolean {
  // The walk starts at the parent, so an object does not count as within itself.
  for (let at = object.parent; at; at = at.parent) if (at === ancestor) return true;
  return false;
}

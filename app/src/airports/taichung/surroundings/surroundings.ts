/*
 * Assembles the surroundings of the airport in one sliced build: land, golf course, water,
 * buildings, roads, paving, trees and street lights, and finally the textures for the ground. The
 * inputs are checked before anything is added to the scene. The terrain comes first because its
 * `height` function places nearly everything that follows. Later steps also depend on earlier
 * ones: the frontage names the roads it draws itself, and the ground texture needs the positions
 * of the lamps.
 */
import { type Group, Mesh, MeshStandardMaterial } from 'three';
import { boundsRing, offsetPolyline, type Polyline } from '../../../core/plan';
import { buildContextBuildingSteps } from '../../../scene/blocks/buildings/context-buildings';
import {
  drawSurroundingsTextureInSlices,
  drawWearTextureInSlices,
} from '../../../scene/blocks/geometry/ground-pictures';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { splitIntoTiles } from '../../../scene/blocks/geometry/mesh-tiles';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import type { BuildResult, SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { addRegionalRoadLightsInSlices } from '../../../scene/blocks/lights/regional-road-lights';
import { applyRoadPatch } from '../../../scene/blocks/roads/surfaces';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { taichungChartTaxiways } from '../airfield/chart-taxiways';
import { buildLevelGround, PREVIEW_GROUND } from '../airfield/ground';
import { taichungPerimeterPlan } from '../airfield/perimeter-plan';
import { isSameFrame } from '../frame';
import { buildTaichungFrontageInSlices } from '../frontage/frontage';
import { taichungFrontageGeometry } from '../frontage/frontage-geometry';
import { addSelectable, createPlainMaterial, type TaichungSite } from '../site';
import type { TaichungSurroundingsData } from './data';
import { addMergedMesh, drapePolygons, drapeRibbon } from './draping';
import { buildTaichungFacilitiesInSlices } from './facilities';
import { buildTaichungGolfCourseInSlices, GOLF_ID } from './golf';
import { taichungGolfCourse } from './golf-course';
import { taichungRoadPatch } from './road-patch';
import { buildTaichungRoadsInSlices } from './roads';
import { createTaichungTerrain, type TaichungTerrain } from './terrain';
import { plantWoodlandInSlices } from './woodland';

export type TaichungSurroundings = BuildResult<typeof buildTaichungSurroundingsInSlices>;

/** Heights above the terrain, metres. For the sea, the height is relative to its mean level. */
const LIFT_M = { sea: -0.025, pond: -0.025, stream: -0.02, parking: 0.012, apron: 0.018, taxiway: 0.02 };
const WALL_CLEARANCE_M = 0.3; // keeps the foot of a lamp, which is wider than its pole, out of the wall
/**
 * The colour and roughness for `createPlainMaterial`; `as const` makes this a tuple that can be
 * spread into its parameters.
 */
const PALE_PAVING = [0xa2a9a6, 0.94] as const;
const WINDOWS = { range: [10_000, 20_000] as [number, number], strength: 0.65 };

/**
 * Builds everything around the airport's own model, from the plateau down to the sea. The messages of its errors are
 * shown to the user.
 */
export function* buildTaichungSurroundingsInSlices(
  site: TaichungSite,
  airport: AirportSceneData,
  data: TaichungSurroundingsData,
) {
  // This must stay ahead of the other steps, so that data that does not fit leaves the scene as it
  // was.
  checkSurroundingsFitAirport(airport, data);
  const { groups, groundLook } = site;
  const terrain = createTaichungTerrain(data);
  const { height } = terrain;
  const root = addGroup(groups.terrain, 'Taichung mapped plateau, coast and surroundings');
  yield;
  yield* addLandInSlices(site, root, terrain);
  const golf = yield* buildTaichungGolfCourseInSlices(root, taichungGolfCourse, height);
  groundLook.addGroundDetail(golf.mesh.material, 'lawn');
  addSelectable(site, GOLF_ID, golf.mesh);
  yield;
  yield* addWaterInSlices(site, root, data, terrain);

  const buildings = yield* buildContextBuildingSteps(groups.buildings, data.buildings, {
    terrainHeight: height,
    sparseLighting: true,
    lightingOptions: WINDOWS,
  });
  buildings.name = 'Taichung mapped surrounding buildings';
  const facilities = yield* buildTaichungFacilitiesInSlices(groups.buildings, data.facilities, height);
  for (const [id, object] of facilities.objects) addSelectable(site, id, object);
  yield;

  const patchedRoads = applyRoadPatch(data.roads, taichungRoadPatch);
  const roads = addGroup(groups.roads, 'Taichung mapped surrounding roads and parking');
  // Makes two separate materials with equal settings, one for the roads and one that the frontage
  // and the car parks share.
  const [paving, carParkPaving] = [0, 1].map(() =>
    groundLook.addGroundDetail(createPlainMaterial(0x5c6568, 0.95), 'paving'),
  );
  // The frontage must precede the roads, because its `detailRoadIds` tell the road builder which
  // ones to leave out. Without a frontage, none are left out.
  const landside = yield* buildTaichungFrontageInSlices(site, data, terrain, carParkPaving);
  yield* buildTaichungRoadsInSlices(roads, {
    roads: patchedRoads,
    railings: taichungRoadPatch.railings,
    drawnElsewhere: landside?.detailRoadIds ?? new Set(),
    heightAt: height,
    drivingGroup: groups.roads,
    material: paving,
  });
  const parking = drapePolygons(taichungFrontageGeometry.parking, height, LIFT_M.parking);
  addMergedMesh(roads, [parking], carParkPaving, 'Mapped open parking areas');
  addAirfieldPaving(site, data, height);
  // The outlines keep their role in two later steps: both the woodland and the road lights receive
  // them as `houses`.
  const houses = [...data.buildings, ...data.facilities].map(({ points }) => points);
  // Planting follows the roads because it is given their group, which would lack these roads if
  // the order were reversed.
  const treeCount = yield* plantWoodlandInSlices(root, data.landcover, terrain, { roads: groups.roads, houses });
  // Turns each wall line into a narrow outline: along one side, then back along the other, hence
  // the `reverse`. With 0.3 m on either side, the strip is 0.6 m wide. The road lights treat it
  // like a house.
  const walls = taichungPerimeterPlan.lines.map((line) => [
    ...offsetPolyline(line, WALL_CLEARANCE_M),
    ...offsetPolyline(line, -WALL_CLEARANCE_M).reverse(),
  ]);
  // The level core of the airport is excluded from these lights.
  const roadLights = yield* addRegionalRoadLightsInSlices(site, airport, data, height, {
    exclude: [boundsRing(terrain.core)],
    houses: [...houses, ...walls],
    name: 'Taichung regional public roads',
  });
  // This needs the lamps of both the regional roads and the frontage, so it has to follow them.
  // The frontage gives its positions as objects, which are converted to the `[x, y, z]` form of
  // the others.
  yield* drawGroundTexturesInSlices(site, airport, data, [
    ...roadLights.lamps.map(({ center }) => center),
    ...(landside?.lampPositions ?? []).map(({ x, y, z }): Point => [x, y, z]),
  ]);

  for (const { lighting } of [buildings, facilities.context, roadLights]) site.lights.add(lighting);
  if (landside) site.lights.add(landside.night);
  // The glow on the ground follows the same light levels as the lamps, through a callback instead
  // of a light object.
  site.lights.add(({ street }) => groundLook.setStreetLightLevel(street));
  return {
    root,
    terrain,
    golf,
    buildings,
    facilities,
    roads,
    roadLights,
    landside,
    features: [...facilities.features, ...(landside?.features ?? [])],
    terrainHeight: height,
    buildingCount: data.buildings.length + data.facilities.length,
    roadCount: patchedRoads.length,
    treeCount,
    data,
  };
}

/**
 * Throws unless the surroundings were made for this airport, and are marked as unsuitable for traffic and as terrain
 * data.
 */
function checkSurroundingsFitAirport({ meta: airport }: AirportSceneData, { meta }: TaichungSurroundingsData): void {
  // `meta?.` lets data without `meta` end in the message below instead of a TypeError.
  const isSameAirport = airport.icao === 'RCMQ' && meta?.airport === 'RCMQ' && isSameFrame(meta, airport);
  // Compares with `false` explicitly, so a missing flag is refused just like one that is true.
  const isForLooksOnly = meta?.traffic_eligible === false && meta.terrain_accepted === false;
  if (!isSameAirport || !isForLooksOnly) {
    throw new Error('台中周邊座標或外觀範圍不符');
  }
  // The chart's taxiways are drawn together with those of the data, so both must use the same
  // frame.
  if (!isSameFrame(taichungChartTaxiways.frame, meta)) throw new Error('台中圖面滑行道座標範圍不符');
}

/** Builds the level ground of the airport and the two terrain meshes, which replace the preview ground. */
function* addLandInSlices(site: TaichungSite, root: Group, terrain: TaichungTerrain): SlicedBuild<void> {
  // The preview may be absent, and then the whole chain below is skipped. Removing an object from
  // its parent does not free its buffers, so the geometry is disposed of as well.
  const preview = site.groups.terrain.getObjectByName(PREVIEW_GROUND) as Mesh | undefined;
  preview?.removeFromParent().geometry.dispose();
  root.add(buildLevelGround(site, terrain.core, 'Taichung preserved airport plane and B1 opening'));
  // These are functions that build the meshes, not finished meshes; the work happens in the loop,
  // the near land first.
  const { nearMesh: buildNearMesh, farMesh: buildFarMesh } = terrain;
  for (const buildMesh of [buildNearMesh, buildFarMesh]) {
    const land = yield* buildMesh();
    site.groundLook.addGroundDetail(land.material, 'plateau');
    root.add(land);
    splitIntoTiles(land);
  }
}

function* addWaterInSlices(
  { groundLook }: TaichungSite,
  root: Group,
  { coastal_water, inland_water = [], streams }: TaichungSurroundingsData,
  { height, origin: airportElevationM }: TaichungTerrain,
): SlicedBuild<void> {
  // The sea, the ponds and the streams share this one material.
  const water = groundLook.addGroundDetail(
    new MeshStandardMaterial({ color: 0x4b7b8e, roughness: 0.42, metalness: 0.06 }),
    'water',
  );
  // Heights in the scene count from the airport's elevation, so the sea lies that far below zero.
  // For an airport at 200 m, it is drawn at −0.025 − 200 = −200.025.
  const sea = new Mesh(buildPolygonGeometry(coastal_water, LIFT_M.sea - airportElevationM), water);
  sea.name = 'Mapped Taiwan Strait near Taichung';
  root.add(sea);
  yield;
  // Without inland water, no empty part enters the merge. If there are no streams either, there
  // may be no mesh, which is why `waters` is checked below.
  const parts = inland_water.length > 0 ? [drapePolygons(inland_water, height, LIFT_M.pond)] : [];
  for (const stream of streams) {
    yield;
    parts.push(drapeRibbon(stream, height, LIFT_M.stream));
  }
  const waters = addMergedMesh(root, parts, water, 'Mapped streams and ponds');
  if (waters) splitIntoTiles(waters);
}

function addAirfieldPaving(
  { groups, groundLook }: TaichungSite,
  { aprons, taxiways }: TaichungSurroundingsData,
  heightAt: GroundHeight,
): void {
  const lines = [...taxiways, ...taichungChartTaxiways.paths];
  // The taxiways are lifted 0.02 m and the aprons 0.018 m, so a taxiway lies 2 mm above an apron
  // where they overlap and the two do not flicker.
  const paving = addMergedMesh(
    groups.airfield,
    [
      drapePolygons(aprons, heightAt, LIFT_M.apron),
      ...lines.map((line) => drapeRibbon(line, heightAt, LIFT_M.taxiway)),
    ],
    groundLook.addGroundDetail(createPlainMaterial(...PALE_PAVING), 'overlay'),
    'Public OSM apron/taxiways and AIP schematic D paving · visual only',
  )!;
  // Keeps the limits of the chart's taxiways with the mesh, for whoever inspects it.
  paving.userData.chartTaxiways =
    'D/D1/D2: schematic chart position and bounded visual joins, not surveyed paving or an operational graph';
}

/**
 * Draws the two textures that the ground's shaders read: one of tyre marks, and one of mown grass, shallow water and
 * the glow of streets.
 */
function* drawGroundTexturesInSlices(
  { groundLook }: TaichungSite,
  airport: AirportSceneData,
  { meta, elevation, taxiways }: TaichungSurroundingsData,
  lamps: readonly Point[],
): SlicedBuild<void> {
  yield;
  // The list is empty on purpose: the wear texture is still drawn from the airport's features and
  // the taxiways.
  const leadInLines: Polyline[] = []; // leaves out the tyre marks at the stands
  const wearTexture = yield* drawWearTextureInSlices({ features: airport.features, taxiways }, leadInLines);
  // There may be no wear texture, and then the ground look keeps its present state.
  if (wearTexture) groundLook.setWearTexture(wearTexture);
  yield;
  // The bounds of the elevation grid stand in when the metadata has none.
  const surroundings = { bounds: meta.bounds ?? elevation.bounds, water: [], lamps };
  // The airport is copied with an empty list of roads, so its own roads stay out of this texture
  // while the original object is unchanged.
  groundLook.setSurroundingsTexture(yield* drawSurroundingsTextureInSlices({ ...airport, roads: [] }, surroundings));
}

/*
 * Lays the airport's flat surfaces in slices, with a pause between the steps so that the caller
 * can do other work. The ground shaders come first: they are added to the site's shared materials,
 * and the terrain step needs the resulting look for its water. Pavements and roads follow, and the
 * look is returned so that the caller can go on changing it. Several steps depend on whether the
 * site uses detailed models.
 */
import { boundsRing, planLine } from '../../core/plan';
import { createGroundLook, type GroundLook } from '../../scene/blocks/geometry/ground-look';
import { drawSurroundingsTextureInSlices, drawWearTextureInSlices } from '../../scene/blocks/geometry/ground-pictures';
import { addSurface } from '../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import {
  addOuterGround,
  buildPolygonGeometry,
  surfaceLayerHeights,
} from '../../scene/blocks/geometry/surface-geometry';
import { registerDrivingSurface } from '../../scene/blocks/roads/surfaces';
import { buildEndcapClosure } from './airfield/endcap-closure';
import { isPaved } from './airfield/paved-taxiways';
import { addFlatPolygon, addRibbon } from './kit/meshes';
import { buildLandsideRoadNetworkInSlices, kaohsiungLandsideRoadIds } from './landside/road-network';
import { createPlainMaterial } from './materials';
import type { KaohsiungSite } from './site';

/**
 * The water lies 2 cm above the grass, which runs on beneath it without a hole. At equal heights
 * the two would flicker.
 */
const GROUND_Y = -0.04;
const WATER = { y: -0.02, color: 0x497d86 };
const ROADS_PER_SLICE = 50;

/** Builds all flat surfaces that are not features: grass, water, aprons, taxiways and roads. */
export function* buildGroundInSlices(site: KaohsiungSite): SlicedBuild<GroundLook> {
  const look = yield* createGroundLookInSlices(site);
  buildTerrain(site, look);
  yield;
  buildPavements(site);
  yield* buildRoadsInSlices(site);
  return look;
}

/** Creates the ground shaders and adds them to the materials of all ground surfaces. */
function* createGroundLookInSlices({ data, materials }: KaohsiungSite): SlicedBuild<GroundLook> {
  const runwayEnds = data.features.find(({ kind }) => kind === 'runway')?.points ?? [];
  // Without a runway of at least two points, the x axis serves as the direction.
  const { ux, uz } = runwayEnds.length > 1 ? planLine(runwayEnds[0], runwayEnds[1]) : { ux: 1, uz: 0 };
  const runwayDirection = [ux, uz] as const;
  const look = createGroundLook({ countryside: materials.grass.color.getHex(), axis: runwayDirection });
  look.addGroundDetail(materials.grass, 'town'); // draws grass on the airfield, and a city where lamps shine
  look.addGroundDetail(materials.concrete, 'concrete');
  look.addGroundDetail(materials.paint, 'paint');
  for (const material of [materials.asphalt, materials.taxi, materials.parkingAsphalt])
    look.addGroundDetail(material, 'paving');
  yield;
  const leadInLines = data.stands.map(({ points }) => points);
  // Only paved taxiways get wear, by the same test that decides which ones are drawn, so no marks
  // appear where there is no pavement. The result may be missing, in which case no wear texture is
  // set.
  const wearTexture = yield* drawWearTextureInSlices({ ...data, taxiways: data.taxiways.filter(isPaved) }, leadInLines);
  if (wearTexture) look.setWearTexture(wearTexture);
  yield;
  // Without water and lamps, because the city replaces this texture when it is built.
  look.setSurroundingsTexture(
    yield* drawSurroundingsTextureInSlices(data, { bounds: data.meta.bounds, water: [], lamps: [] }),
  );
  return look;
}

function buildTerrain({ data, groups: { terrain }, materials }: KaohsiungSite, look: GroundLook): void {
  addFlatPolygon(terrain, 'ground', boundsRing(data.meta.bounds), GROUND_Y, materials.grass);
  // Uses the same height and material as the rectangle above, so that the ground continues beyond
  // the mapped bounds without a step.
  addOuterGround(terrain, materials.grass, data.meta.bounds, GROUND_Y);
  // Leaves before the water material is created, so a site without water doesn't pay for it.
  if (!data.waterSurface?.length) return;
  const water = look.addGroundDetail(createPlainMaterial(WATER.color), 'water');
  addSurface(terrain, 'water', buildPolygonGeometry(data.waterSurface, WATER.y), water);
}

function buildPavements({ data, groups: { airfield }, materials, usesDetailedModels }: KaohsiungSite): void {
  for (const { points, amongTaxiways } of data.aprons) {
    const material = amongTaxiways ? materials.taxi : materials.concrete;
    addFlatPolygon(airfield, 'apron', points, surfaceLayerHeights.apron, material);
  }
  for (const taxiway of data.taxiways.filter(isPaved)) {
    addRibbon(airfield, 'taxiway', taxiway, surfaceLayerHeights.taxiway, materials.taxi);
  }
  if (usesDetailedModels) buildEndcapClosure(airfield, data, materials.taxi); // paves the gap between taxiways J and H
}

function* buildRoadsInSlices({
  data,
  groups: { roads },
  materials,
  usesDetailedModels,
}: KaohsiungSite): SlicedBuild<void> {
  for (const [i, road] of data.roads.entries()) {
    // Pauses before roads 0, 50, 100 and so on. Roads that are skipped below count too.
    if (i % ROADS_PER_SLICE === 0) yield;
    // These roads are drawn by the landside network at the end. Both places test the same flag; if
    // only one did, the roads would be missing or drawn twice. The set is searched by string,
    // hence the conversion.
    if (usesDetailedModels && kaohsiungLandsideRoadIds.has(String(road.id))) continue;
    const surface = addRibbon(roads, 'mapped-road', road, surfaceLayerHeights.road, materials.asphalt);
    // A road for which no ribbon was made has no geometry to register.
    if (surface) registerDrivingSurface(roads, surface.geometry, road);
  }
  yield;
  if (usesDetailedModels) yield* buildLandsideRoadNetworkInSlices(roads, materials);
}

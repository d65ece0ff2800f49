/*
 * Assembles one feature of the airport in its group, in slices so that the caller can pause
 * between them. Special models are tried first, and plain volumes are extruded from the footprint
 * only if none of them took the feature. Details for terminals, car parks and the worksite then go
 * on top. The group's `userData` carries the description along the way, and since later ones win,
 * the order of the calls matters.
 */
import type { Mesh, Object3D } from 'three';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import { surfaceLayerHeights } from '../../scene/blocks/geometry/surface-geometry';
import type { VisualDescription } from '../../scene/contracts/scene-model';
import { buildControlTower } from './airfield/control-tower';
import { buildMaintenanceHangar } from './airfield/maintenance-hangar';
import { buildNascComplex } from './airfield/nasc-complex';
import {
  domesticTerminalDescription,
  kaohsiungFacilityDescriptions,
  maintenanceHangarDescription,
  nascDescription,
  parkingVisualDescription,
} from './descriptions';
import { addFlatPolygon, extrudeFootprint } from './kit/meshes';
import { buildEastGarageWorksite, GARAGE_WORKSITE_ID } from './landside/garage-worksite';
import { buildParkingBaysInSlices } from './landside/parking-bays';
import type { FeaturePart, KaohsiungFeature } from './scene-data';
import type { KaohsiungSite } from './site';
import { buildDomesticLandsideDetail } from './terminals/domestic-frontage';
import { buildDomesticPhotoRebuildInSlices } from './terminals/domestic-rebuild';
import { buildInternationalDetailsInSlices } from './terminals/international-details';
import { hasCentralArchFacade, WALKWAY_PROFILE, withDomesticHallHeight } from './terminals/parts';

/**
 * Builds a building, car park or building site: first its own model or plain volumes, then the details that belong to
 * it.
 */
export function* buildVolumesInSlices(
  group: Object3D,
  feature: KaohsiungFeature,
  site: KaohsiungSite,
): SlicedBuild<void> {
  const { materials, usesDetailedModels } = site;
  /** A later description replaces an earlier one. */
  const setDescription = (description: VisualDescription | null | undefined) => {
    // Null or undefined leaves the earlier description in place.
    if (description) group.userData.visualDescription = description;
  };
  // Comes first as the general choice, which the more specific descriptions below may replace.
  if (usesDetailedModels) setDescription(kaohsiungFacilityDescriptions[feature.id]);

  // The tower is tried at every level of detail, the hangar and the complex only with detailed
  // models. A truthy result means that the builder has handled this feature.
  const tower = buildControlTower(group, feature, materials);
  const hangar = usesDetailedModels && buildMaintenanceHangar(group, feature, materials);
  const nasc = usesDetailedModels && buildNascComplex(group, feature, materials);
  if (hangar) setDescription(maintenanceHangarDescription);
  if (nasc) setDescription(nascDescription);
  if (!tower && !hangar && !nasc) buildPlainVolumes(group, feature, site);

  if (feature.domestic_detail) buildDomesticLandsideDetail(group, feature.domestic_detail, materials);
  if (usesDetailedModels) {
    if (feature.id === 'DOM') {
      // `yield*` passes on every pause of the inner build, so the description below is set only
      // once all its slices are done.
      yield* buildDomesticPhotoRebuildInSlices(group, feature, materials);
      setDescription(domesticTerminalDescription);
    }
    if (feature.kind === 'parking') yield* buildParkingBaysInSlices(group, feature, materials, site.metroEntrances);
    if (feature.id === GARAGE_WORKSITE_ID) buildEastGarageWorksite(group, feature, materials);
    setDescription(parkingVisualDescription(feature));
  }
  // Runs for every feature and also without detailed models.
  yield* buildInternationalDetailsInSlices(group, feature, site);
}

function buildPlainVolumes(group: Object3D, feature: KaohsiungFeature, site: KaohsiungSite): void {
  const isDetailedDomesticTerminal = site.usesDetailedModels && feature.id === 'DOM';
  const { points = [], height, base_height, name } = feature;
  // A feature without parts is treated as a single part with its own outline. If it has no points
  // either, `addVolume` gets an empty list and adds nothing.
  for (const part of feature.parts ?? [{ points, height, base_height, name }]) {
    if (isReplacedByDetailedModel(part, feature, site)) continue;
    const mesh = addVolume(group, isDetailedDomesticTerminal ? withDomesticHallHeight(part) : part, feature, site);
    const hasWalls = finiteOrZero(part.height) > 0;
    // Only a facility drawn as one whole volume gets generic windows. Flat surfaces and features
    // split into parts are left out.
    if (mesh && hasWalls && !feature.parts && feature.kind === 'facility') requestGenericWindows(mesh, feature.id);
  }
}

/** Whether a part needs no plain volume, because the terminals' details contain a model of it. */
function isReplacedByDetailedModel(
  { name, render_profile: profile }: FeaturePart,
  { id }: KaohsiungFeature,
  { data, usesDetailedModels }: KaohsiungSite,
): boolean {
  // The portico is left out at every level of detail, while the walkways are left out only with
  // detailed models and the upper hall depends on the facade revision.
  const isPortico = id === 'INT' && name === 'departure-portico';
  const isDetailedUpperHall = profile === 'bowed-louver-block' && hasCentralArchFacade(data.terminal_facade_revision);
  const isDetailedWalkway = usesDetailedModels && id === 'DOM' && profile === WALKWAY_PROFILE;
  return isPortico || isDetailedUpperHall || isDetailedWalkway;
}

/** Lets `facility-facades.ts` add the windows that the plain buildings of all airports have. */
function requestGenericWindows(building: Mesh, featureId: string): void {
  // Adds no windows itself; it only marks the mesh in its `userData`.
  Object.assign(building.userData, { featureId, genericFacadeCandidate: true });
}

function addVolume(
  group: Object3D,
  part: FeaturePart,
  feature: KaohsiungFeature,
  site: KaohsiungSite,
): Mesh | undefined {
  // Fewer than three corners enclose no area.
  if (part.points.length < 3) return undefined;
  const [height, base] = [finiteOrZero(part.height), finiteOrZero(part.base_height)];
  // `||` also replaces an empty name, which `??` would keep.
  const name = part.name || 'source-volume';
  const material = chooseMaterial(feature, site);
  // Without a height the part becomes a flat surface. The layer height lifts it off the ground and
  // keeps car parks apart from other surfaces.
  if (height <= 0) {
    const layerY = feature.kind === 'parking' ? surfaceLayerHeights.apron : surfaceLayerHeights.road;
    return addFlatPolygon(group, name, part.points, base + layerY, material);
  }
  // The order of the materials counts: roof first, then walls.
  const mesh = extrudeFootprint(part.points, height, base, [site.materials.roof, material]);
  mesh.name = name;
  group.add(mesh);
  return mesh;
}

/** Returns the material of a feature's walls, or of its surface if it is flat. */
function chooseMaterial({ kind, type }: KaohsiungFeature, { materials, usesDetailedModels }: KaohsiungSite) {
  const isDetailedCarPark = usesDetailedModels && type === 'surface';
  if (kind === 'parking') return isDetailedCarPark ? materials.parkingAsphalt : materials.concrete;
  return kind === 'construction' ? materials.works : materials.building;
}

/**
 * `Number.isFinite` is false for undefined, NaN and infinity, so a missing or broken height
 * becomes 0 and the part is drawn flat.
 */
const finiteOrZero = (value: number | undefined): number => (Number.isFinite(value) ? value! : 0);

/*
 * Assembles the airport model from the scene data: it checks the data, creates the groups and
 * materials, and bundles them into a site object that the builders share. The ground comes first,
 * then one group per feature, then bridges, the covered link and the runway lights. Work runs in a
 * generator that yields between steps, and nested builders are run with `yield*`, so their pauses
 * pass through and their results come back. The runway lights follow the model's scene lights
 * through a callback registered before the model is returned.
 */
import { CircleGeometry, Group, Mesh, MeshBasicMaterial, type Object3D } from 'three';
import { isPlanPoint } from '../../core/plan';
import { buildRunwayEndPaving } from '../../scene/blocks/airfield/runway-end-paving';
import { buildRunwayMarkings } from '../../scene/blocks/airfield/runway-markings';
import { addGroup } from '../../scene/blocks/geometry/scene-objects';
import { type SlicedBuild, withoutPauses } from '../../scene/blocks/geometry/sliced-build';
import { surfaceLayerHeights } from '../../scene/blocks/geometry/surface-geometry';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { createSceneLights } from '../../scene/contracts/scene-lights';
import type { SceneModel } from '../../scene/contracts/scene-model';
import { buildEnclosedBridges, buildOpenBridges } from './airfield/bridges';
import { buildKaohsiungRunwayLights } from './airfield/runway-lights';
import { buildGroundInSlices } from './ground';
import { addRibbon } from './kit/meshes';
import { buildElevatedRoads } from './landside/elevated-road';
import { createKaohsiungMaterials } from './materials';
import type { KaohsiungFeature, KaohsiungSceneData } from './scene-data';
import type { KaohsiungSite } from './site';
import { buildCoveredLink } from './terminals/covered-link';
import { buildVolumesInSlices } from './volumes';

export type KaohsiungOptions = Partial<Pick<KaohsiungSite, 'metroEntrances'>>;

const GATE_MARKER = { radiusM: 4, sides: 12, color: 0x4d95bb, opacity: 0.5 };

/**
 * Builds Kaohsiung's ground, runway, roads, buildings and gates without a pause. The surroundings and lamps are added
 * later.
 */
export const buildKaohsiung = withoutPauses(buildKaohsiungInSlices);

/** Builds Kaohsiung's model in time slices, so that the page can draw in between. */
export function* buildKaohsiungInSlices(
  source: AirportSceneData,
  { metroEntrances = [] }: KaohsiungOptions = {},
): SlicedBuild<SceneModel> {
  const data: KaohsiungSceneData = source;
  // As this is a generator, these checks run when the first slice is requested, not when the
  // function is called.
  if (data.meta.icao !== 'RCKH') throw new Error('小港建模器收到其他機場資料');
  const { bounds } = data.meta;
  // `Number.isFinite` doesn't convert its argument, so a bound given as a string is rejected, as
  // are NaN and infinity.
  if (!Array.isArray(bounds) || bounds.length !== 4 || !bounds.every(Number.isFinite)) {
    throw new Error('小港模型缺少有效範圍');
  }
  const root = new Group();
  root.name = 'Kaohsiung · source scene preview';
  const groups = {
    terrain: addGroup(root, 'terrain'),
    airfield: addGroup(root, 'airfield'),
    roads: addGroup(root, 'roads'),
    buildings: addGroup(root, 'buildings'),
    gates: addGroup(root, 'gates'),
  };
  const materials = createKaohsiungMaterials();
  const hasDomesticDetail = data.features.some(({ id, domestic_detail }) => id === 'DOM' && domestic_detail);
  // Both the audit record and the detail of the feature `DOM` must be present. The flag reaches
  // the builders through `site` and also decides below whether the covered link is built.
  const usesDetailedModels = Boolean(data.domestic_integration_audit) && hasDomesticDetail;
  const site: KaohsiungSite = { data, groups, materials, metroEntrances, usesDetailedModels };

  const groundLook = yield* buildGroundInSlices(site);
  const features = yield* buildFeaturesInSlices(site);
  buildOpenBridges(groups.gates, data.bridges, materials);
  if (usesDetailedModels) buildCoveredLink(groups.buildings, materials);
  yield;
  const runways = data.features.filter(({ kind }) => kind === 'runway');
  const runwayLights = buildKaohsiungRunwayLights(groups.airfield, runways);
  const lighting = createSceneLights();
  // Must be registered for the runway lights to appear at all, because their group starts out
  // invisible.
  lighting.lights.add(({ night }) => runwayLights.night(night));

  // `selectables` is worked out once, from the finished feature groups. A feature whose builder
  // added nothing stays in `features` but can't be selected.
  return {
    root,
    groups,
    features,
    selectables: [...features.values()].filter(({ children }) => children.length > 0),
    materials,
    planned: [],
    scenario(name) {
      // Only the present state exists, so any other scenario name throws and `current` changes
      // nothing.
      if (name !== 'current') throw new Error('小港目前只提供現況場景');
    },
    ...lighting,
    update: runwayLights.update,
    groundLook,
  };
}

function* buildFeaturesInSlices(site: KaohsiungSite): SlicedBuild<Map<string, Object3D>> {
  const { data, groups, materials } = site;
  const featureGroups = new Map<string, Object3D>();
  const addMarker = createGateMarkerBuilder();
  // Car parks without a feature are appended as if they were features, so they pass through the
  // same switch and get a group and an entry in the map too.
  for (const feature of [...data.features, ...listCarParksWithoutFeature(data)]) {
    const addFeatureGroup = (parent: Object3D) => {
      const group = addGroup(parent, feature.name || feature.id, { featureId: feature.id });
      // If two features share an id, the later group replaces the earlier one in the map, though
      // both remain in the scene.
      featureGroups.set(feature.id, group);
      return group;
    };
    // Kinds not named here, terminals among them, fall through to the volume builder. Car parks go
    // there as well, but into the roads group.
    switch (feature.kind) {
      case 'runway':
        buildRunway(addFeatureGroup(groups.airfield), feature, site);
        break;
      case 'road':
        buildElevatedRoads(addFeatureGroup(groups.roads), feature, site);
        break;
      case 'jet_bridge_paths':
        buildEnclosedBridges(addFeatureGroup(groups.gates), feature, data, materials);
        break;
      case 'gate':
      case 'stand':
        addMarker(addFeatureGroup(groups.gates), feature);
        break;
      default:
        yield* buildVolumesInSlices(
          addFeatureGroup(feature.kind === 'parking' ? groups.roads : groups.buildings),
          feature,
          site,
        );
    }
    // Offers a pause after each feature, in addition to those that the volume builder may make
    // within one.
    yield;
  }
  return featureGroups;
}

function listCarParksWithoutFeature({ features, parking = [] }: KaohsiungSceneData): KaohsiungFeature[] {
  // An area whose id already belongs to a feature is left out, as it would otherwise be built
  // twice.
  const areasWithoutFeature = parking.filter((area) => !features.some(({ id }) => id === area.id));
  return areasWithoutFeature.map(({ id, name, points, type }) => {
    const center = points[0]; // every feature must have one, but that of a car park is not used
    return { id, name, points, type, kind: 'parking', center };
  });
}

function buildRunway(group: Object3D, runway: KaohsiungFeature, { materials }: KaohsiungSite): void {
  addRibbon(group, 'runway-surface', runway, surfaceLayerHeights.runway, materials.asphalt);
  buildRunwayEndPaving(group, runway, surfaceLayerHeights.runway);
  buildRunwayMarkings(group, runway, materials.paint, { height: surfaceLayerHeights.runwayPaint });
}

/** Returns a function that adds a disc to the group of a gate or stand, so that the user can tap it. */
function createGateMarkerBuilder() {
  const { radiusM, sides, color, opacity } = GATE_MARKER;
  // A circle geometry stands upright, facing +z; a quarter turn about x lays it flat, facing up.
  // All markers share this geometry and the material, so changing or disposing of either affects
  // every gate and stand.
  const disc = new CircleGeometry(radiusM, sides).rotateX(-Math.PI / 2);
  // Without depth writing, the translucent disc doesn't hide what is drawn after it at a greater
  // depth.
  const material = new MeshBasicMaterial({ color, opacity, transparent: true, depthWrite: false });
  return (group: Object3D, { center }: KaohsiungFeature): void => {
    // The feature's group then stays empty, which keeps this gate or stand out of `selectables`.
    if (!isPlanPoint(center)) return;
    const marker = new Mesh(disc, material);
    marker.position.set(center[0], surfaceLayerHeights.gatePaint, center[1]);
    group.add(marker);
  };
}

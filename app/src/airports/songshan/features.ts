/*
 * Turns the airport's feature records into scene objects, giving each feature a group and pausing
 * after each one so that the caller can spread the work. A table of rules picks the builder, and a
 * feature that no rule lists becomes a plain extruded block. The group is added to its layer and
 * registered for lookup and selection before its builder fills it. Stand and gate markers gather
 * in two batches during the loop and are finished after it, so the generator has to be run to its
 * end.
 */
import { CircleGeometry, Group, Mesh, MeshBasicMaterial } from 'three';

import { createMeshBatch } from '../../scene/blocks/geometry/mesh-batch';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import type { SceneGroupName } from '../../scene/contracts/scene-model';
import { buildRunway } from './airfield/runway';
import { buildMiramarWheel, type MiramarFeature } from './city/miramar-wheel';
import { buildCaaTennis } from './landside/caa-tennis';
import { buildAirportLandmarkClock } from './landside/landmark-clock';
import { buildP3Garage } from './landside/p3-garage';
import { buildAirportStationExit } from './landside/station-exit';
import type { FeatureBehaviour, SongshanSite } from './site';
import { buildSongshanTerminal } from './terminals/terminals';

/**
 * A rule has either `build`, for something static, or `animate`, which returns a behaviour to be
 * collected. Without a `layer`, the group goes to `buildings`.
 */
type FeatureRule = {
  ids?: readonly string[];
  kinds?: readonly string[];
  layer?: SceneGroupName;
} & (
  | { build(group: Group, feature: SceneFeature, site: SongshanSite): void }
  | { animate(group: Group, feature: SceneFeature): FeatureBehaviour }
);

const MARKER_COLOURS = { stand: 0xd8ba66, gate: 0x4d95bb };
const PLAZA_M = [124, 28];
const FACADE_KINDS = new Set(['building', 'hangar', 'office']);

/** Builds each feature of the airport in a group of its own. Returns those that move or light up. */
export function* buildFeaturesInSlices(site: SongshanSite): SlicedBuild<FeatureBehaviour[]> {
  const [stand, gate] = [createMarkerBatch(site, 'stand'), createMarkerBatch(site, 'gate')];
  // The first rule that lists a feature's id or kind applies.
  const rules: readonly FeatureRule[] = [
    { kinds: ['runway'], layer: 'airfield', build: buildRunway },
    { kinds: ['stand'], layer: 'gates', build: stand.add },
    { kinds: ['gate'], layer: 'gates', build: gate.add },
    { ids: ['P3'], build: buildP3Garage },
    { kinds: ['place'], build: (group, feature) => addPickBox(group, feature, site, [10, 0.1, 10], 0.1) },
    { kinds: ['parking', 'plaza'], layer: 'roads', build: addGroundPickBox },
    { kinds: ['metro_exit'], animate: buildAirportStationExit },
    { ids: ['CAA', 'TENNIS'], build: buildCaaTennis },
    { ids: ['MIRAMAR'], animate: (group, feature) => buildMiramarWheel(group, feature as MiramarFeature) },
    { kinds: ['landmark'], animate: buildAirportLandmarkClock },
    { kinds: ['tower'], build: buildControlTower },
    { kinds: ['terminal', 'observation'], build: buildSongshanTerminal },
  ];

  const animated: FeatureBehaviour[] = [];
  for (const feature of site.data.features) {
    const { id, kind, name = id } = feature;
    // Rivers are skipped before anything is registered, so they get no group and cannot be
    // selected here.
    if (kind === 'river') continue;
    const rule: FeatureRule = rules.find(({ ids, kinds }) => ids?.includes(id) || kinds?.includes(kind)) ?? {
      build: buildBlock,
    };
    const group = new Group();
    group.name = name;
    group.userData.featureId = id;
    site.groups[rule.layer ?? 'buildings'].add(group);
    // The id is the key, so a second feature with the same id would replace this entry, while
    // `selectables` would hold both groups.
    site.features.set(id, group);
    site.selectables.push(group);
    if ('build' in rule) rule.build(group, feature, site);
    else animated.push(rule.animate(group, feature));
    yield;
  }
  // The batches are finished only now, when the loop has added the last marker.
  stand.finish();
  gate.finish();
  return animated;
}

/** Adds the discs that mark stands or gates. Each belongs to its feature's group, but all are drawn in one call. */
function createMarkerBatch({ groups }: SongshanSite, kind: keyof typeof MARKER_COLOURS) {
  // A circle geometry faces +z. The quarter turn about x lays it flat, facing up.
  const disc = new CircleGeometry(4, 20).rotateX(-Math.PI / 2);
  const material = new MeshBasicMaterial({
    color: MARKER_COLOURS[kind],
    transparent: true,
    opacity: 0.5,
    depthWrite: false,
  });
  const markersDrawnTogether = createMeshBatch(groups.gates, `Songshan ${kind} markers`);
  // `add` is handed to the rules as a bare function, so it works from the enclosing variables and
  // not from `this`.
  return {
    add(group: Group, { center: [x, z] }: SceneFeature): void {
      const marker = new Mesh(disc, material);
      marker.position.set(x, 0.22, z);
      group.add(marker);
      markersDrawnTogether.add(marker);
    },
    finish: markersDrawnTogether.refresh,
  };
}

function addPickBox(
  group: Group,
  { center }: SceneFeature,
  site: SongshanSite,
  size: [number, number, number],
  y: number,
) {
  // Zero opacity hides the box, and without depth writes it does not mask what lies behind it. It
  // would still cast a shadow, hence `castShadow = false` below.
  const invisible = new MeshBasicMaterial({ transparent: true, opacity: 0, depthWrite: false });
  site.box(group, ...size, invisible, center[0], y, center[1]).castShadow = false;
}

function addGroundPickBox(group: Group, feature: SceneFeature, site: SongshanSite): void {
  // Measures the outline along one axis: x values of 10, 40 and 25 give a width of 30. The box is
  // still centred on the feature's `center`, not on the middle of its points.
  const measureExtent = (axis: number) => {
    const values = (feature.points ?? [feature.center]).map((point) => point[axis]);
    return Math.max(...values) - Math.min(...values);
  };
  const [width, depth] = feature.kind === 'plaza' ? PLAZA_M : [measureExtent(0), measureExtent(1)];
  addPickBox(group, feature, site, [width, 0.08, depth], 0.03);
}

function buildControlTower(group: Group, { center: [x, z], points = [] }: SceneFeature, site: SongshanSite): void {
  const { box, polygon, mats } = site;
  // Heights are given by the middle of each box: the shaft, 26 high at 13, spans 0 to 26, and the
  // glass cab, 5 high at 28.5, goes on from 26 to 31.
  box(group, 12, 26, 10, mats.white, x, 13, z);
  box(group, 20, 5, 18, mats.glass, x, 28.5, z);
  box(group, 23, 1.2, 21, mats.roof, x, 32, z);
  box(group, 1, 6, 1, mats.dark, x, 35, z);
  group.add(polygon(points, mats.concrete, 4));
}

function buildBlock(
  group: Group,
  { id, kind, points = [], height = 0 }: SceneFeature,
  { polygon, mats }: SongshanSite,
) {
  const walls = polygon(points, mats.white, height);
  // The roof is a slab 0.35 thick that starts where the walls end.
  const roof = polygon(points, mats.roof, 0.35, height);
  walls.userData.featureId = id;
  roof.userData.featureId = id;
  if (FACADE_KINDS.has(kind)) {
    walls.userData.genericFacadeCandidate = true;
    roof.userData.genericRoofCandidate = true;
  }
  group.add(walls, roof);
}

/*
 * Builds ordinary buildings from their outline, height and kind. Passenger buildings get a podium,
 * glazing, lit floors and a roof, with a pause after each stage, while other kinds get solid walls
 * and a roof in one go. Legacy concourses may bring their own glazing and roof, and the functions
 * that build these report whether the generic version is still needed. Frames, fins, the road
 * façade and hangar doors are added last, edge by edge. Marks in the meshes' `userData` record
 * which walls and roofs may receive a façade later.
 */
import type { Mesh, Object3D } from 'three';
import { edgesOf, lerpPlanPoint } from '../../../core/plan';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { TaoyuanSite } from '../build-operations';
import { buildConcourseRoofOpenings } from '../terminals/concourse-roofs';
import { addInteriorFloors } from '../terminals/interior-floors';
import { buildLegacyConcourseGlazing, legacyConcourses } from '../terminals/legacy-concourse-walls';
import { createWallBuilder, type OutlineEdge, outlineEdges } from '../terminals/outline-walls';
import { buildConcoursePodium } from '../terminals/passenger-podiums';
import { buildT3ConcourseRoadFacade } from '../terminals/t3-concourse-facades';
import { sceneToTerminal } from '../terminals/terminal-frames';
import { addHangarDoor } from './details';

const PASSENGER_KINDS = new Set(['terminal', 'concourse', 'connector']);
/**
 * Kinds of buildings whose walls and roofs are marked for `facility-facades.ts`, which adds the windows and colours.
 */
const FACADE_KINDS = new Set(['building', 'hangar']);
const T3_CONCOURSES = new Set(['T3N', 'T3S']);

// Metres above the feature's base.
const PODIUM_TOP_Y = 5.4;
/**
 * Slightly above the podium, so that the two surfaces don't lie in the same plane and flicker.
 */
const FLOOR_Y = PODIUM_TOP_Y + 0.02;
// `below` is the distance from the top of the building down to the roof's underside.
const ROOF = { thickness: 0.8, below: 0.5 };
const LEGACY_UPPER_FLOOR_Y = 10.5;
/**
 * The comparison is strict: a building of exactly 17 m gets no upper floor.
 */
const MIN_TWO_STOREY_HEIGHT_M = 17;
/**
 * `lowBarY` is in metres, while `barShares` are parts of the building's height. At 20 m the bars
 * are centred at 2, 9 and 15.6 m.
 */
const FRAME = {
  minEdge: 1,
  barHeight: 0.7,
  barDepth: 0.65,
  lowBarY: 2,
  barShares: [0.45, 0.78],
  column: 0.7,
  every: 9,
};
/**
 * `y` is the middle of a fin, so fins reach from 7.5 to 20.5 m whatever the concourse's height.
 */
const FINS = { minEdge: 60, every: 12, height: 13, y: 14, crossY: 16 };
const MIN_LONG_EDGE_M = 60;

/** Builds a building that has no builder of its own: podium, walls, lit floors, roof and frame. */
export function* buildGenericBuildingInSlices(
  site: TaoyuanSite,
  group: Object3D,
  feature: SceneFeature,
): SlicedBuild<void> {
  if (!feature.points || feature.points.length < 3) return;
  const isPassenger = PASSENGER_KINDS.has(feature.kind);
  if (isPassenger) {
    buildPodium(site, group, feature);
    yield;
  }
  // The glazing is built by this very call, and its result tells whether that happened. For other
  // kinds the call is skipped altogether.
  const isLegacy = isPassenger && buildLegacyConcourseGlazing(group, feature, site.mats);
  if (isPassenger) yield;
  if (!isPassenger) buildSolidWalls(site, group, feature);
  else if (isLegacy) addFloors(group, feature, [LEGACY_UPPER_FLOOR_Y]);
  else buildGlassWallsAndFloors(site, group, feature);
  if (isPassenger) yield;
  buildRoof(site, group, feature);
  if (isPassenger) yield;

  // The edges are computed once and shared by the loops below, because `edgeFacingHall` is
  // recognised by object identity. If no edge qualifies it stays undefined, and every edge is
  // treated alike.
  const edges = outlineEdges(feature.points);
  const edgeFacingHall = T3_CONCOURSES.has(feature.id) ? findLongEdgeFacingHall(feature, edges) : undefined;
  if (isPassenger && !isLegacy) {
    for (const edge of edges) if (edge !== edgeFacingHall) buildFrame(site, group, feature, edge);
  }
  if (T3_CONCOURSES.has(feature.id)) {
    for (const edge of edges) {
      if (edge === edgeFacingHall) buildT3ConcourseRoadFacade(group, edge.from, edge.to, feature, site.batchBox);
      else buildFins(site, group, edge);
    }
  }
  if (feature.kind === 'hangar') addHangarDoor(group, feature, site.mats.dark);
}

function buildPodium({ polygon, mats }: TaoyuanSite, group: Object3D, feature: SceneFeature): void {
  if (legacyConcourses.has(feature.id)) buildConcoursePodium(group, feature, mats.white);
  else group.add(polygon(feature.points!, mats.white, PODIUM_TOP_Y, 0));
}

function buildSolidWalls(site: TaoyuanSite, group: Object3D, feature: SceneFeature): void {
  const material = feature.kind === 'building' ? site.buildingSteel : site.mats.steel;
  // The walls start at the ground, as there is no podium below them, and stop at the roof's
  // underside.
  const block = site.polygon(feature.points!, material, heightOf(feature) - ROOF.below, 0);
  addFeatureMesh(group, block, feature, { genericFacadeCandidate: FACADE_KINDS.has(feature.kind) });
}

function buildGlassWallsAndFloors({ mats }: TaoyuanSite, group: Object3D, feature: SceneFeature): void {
  const outline = feature.points!;
  const height = heightOf(feature);
  const shapes = createMergedShapes(group);
  // The wall builder gets the whole outline as well as each edge, and the tests expect the glass
  // to face outward in whichever direction the outline runs.
  const addWall = createWallBuilder(shapes, outline);
  for (const [a, b] of edgesOf(outline)) {
    addWall(a, b, PODIUM_TOP_Y, height - ROOF.below, mats.glass);
  }
  for (const curtain of shapes.finish()) {
    addFeatureMesh(group, curtain, feature, { genericFacadeCandidate: false });
  }
  // A building of 20 m gets an upper floor at 11 m.
  addFloors(group, feature, height > MIN_TWO_STOREY_HEIGHT_M ? [0.55 * height] : []);
}

function addFloors(group: Object3D, feature: SceneFeature, upperFloors: number[]): void {
  addInteriorFloors(group, feature.points!, FLOOR_Y, heightOf(feature) - ROOF.below, upperFloors);
}

function buildRoof({ data, polygon, mats }: TaoyuanSite, group: Object3D, feature: SceneFeature): void {
  // Takes the outlines of all features on the site that have a `platformBase`, not just those
  // above this building. A base of 0 counts as none.
  const terracesOnRoofs = data.features.flatMap(({ platformBase, points }) => (platformBase && points ? [points] : []));
  const isWholeRoofBuilt = buildConcourseRoofOpenings(group, feature, mats.roof, terracesOnRoofs);
  // Otherwise the slab would cover the openings in a roof that is already complete.
  if (isWholeRoofBuilt) return;
  const slab = polygon(feature.points!, mats.roof, ROOF.thickness, heightOf(feature) - ROOF.below);
  addFeatureMesh(group, slab, feature, { genericRoofCandidate: FACADE_KINDS.has(feature.kind) });
}

/** Adds a white frame to a glass wall: horizontal bars, and columns at regular distances. */
function buildFrame({ batchBox, mats }: TaoyuanSite, group: Object3D, feature: SceneFeature, edge: OutlineEdge): void {
  const { length, yaw } = edge;
  if (length < FRAME.minEdge) return;
  const height = heightOf(feature);
  const [x, z] = edge.toWorld(length / 2);
  for (const y of [FRAME.lowBarY, ...FRAME.barShares.map((share) => share * height)]) {
    batchBox(group, length, FRAME.barHeight, FRAME.barDepth, mats.white, x, y, z, yaw);
  }
  // Columns start at the edge's first point, so an edge of 40 m has them at 0, 9, 18, 27 and 36 m.
  // The strict comparison leaves out a column at the very end, where the next edge begins with its
  // own.
  for (let distance = 0; distance < length; distance += FRAME.every) {
    const [columnX, columnZ] = edge.toWorld(distance);
    batchBox(group, FRAME.column, height, FRAME.column, mats.white, columnX, height / 2, columnZ);
  }
}

/** Adds steel fins along the long sides of Terminal 3's concourses. */
function buildFins({ batchBox, mats }: TaoyuanSite, group: Object3D, edge: OutlineEdge): void {
  const { length, yaw } = edge;
  if (length < FINS.minEdge) return;
  // Rounding up keeps the bays at 12 m or less and equally wide. An edge of 100 m gets 9 bays of
  // about 11.1 m, each with a fin in its middle and a white crossbar over three quarters of its
  // width.
  const bays = Math.ceil(length / FINS.every);
  for (let bay = 0; bay < bays; bay++) {
    const [x, z] = edge.toWorld(((bay + 0.5) * length) / bays);
    batchBox(group, 0.45, FINS.height, 0.55, mats.steel, x, FINS.y, z, yaw);
    batchBox(group, (0.75 * length) / bays, 0.5, 0.85, mats.white, x, FINS.crossY, z, yaw);
  }
}

/** Returns the long edge that faces Terminal 3's hall. The road runs between the hall and the concourse. */
function findLongEdgeFacingHall({ center }: SceneFeature, edges: readonly OutlineEdge[]): OutlineEdge | undefined {
  // The hall lies around z = 0 in Terminal 3's own coordinates, so the size of the local z serves
  // as the distance.
  const distanceFromHall = (x: number, z: number) => Math.abs(sceneToTerminal('T3', x, z)[1]);
  return edges.find(({ from, to }) => {
    // Length is measured along the scene's x only, so an edge that runs mostly along z doesn't
    // count, however long it is.
    const isLong = Math.abs(to[0] - from[0]) > MIN_LONG_EDGE_M;
    // Compares the middle of the edge with the concourse's centre. With a centre at a local z of
    // 201, the edge at 185 faces the hall and the one at 217 doesn't.
    const facesHall = distanceFromHall(...lerpPlanPoint(from, to, 0.5)) < distanceFromHall(...center);
    return isLong && facesHall;
  });
}

function heightOf(feature: SceneFeature): number {
  return feature.height ?? 0;
}

function addFeatureMesh(group: Object3D, mesh: Mesh, feature: SceneFeature, marks: Record<string, boolean>): void {
  // Adds to the existing `userData` instead of replacing it, so entries made by the mesh's builder
  // survive.
  Object.assign(mesh.userData, { featureId: feature.id, ...marks });
  group.add(mesh);
}

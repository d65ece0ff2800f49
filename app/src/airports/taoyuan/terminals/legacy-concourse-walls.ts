import { BackSide, DoubleSide, Group, type Material, type Object3D } from 'three';
import { signedArea } from '../../../core/plan';
import { createMergedShapes, type MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { hideBeyond } from '../../../scene/contracts/drawing';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { type TaoyuanMaterials, tagForNight } from '../palette';
import { type ConcourseEdge, classifyConcourseEdges } from './concourse-edges';
import { addConcourseFlagPanel } from './concourse-flags';
import { createWallBuilder } from './outline-walls';

export const legacyConcourses: ReadonlySet<string> = new Set(['A', 'B', 'C', 'D']);

const MIN_EDGE_M = 0.05;
const ROOF_BELOW_M = 0.5; // the walls end this far below the building's height
// Sizes in metres. The windows and bands are placed by their height above the ground, or by `belowTop`, their distance
// from the top of the wall.
const FOOT = 5.4;
const LOWER_WINDOWS = [6.8, 9.4] as const;
const UPPER_WINDOWS = { from: 11.2, belowTop: 1.1 };
const WAITING_ROOM_BANDS = { fixed: [5.6, 10.7], belowTop: [2.5, 1.15], height: 0.15 };
const FRAME_MEMBER = { width: 0.23, depth: 0.28, everyInWaitingRoom: 2.8, everyInWindow: 3.8 };
const FRAMES_VISIBLE_M = 2500;
const PILASTER = { width: 0.65, depth: 0.14, every: 12 };

type WallTools = {
  shapes: MergedShapes;
  addWall: ReturnType<typeof createWallBuilder>;
  solid: Material;
  window: Material;
  waitingRoomGlass: Material;
  frame: Material;
  top: number;
  /** Distance from the wall to the front of its pilasters. Negative if the outline has its outside on the left. */
  outward: number;
};

/**
 * Builds the walls of an older concourse: two bands of windows, and full-height glass at the round waiting rooms.
 * Returns false if the feature isn't one of these concourses.
 */
export function buildLegacyConcourseGlazing(
  group: Object3D,
  feature: SceneFeature,
  { white, glass, steel }: TaoyuanMaterials,
): boolean {
  if (!legacyConcourses.has(feature.id)) return false;
  const walls = new Group();
  walls.name = `${feature.name ?? feature.id} · 實牆窗帶與候機室玻璃`;
  group.add(walls);

  const window = tagForNight(glass.clone(), { nightGlow: 0.28 });
  window.name = `${feature.id} corridor window bands`;
  const waitingRoomGlass = window.clone();
  waitingRoomGlass.name = `${feature.id} semicircular waiting room full-height glass`;
  const frame = steel.clone();
  frame.color.setHex(0x45627a);
  frame.name = 'Legacy concourse blue-grey window frames';

  const solid = white.clone();
  // both sides, because the wall opposite is visible through the windows
  solid.setValues({ side: DoubleSide, shadowSide: BackSide });

  const shapes = createMergedShapes(walls);
  const addWall = createWallBuilder(shapes, feature.points ?? []);
  const top = (feature.height ?? 0) - ROOF_BELOW_M;
  const outward = signedArea(feature.points ?? []) > 0 ? -PILASTER.depth : PILASTER.depth;
  const tools: WallTools = { shapes, addWall, solid, window, waitingRoomGlass, frame, top, outward };
  const edges = classifyConcourseEdges(feature);
  for (const edge of edges) {
    if (edge.length < MIN_EDGE_M) continue;
    if (edge.isWaitingRoom) buildWaitingRoomWall(tools, edge);
    else buildBandedWall(tools, edge);
  }
  for (const mesh of shapes.finish()) {
    const isSolid = mesh.material === solid;
    mesh.castShadow = isSolid;
    mesh.receiveShadow = isSolid;
    mesh.userData.featureId = feature.id;
    if (mesh.material === frame) hideBeyond(FRAMES_VISIBLE_M, mesh);
  }
  addConcourseFlagPanel(walls, feature, edges);
  return true;
}

function buildWaitingRoomWall(tools: WallTools, edge: ConcourseEdge): void {
  const { addWall, solid, waitingRoomGlass, frame, top } = tools;
  const { from, to, length } = edge;
  const { fixed, belowTop, height: bandHeight } = WAITING_ROOM_BANDS;
  let glassFootY = FOOT;
  for (const bandFootY of [...fixed, ...belowTop.map((below) => top - below)]) {
    const bandTopY = bandFootY + bandHeight;
    addWall(from, to, glassFootY, bandFootY, waitingRoomGlass);
    addWall(from, to, bandFootY, bandTopY, frame);
    glassFootY = bandTopY;
  }
  addWall(from, to, glassFootY, top, solid);
  for (let at = 0; at < length; at += FRAME_MEMBER.everyInWaitingRoom)
    addFrameMember(tools, edge, at, FRAME_MEMBER.width, FOOT, top, frame);
}

function buildBandedWall(tools: WallTools, edge: ConcourseEdge): void {
  const { addWall, solid, window, frame, top } = tools;
  const { from, to, length } = edge;
  const [sill, head] = LOWER_WINDOWS;
  const upperHead = top - UPPER_WINDOWS.belowTop;
  addWall(from, to, FOOT, sill, solid);
  addWall(from, to, sill, head, window);
  addWall(from, to, head, UPPER_WINDOWS.from, solid);
  addWall(from, to, UPPER_WINDOWS.from, upperHead, window);
  addWall(from, to, upperHead, top, solid);

  const windows = Math.max(1, Math.round(length / FRAME_MEMBER.everyInWindow));
  for (let k = 0; k < windows; k++) {
    const at = (length * k) / windows;
    addFrameMember(tools, edge, at, FRAME_MEMBER.width, sill, head, frame);
    addFrameMember(tools, edge, at, FRAME_MEMBER.width, UPPER_WINDOWS.from, upperHead, frame);
  }
  const pilasters = Math.max(1, Math.round(length / PILASTER.every));
  for (let k = 0; k < pilasters; k++) {
    buildPilaster(tools, edge, (length * k) / pilasters);
  }
}

/** Adds three faces in front of the wall. A complete box would flicker where it coincides with the wall. */
function buildPilaster({ addWall, solid, top, outward }: WallTools, edge: ConcourseEdge, middle: number): void {
  const sides = [-1, 1].map((side) => middle + (side * PILASTER.width) / 2);
  const [start, end] = sides.map((along) => edge.toWorld(along));
  const [frontStart, frontEnd] = sides.map((along) => edge.toWorld(along, outward));
  addWall(start, frontStart, FOOT, top, solid);
  addWall(frontStart, frontEnd, FOOT, top, solid);
  addWall(frontEnd, end, FOOT, top, solid);
}

/** Adds an upright frame member that half projects from the wall. */
function addFrameMember(
  { shapes }: WallTools,
  edge: ConcourseEdge,
  distance: number,
  width: number,
  foot: number,
  top: number,
  material: Material,
): void {
  if (top <= foot) return;
  const [x, z] = edge.toWorld(distance);
  shapes.box(width, top - foot, FRAME_MEMBER.depth, x, (foot + top) / 2, z, material, edge.yaw);
}

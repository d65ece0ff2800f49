import type { Material, Object3D } from 'three';
import { type Polyline, range, signedArea } from '../../../core/plan';
import { box, type SongshanBuildTools } from '../build-tools';
import { type WallEdge, wallEdges } from '../edges';

/** A part of a terminal with an outline and a roof of its own. */
export type BuildingPart = { points: Polyline; base: number; height: number };

const MIN_EDGE_M = 2;
const FACES_APRON_Z = -0.58;
const BAY_M = 3.65;

export const outwardEdges = (outline: Polyline): WallEdge[] => wallEdges(outline, signedArea(outline) < 0);

/** Adds a box along an edge. By default it is as long as the edge and centred on it. */
export function addEdgeBox(
  group: Object3D,
  edge: WallEdge,
  material: Material,
  [depth, height]: readonly [depth: number, height: number],
  y: number,
  out: number,
  { length = edge.length, along = edge.length / 2 } = {},
): void {
  const [x, z] = edge.at(along, out);
  box(group, length, height, depth, material, x, y, z, edge.yaw);
}

/** Adds bands, glazing and pilasters to the walls of a part, and the large windows of gates on its apron side. */
export function addFacade(
  group: Object3D,
  part: BuildingPart,
  tools: SongshanBuildTools,
  hasGateWindows = false,
): void {
  for (const edge of outwardEdges(part.points)) {
    if (edge.length < MIN_EDGE_M) continue;
    const addFacadeSide = hasGateWindows && edge.normal[1] < FACES_APRON_Z ? addApronFacade : addPlainFacade;
    addFacadeSide(group, edge, part, tools);
  }
}

function addApronFacade(
  group: Object3D,
  edge: WallEdge,
  { base, height }: BuildingPart,
  { mats }: SongshanBuildTools,
): void {
  addEdgeBox(group, edge, mats.dark, [0.38, 0.68], base + height - 0.41, 0.24);
  addEdgeBox(group, edge, mats.roof, [0.44, 0.68], base + 4.08, 0.27);
  addEdgeBox(group, edge, mats.glass, [0.42, 2.94], base + 6.02, 0.29);
  const bays = Math.max(1, Math.round(edge.length / BAY_M));
  const bayM = edge.length / bays;
  for (let bay = 0; bay < bays; bay++) {
    const [from, to] = [(bay + 0.055) * bayM, (bay + 0.94) * bayM];
    const pane = { length: to - from, along: (from + to) / 2 };
    const hasLowerPane = bay % 5 !== 4;
    if (hasLowerPane) addEdgeBox(group, edge, mats.glass, [0.3, 1.58], base + 2.52, 0.23, pane);
    if (bay > 0)
      addEdgeBox(group, edge, mats.white, [0.71, 3.17], base + 6.04, 0.35, { length: 0.28, along: bay * bayM });
  }
}

function addPlainFacade(
  group: Object3D,
  edge: WallEdge,
  { base, height }: BuildingPart,
  { mats }: SongshanBuildTools,
): void {
  for (const y of [1, height - 0.65]) addEdgeBox(group, edge, mats.white, [0.35, 0.6], base + y, 0.19);
  addEdgeBox(group, edge, mats.glass, [0.22, 2], base + 0.62 * height, 0.33);
  if (height > 7) addEdgeBox(group, edge, mats.glass, [0.22, 1.9], base + 2.8, 0.33);
  for (const along of range(3, edge.length, 7)) {
    const [x, z] = edge.at(along, 0);
    box(group, 0.28, height - 0.7, 0.55, mats.white, x, base + height / 2, z);
  }
}

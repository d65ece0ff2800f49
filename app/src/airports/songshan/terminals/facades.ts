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

/** `y` and `out` are the position of the box's middle. By default it is as long as the edge and centred on it. */
type EdgeBox = { depth: number; height: number; y: number; out: number; length?: number; along?: number };

/** Adds a box along an edge. */
export function addEdgeBox(
  group: Object3D,
  edge: WallEdge,
  material: Material,
  { depth, height, y, out, length = edge.length, along = edge.length / 2 }: EdgeBox,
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
  const cornice = { depth: 0.38, height: 0.68, y: base + height - 0.41, out: 0.24 };
  const ledge = { depth: 0.44, height: 0.68, y: base + 4.08, out: 0.27 };
  const gateWindows = { depth: 0.42, height: 2.94, y: base + 6.02, out: 0.29 };
  const lowerPane = { depth: 0.3, height: 1.58, y: base + 2.52, out: 0.23 };
  const pilaster = { depth: 0.71, height: 3.17, y: base + 6.04, out: 0.35, length: 0.28 };
  addEdgeBox(group, edge, mats.dark, cornice);
  addEdgeBox(group, edge, mats.roof, ledge);
  addEdgeBox(group, edge, mats.glass, gateWindows);

  const bays = Math.max(1, Math.round(edge.length / BAY_M));
  const bayM = edge.length / bays;
  for (let bay = 0; bay < bays; bay++) {
    const [from, to] = [(bay + 0.055) * bayM, (bay + 0.94) * bayM];
    const hasLowerPane = bay % 5 !== 4;
    if (hasLowerPane) addEdgeBox(group, edge, mats.glass, { ...lowerPane, length: to - from, along: (from + to) / 2 });
    if (bay > 0) addEdgeBox(group, edge, mats.white, { ...pilaster, along: bay * bayM });
  }
}

function addPlainFacade(
  group: Object3D,
  edge: WallEdge,
  { base, height }: BuildingPart,
  { mats }: SongshanBuildTools,
): void {
  const band = { depth: 0.35, height: 0.6, out: 0.19 };
  const upperWindows = { depth: 0.22, height: 2, y: base + 0.62 * height, out: 0.33 };
  const lowerWindows = { depth: 0.22, height: 1.9, y: base + 2.8, out: 0.33 };
  for (const y of [1, height - 0.65]) addEdgeBox(group, edge, mats.white, { ...band, y: base + y });
  addEdgeBox(group, edge, mats.glass, upperWindows);
  if (height > 7) addEdgeBox(group, edge, mats.glass, lowerWindows);
  for (const along of range(3, edge.length, 7)) {
    const [pilasterX, pilasterZ] = edge.at(along, 0);
    box(group, 0.28, height - 0.7, 0.55, mats.white, pilasterX, base + height / 2, pilasterZ);
  }
}

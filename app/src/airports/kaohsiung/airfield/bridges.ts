import { BoxGeometry, type Object3D } from 'three';
import { type PlanPoint, planLine } from '../../../core/plan';
import { bridgeSegmentKey } from '../../../scene/blocks/airfield/bridge-keys';
import { addRibbon, addSolid } from '../kit/meshes';
import type { KaohsiungMaterials } from '../materials';
import type { KaohsiungBridge, KaohsiungFeature, KaohsiungSceneData } from '../scene-data';
import { buildBridgeEndDetails } from './bridge-ends';
import { buildBridgeGroundSupports } from './bridge-supports';
import { ENCLOSED_GEOMETRY, type EnclosedBridge, isDrawableEnclosedBridge } from './enclosed-bridge';

const MIN_SEGMENT_M = 0.01;
const INDICES_PER_FACE = 6; // a face of a box has two triangles

// Each material has a mesh of its own, because only meshes with a single material are merged later. The faces of a box
// are, in this order, +x, −x, top, bottom, +z and −z.
const FACE_MESHES = [
  { name: 'source-bridge-segment', material: 'building', faces: [0, 1, 4, 5] },
  { name: 'source-bridge-segment-roof', material: 'roof', faces: [2] },
  { name: 'source-bridge-segment-underside', material: 'deckEdge', faces: [3] },
] as const;

/** Builds the boarding bridges that a feature lists, with their ends and supports. */
export function buildEnclosedBridges(
  group: Object3D,
  { bridge_ids: ids = [] }: KaohsiungFeature,
  { bridges, bridge_visual_details: details }: KaohsiungSceneData,
  materials: KaohsiungMaterials,
): void {
  const enclosedBridges = ids.map((id) => bridges.find((bridge) => bridge.id === id)).filter(isDrawableEnclosedBridge);
  for (const bridge of enclosedBridges) {
    for (let i = 1; i < bridge.points.length; i++) {
      addSegment(group, bridge.points[i - 1], bridge.points[i], bridge, materials);
    }
  }
  buildBridgeEndDetails(group, details, bridges, materials);
  buildBridgeGroundSupports(group, enclosedBridges, materials);
}

function addSegment(
  group: Object3D,
  from: PlanPoint,
  to: PlanPoint,
  { width, height, base_height: base }: EnclosedBridge,
  materials: KaohsiungMaterials,
): void {
  const { length, yaw, toWorld } = planLine(from, to);
  if (length < MIN_SEGMENT_M) return;
  const [x, z] = toWorld(length / 2);
  for (const { name, material, faces } of FACE_MESHES) {
    const mesh = addSolid(group, name, createBoxWithFaces(length, height, width, faces), materials[material]);
    mesh.position.set(x, base + height / 2, z);
    mesh.rotation.y = yaw;
    mesh.userData.boardingSegment = bridgeSegmentKey(from, to);
  }
}

/** Returns a box that has only some of its faces, which are given by their numbers. */
function createBoxWithFaces(length: number, height: number, width: number, faces: readonly number[]): BoxGeometry {
  const box = new BoxGeometry(length, height, width);
  const vertexIndices = [...box.index!.array];
  const vertexIndicesOf = (face: number) => vertexIndices.slice(face * INDICES_PER_FACE, (face + 1) * INDICES_PER_FACE);
  box.setIndex(faces.flatMap(vertexIndicesOf));
  box.clearGroups();
  return box;
}

/** Builds the bridges without walls and roof as bare decks. Leaves out those whose height is unknown. */
export function buildOpenBridges(
  gates: Object3D,
  bridges: readonly KaohsiungBridge[],
  { roof }: KaohsiungMaterials,
): void {
  for (const bridge of bridges) {
    if (bridge.geometry === ENCLOSED_GEOMETRY || !Number.isFinite(bridge.base_height)) continue;
    addRibbon(gates, 'open-bridge-deck', bridge, bridge.base_height!, roof);
  }
}

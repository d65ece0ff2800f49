import { Group, type Matrix4, type Object3D } from 'three';
import { isPlanPoint } from '../../../core/plan';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { createPlainMaterial, type KaohsiungMaterials } from '../materials';
import { type BridgeNode, type BridgeVisualDetails, DRAWN_STATUS, type KaohsiungBridge } from '../scene-data';
import { type EnclosedBridge, isDrawnAsTube, isPositive } from './enclosed-bridge';

const SEAL = { color: 0x4c5556, roughness: 0.95 };
const MIN_DIRECTION_LENGTH = 0.01;
/** Draws the covers in front of the tube walls, which lie in the same planes. */
const DRAWN_IN_FRONT = { polygonOffset: true, polygonOffsetFactor: -1, polygonOffsetUnits: -1 };

/** Closes the free ends of the tubes with a framed seal, and covers the junctions where tubes branch. */
export function buildBridgeEndDetails(
  parent: Object3D,
  details: BridgeVisualDetails | undefined,
  bridges: readonly KaohsiungBridge[],
  { building }: KaohsiungMaterials,
): void {
  if (details?.status !== DRAWN_STATUS || details.model?.status !== DRAWN_STATUS) return;
  const { seal_depth: depth, frame_width: frameWidth, junction_width: coverWidth } = details.model;
  if (![depth, frameWidth, coverWidth].every(isPositive)) return;
  const [seals, frames, covers]: Matrix4[][] = [[], [], []];
  const [endNodes, branchNodes]: number[][] = [[], []];
  const usedNodes = new Set<number>(); // each node gets one detail

  for (const end of details.free_ends ?? []) {
    const { role, direction, point } = end;
    if (role !== 'unassigned-free-path-end' || !isPlanPoint(direction)) continue;
    if (Math.hypot(...direction) < MIN_DIRECTION_LENGTH) continue;
    const tube = findCommonTubeShape(end, bridges);
    if (!tube || usedNodes.has(end.node)) continue;
    usedNodes.add(end.node);
    if (2 * frameWidth >= Math.min(tube.width, tube.height)) continue;
    const { width, height, base_height: base } = tube;
    const yaw = Math.atan2(...direction);
    const endMatrix = boxInstanceMatrix(point[0], base + height / 2, point[1], 1, 1, 1, yaw);
    const partMatrix = (across: number, up: number, partWidth: number, partHeight: number) =>
      boxInstanceMatrix(across, up, depth / 2, partWidth, partHeight, depth).premultiply(endMatrix);
    seals.push(partMatrix(0, 0, width - 2 * frameWidth, height - 2 * frameWidth));
    for (const side of BOTH_SIDES) {
      frames.push(partMatrix((side * (width - frameWidth)) / 2, 0, frameWidth, height));
      frames.push(partMatrix(0, (side * (height - frameWidth)) / 2, width - 2 * frameWidth, frameWidth));
    }
    endNodes.push(end.node);
  }

  for (const junction of details.junctions ?? []) {
    const tube = junction.role === 'source-branch' && findCommonTubeShape(junction, bridges);
    if (!tube || usedNodes.has(junction.node)) continue;
    usedNodes.add(junction.node);
    const [x, z] = junction.point;
    covers.push(boxInstanceMatrix(x, tube.base_height + tube.height / 2, z, coverWidth, tube.height, coverWidth));
    branchNodes.push(junction.node);
  }

  const group = new Group();
  addInstancedMesh(group, 'opaque-end-seals', UNIT_BOX, createPlainMaterial(SEAL.color, SEAL.roughness), seals);
  addInstancedMesh(group, 'end-frames', UNIT_BOX, building, frames);
  // movable boarding bridges hide the meshes with this flag
  for (const mesh of group.children) mesh.userData.boardingBridgeStaticEnd = true;
  addInstancedMesh(group, 'shared-branch-covers', UNIT_BOX, Object.assign(building.clone(), DRAWN_IN_FRONT), covers);
  group.name = 'bridge-end-details';
  group.userData = { endNodes, branchNodes, status: DRAWN_STATUS, cabinRole: 'unknown' };
  if (group.children.length > 0) parent.add(group);
}

/**
 * Returns the width, height and floor level of the bridges that meet at a node: those of the first one. Returns
 * undefined if their heights or floor levels differ.
 */
function findCommonTubeShape(
  { node, point, bridge_ids: ids = [] }: BridgeNode,
  bridges: readonly KaohsiungBridge[],
): EnclosedBridge | undefined {
  if (!Number.isInteger(node) || !isPlanPoint(point) || ids.length === 0) return undefined;
  const bridgesAtNode = ids.map((id) => bridges.find((bridge) => bridge.id === id));
  if (!bridgesAtNode.every(isDrawnAsTube)) return undefined;
  const [firstBridge] = bridgesAtNode;
  const haveSameHeights = bridgesAtNode.every(
    ({ height, base_height }) => height === firstBridge.height && base_height === firstBridge.base_height,
  );
  return haveSameHeights ? firstBridge : undefined;
}

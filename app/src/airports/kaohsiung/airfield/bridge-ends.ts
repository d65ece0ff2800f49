import { Group, type Matrix4, type Object3D } from 'three';
import { isPlanPoint } from '../../../core/plan';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { type KaohsiungMaterials, plainMaterial } from '../materials';
import { type BridgeNode, type BridgeVisualDetails, type KaohsiungBridge, VISUAL_ESTIMATE } from '../scene-data';
import { type EnclosedBridge, isEnclosed, isPositive } from './enclosed-bridge';

const SEAL = { color: 0x4c5556, roughness: 0.95 };
const SHORTEST_DIRECTION = 0.01;
/** The covers coincide with the faces of the tubes. */
const IN_FRONT = { polygonOffset: true, polygonOffsetFactor: -1, polygonOffsetUnits: -1 };

/** Closes the free ends of the tubes with a seal in a frame, and covers the places where they branch. */
export function buildBridgeEndDetails(
  parent: Object3D,
  details: BridgeVisualDetails | undefined,
  bridges: readonly KaohsiungBridge[],
  { building }: KaohsiungMaterials,
): void {
  if (details?.status !== VISUAL_ESTIMATE || details.model?.status !== VISUAL_ESTIMATE) return;
  const { seal_depth: depth, frame_width: frame, junction_width: cover } = details.model;
  if (![depth, frame, cover].every(isPositive)) return;
  const sectionAt = createNodeReader(bridges);
  const [seals, frames, covers]: Matrix4[][] = [[], [], []];
  const [endNodes, branchNodes]: number[][] = [[], []];

  for (const end of details.free_ends ?? []) {
    const { role, direction, point } = end;
    if (role !== 'unassigned-free-path-end' || !isPlanPoint(direction)) continue;
    if (Math.hypot(...direction) < SHORTEST_DIRECTION) continue;
    const bridge = sectionAt(end);
    if (!bridge || 2 * frame >= Math.min(bridge.width, bridge.height)) continue;
    const { width, height, base_height: base } = bridge;
    const yaw = Math.atan2(...direction);
    const atEnd = boxInstanceMatrix(point[0], base + height / 2, point[1], 1, 1, 1, yaw);
    const piece = (across: number, up: number, wide: number, high: number) =>
      boxInstanceMatrix(across, up, depth / 2, wide, high, depth).premultiply(atEnd);
    seals.push(piece(0, 0, width - 2 * frame, height - 2 * frame));
    for (const side of [-1, 1]) {
      frames.push(piece((side * (width - frame)) / 2, 0, frame, height));
      frames.push(piece(0, (side * (height - frame)) / 2, width - 2 * frame, frame));
    }
    endNodes.push(end.node);
  }

  for (const junction of details.junctions ?? []) {
    const bridge = junction.role === 'source-branch' && sectionAt(junction);
    if (!bridge) continue;
    const [x, z] = junction.point;
    covers.push(boxInstanceMatrix(x, bridge.base_height + bridge.height / 2, z, cover, bridge.height, cover));
    branchNodes.push(junction.node);
  }

  const group = new Group();
  addInstancedMesh(group, 'opaque-end-seals', UNIT_BOX, plainMaterial(SEAL.color, SEAL.roughness), seals);
  addInstancedMesh(group, 'end-frames', UNIT_BOX, building, frames);
  for (const mesh of group.children) mesh.userData.boardingBridgeStaticEnd = true; // the moving ends replace them
  addInstancedMesh(group, 'shared-branch-covers', UNIT_BOX, Object.assign(building.clone(), IN_FRONT), covers);
  group.name = 'bridge-end-details';
  group.userData = { endNodes, branchNodes, status: VISUAL_ESTIMATE, cabinRole: 'unknown' };
  if (group.children.length > 0) parent.add(group);
}

/** Gives the bridge whose section a node has, once for each node, and only where all its bridges lie on one level. */
function createNodeReader(bridges: readonly KaohsiungBridge[]) {
  const used = new Set<number>();
  return ({ node, point, bridge_ids: ids = [] }: BridgeNode): EnclosedBridge | undefined => {
    if (!Number.isInteger(node) || used.has(node) || !isPlanPoint(point) || ids.length === 0) return undefined;
    const met = ids.map((id) => bridges.find((bridge) => bridge.id === id));
    if (!met.every(isEnclosed)) return undefined;
    const [first] = met;
    if (met.some(({ height, base_height }) => height !== first.height || base_height !== first.base_height))
      return undefined;
    used.add(node);
    return first;
  };
}

/*
 * Builds instanced boxes for the places where enclosed bridges end or branch. Free ends are
 * handled first, then junctions, and both share one set of used nodes, so a free end takes
 * precedence at a node. The collected matrices become up to three meshes in one group, which is
 * attached to the parent only if it has content.
 */
import { Group, type Matrix4, type Object3D } from 'three';
import { isPlanPoint } from '../../../core/plan';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { addInstancedMesh, boxInstanceMatrix, UNIT_BOX } from '../kit/instances';
import { createPlainMaterial, type KaohsiungMaterials } from '../materials';
import { type BridgeNode, type BridgeVisualDetails, type KaohsiungBridge, VISUAL_ESTIMATE } from '../scene-data';
import { type EnclosedBridge, isDrawableEnclosedBridge, isPositive } from './enclosed-bridge';

const END_PANEL = { color: 0x4c5556, roughness: 0.95 };
const MIN_DIRECTION_LENGTH = 0.01;
/** Draws the covers in front of the bridges' walls, which lie in the same planes. */
const DRAWN_IN_FRONT = { polygonOffset: true, polygonOffsetFactor: -1, polygonOffsetUnits: -1 };

/** Closes the free ends of the enclosed bridges with framed panels, and covers the junctions where bridges branch. */
export function buildBridgeEndDetails(
  parent: Object3D,
  details: BridgeVisualDetails | undefined,
  bridges: readonly KaohsiungBridge[],
  { building }: KaohsiungMaterials,
): void {
  // Both the details and their model must be marked as visual estimates. Otherwise nothing is
  // added.
  if (details?.status !== VISUAL_ESTIMATE || details.model?.status !== VISUAL_ESTIMATE) return;
  const { seal_depth: depth, frame_width: frameWidth, junction_width: coverWidth } = details.model;
  if (![depth, frameWidth, coverWidth].every(isPositive)) return;
  const [endPanels, frames, covers]: Matrix4[][] = [[], [], []];
  const [endNodes, branchNodes]: number[][] = [[], []];
  const usedNodes = new Set<number>(); // a node gets at most one panel or cover

  for (const end of details.free_ends ?? []) {
    const { role, direction, point } = end;
    if (role !== 'unassigned-free-path-end' || !isPlanPoint(direction)) continue;
    if (Math.hypot(...direction) < MIN_DIRECTION_LENGTH) continue;
    const bridge = firstBridgeIfHeightsMatch(end, bridges);
    if (!bridge || usedNodes.has(end.node)) continue;
    // The node counts as used from here on, even if the size check below skips the panel, so a
    // junction at the same node gets no cover then.
    usedNodes.add(end.node);
    const { width, height, base_height: base } = bridge;
    // The two frame bars must leave an opening between them in both directions, or the panel would
    // have no size.
    if (2 * frameWidth >= Math.min(width, height)) continue;
    // The direction is [x, z], so the yaw turns the local z axis towards it: [0, 1] gives no turn,
    // [1, 0] a quarter turn.
    const yaw = Math.atan2(...direction);
    // The scale stays 1, so that this matrix only moves and turns the parts. Its origin is halfway
    // up the bridge's end.
    const endMatrix = boxInstanceMatrix(point[0], base + height / 2, point[1], 1, 1, 1, yaw);
    // Parts are given relative to the end's centre. Shifting them by half their depth puts their
    // back on the end plane, so they stick out along the direction.
    const partMatrix = (across: number, up: number, partWidth: number, partHeight: number) =>
      boxInstanceMatrix(across, up, depth / 2, partWidth, partHeight, depth).premultiply(endMatrix);
    endPanels.push(partMatrix(0, 0, width - 2 * frameWidth, height - 2 * frameWidth));
    for (const side of BOTH_SIDES) {
      // The side posts take the full height and the bars fit between them, so they don't overlap
      // at the corners. With a width of 3 and a frame of 0.2, the posts are centred at 1.4 to
      // either side and the bars are 2.6 long.
      frames.push(partMatrix((side * (width - frameWidth)) / 2, 0, frameWidth, height));
      frames.push(partMatrix(0, (side * (height - frameWidth)) / 2, width - 2 * frameWidth, frameWidth));
    }
    endNodes.push(end.node);
  }

  for (const junction of details.junctions ?? []) {
    if (junction.role !== 'source-branch') continue;
    const bridge = firstBridgeIfHeightsMatch(junction, bridges);
    if (!bridge || usedNodes.has(junction.node)) continue;
    usedNodes.add(junction.node);
    const [x, z] = junction.point;
    const { height, base_height: base } = bridge;
    // The cover is a square block without a turn, as high as the bridges that meet there.
    covers.push(boxInstanceMatrix(x, base + height / 2, z, coverWidth, height, coverWidth));
    branchNodes.push(junction.node);
  }

  const group = new Group();
  const panelMaterial = createPlainMaterial(END_PANEL.color, END_PANEL.roughness);
  addInstancedMesh(group, 'opaque-end-seals', UNIT_BOX, panelMaterial, endPanels);
  addInstancedMesh(group, 'end-frames', UNIT_BOX, building, frames);
  // movable boarding bridges hide the meshes with this flag
  for (const mesh of group.children) mesh.userData.boardingBridgeStaticEnd = true;
  // Covers are added after the loop above, so they don't get its flag. The material is cloned
  // because the frames use `building` too and must not take on the offset.
  addInstancedMesh(group, 'shared-branch-covers', UNIT_BOX, Object.assign(building.clone(), DRAWN_IN_FRONT), covers);
  group.name = 'bridge-end-details';
  group.userData = { endNodes, branchNodes, status: VISUAL_ESTIMATE, cabinRole: 'unknown' };
  if (group.children.length > 0) parent.add(group);
}

/** Returns the first of the bridges that meet at a node, or undefined if their heights or floor levels differ. */
function firstBridgeIfHeightsMatch(
  { node, point, bridge_ids: ids = [] }: BridgeNode,
  bridges: readonly KaohsiungBridge[],
): EnclosedBridge | undefined {
  // A node without bridge ids is rejected here, so the list below has a first bridge.
  if (!Number.isInteger(node) || !isPlanPoint(point) || ids.length === 0) return undefined;
  const bridgesAtNode = ids.map((id) => bridges.find((bridge) => bridge.id === id));
  // One unsuitable bridge rules out the whole node, even if the others could be drawn.
  if (!bridgesAtNode.every(isDrawableEnclosedBridge)) return undefined;
  const [firstBridge] = bridgesAtNode;
  // Heights and floor levels must be exactly equal, since one box has to fit all the bridges: 2.5
  // and 2.51 don't match.
  const haveSameHeights = bridgesAtNode.every(
    ({ height, base_height }) => height === firstBridge.height && base_height === firstBridge.base_height,
  );
  return haveSameHeights ? firstBridge : undefined;
}

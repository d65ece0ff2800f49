import { BoxGeometry, type Object3D } from 'three';
import { type PlanPoint, planLine } from '../../../core/plan';
import { bridgeSegmentKey } from '../../../scene/blocks/airfield/bridge-keys';
import { addRibbon, addSolid } from '../kit/meshes';
import type { KaohsiungMaterials } from '../materials';
import type { KaohsiungBridge, KaohsiungFeature, KaohsiungSceneData } from '../scene-data';
import { buildBridgeEndDetails } from './bridge-ends';
import { buildBridgeGroundSupports } from './bridge-supports';
import { ENCLOSED_GEOMETRY, type EnclosedBridge, isEnclosed } from './enclosed-bridge';

const MIN_SEGMENT_M = 0.01;

// A mesh for each material, since only such are joined to one draw later. Faces of a box: +x, −x, top, bottom, +z, −z.
const SKINS = [
  { name: 'source-bridge-segment', material: 'building', faces: [0, 1, 4, 5] },
  { name: 'source-bridge-segment-roof', material: 'roof', faces: [2] },
  { name: 'source-bridge-segment-underside', material: 'deckEdge', faces: [3] },
] as const;

/** The boarding bridges that a feature names: tubes, their ends, and what they stand on. */
export function buildEnclosedBridges(
  group: Object3D,
  { bridge_ids: ids = [] }: KaohsiungFeature,
  { bridges, bridge_visual_details: details }: KaohsiungSceneData,
  materials: KaohsiungMaterials,
): void {
  const own = ids.map((id) => bridges.find((bridge) => bridge.id === id)).filter(isEnclosed);
  for (const bridge of own) {
    for (let i = 1; i < bridge.points.length; i++) {
      addSegment(group, bridge.points[i - 1], bridge.points[i], bridge, materials);
    }
  }
  buildBridgeEndDetails(group, details, bridges, materials);
  buildBridgeGroundSupports(group, own, materials);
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
  for (const { name, material, faces } of SKINS) {
    const box = new BoxGeometry(length, height, width);
    const order = [...box.index!.array];
    box.setIndex(faces.flatMap((face) => order.slice(face * 6, face * 6 + 6))).clearGroups();
    const mesh = addSolid(group, name, box, materials[material]);
    mesh.position.set(x, base + height / 2, z);
    mesh.rotation.y = yaw;
    mesh.userData.boardingSegment = bridgeSegmentKey(from, to);
  }
}

/** Any other bridge whose height is known is a bare deck. */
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

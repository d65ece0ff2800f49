import { CircleGeometry, CylinderGeometry, Group, type Material, Mesh, MeshBasicMaterial } from 'three';
import { bridgePointsOrdered, rctpGatePlanFor } from '../../../aircraft/placement/taoyuan-gate-plans';
import { type PlanPoint, type Polyline, planLine } from '../../../core/plan';
import { bridgePointKey, bridgeSegmentKey } from '../../../scene/blocks/airfield/bridge-keys';

import { createMeshBatch } from '../../../scene/blocks/geometry/mesh-batch';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { surfaceLayerHeights } from '../../../scene/blocks/geometry/surface-geometry';
import type { AirportSceneData, SceneFeature } from '../../../scene/contracts/scene-data';
import type { TaoyuanSite } from '../build-operations';

const MIN_SEGMENT_M = 0.1;
/** Height above the ground of the centre of a boarding bridge's passages. */
const DECK_M = { t3: 11, others: 7.5 };
const PASSAGE = { width: 4.1, height: 3.2 };
const PASSAGE_ROOF = { width: 4.5, height: 0.3, above: 1.75, overhang: 0.15 };
const WINDOWS = { fromAxis: 2.14, height: 1.8, depth: 0.07, above: 0.1, margin: 0.5, t3Share: 0.22 };
const ROTUNDA = { radius: 2.75, height: 3.6, sides: 12 };
const ROTUNDA_ROOF = { radius: 3, height: 0.3, above: 2.05 };
const COLUMN = { width: 0.9, belowDeck: 1.8 };

const LEAD_IN = { width: 0.55, beforeStop: 80, beyondStop: 12, beyondStand: 23 };
const STAND_DISC = { radius: 8, sides: 24, y: 0.27, color: 0xd0b865, opacity: 0.32 };

type BridgeTools = {
  site: TaoyuanSite;
  group: Group;
  deckY: number;
  /** Shared geometries of the rotunda, the round room at each end of a passage. */
  rotundaShapes: Record<'room' | 'roof', CylinderGeometry>;
  /** Keys of the passages and rotundas that are built already, also those of other gates. */
  builtKeys: Set<string>;
};

/**
 * Builds the mapped boarding bridges as fixed chains of enclosed passages. When the movable bridges are added later,
 * the ends of the chains that they replace are hidden.
 */
export function* buildJetBridgesInSlices(site: TaoyuanSite): SlicedBuild<void> {
  const { data, groups, mats, planned, selectables } = site;
  const createDisc = ({ radius, height }: { radius: number; height: number }) =>
    new CylinderGeometry(radius, radius, height, ROTUNDA.sides);
  const rotundaShapes = { room: createDisc(ROTUNDA), roof: createDisc(ROTUNDA_ROOF) };
  const builtKeys = new Set<string>();
  for (const gate of data.features) {
    if (gate.kind !== 'gate') continue;
    const lines = findBridgeLines(data, gate);
    if (lines.length === 0) continue;
    const group = new Group();
    group.name = `Jet bridge ${gate.ref}`;
    groups.gates.add(group);
    if (gate.status === 'planned') planned.push(group);

    const isAtT3 = gate.terminal?.startsWith('T3') ?? false;
    const deckY = isAtT3 ? DECK_M.t3 : DECK_M.others;
    const tools: BridgeTools = { site, group, deckY, rotundaShapes, builtKeys };
    for (const line of lines) {
      for (let i = 1; i < line.length; i++) {
        const material = isAtT3 && i === 1 ? mats.t3bridge : mats.bridge;
        const isPassageAdded = addPassage(tools, line[i - 1], line[i], material);
        if (!isPassageAdded) continue;
        for (const end of [line[i - 1], line[i]]) addRotunda(tools, end, material);
      }
    }
    group.traverse((object) => {
      object.castShadow = object.receiveShadow = false;
      object.userData.featureId = gate.id;
    });
    selectables.push(group);
    yield;
  }
}

function findBridgeLines(data: AirportSceneData, gate: SceneFeature): readonly Polyline[] {
  return data.bridges.filter((bridge) => bridge.gate_id === gate.id).map((bridge) => bridgePointsOrdered(data, bridge));
}

/** Adds a passage of a boarding bridge. Returns false if it is too short, or was already built for another gate. */
function addPassage(
  { site, group, deckY, builtKeys }: BridgeTools,
  a: PlanPoint,
  b: PlanPoint,
  material: Material,
): boolean {
  const { box, mats, jetBridgeWindows } = site;
  const { length, yaw, toWorld } = planLine(a, b);
  const key = bridgeSegmentKey(a, b);
  if (length < MIN_SEGMENT_M || builtKeys.has(key)) return false;
  builtKeys.add(key);

  const isAtT3 = material === mats.t3bridge;
  const [x, z] = toWorld(length / 2);
  const roof = isAtT3 ? material : mats.roof;
  const meshes = [
    box(group, length, PASSAGE.height, PASSAGE.width, material, x, deckY, z, yaw),
    box(
      group,
      length + PASSAGE_ROOF.overhang,
      PASSAGE_ROOF.height,
      PASSAGE_ROOF.width,
      roof,
      x,
      deckY + PASSAGE_ROOF.above,
      z,
      yaw,
    ),
  ];
  const windowLength = Math.max(0, isAtT3 ? WINDOWS.t3Share * length : length - WINDOWS.margin);
  for (const side of [-1, 1]) {
    const [stripX, stripZ] = toWorld(length / 2, side * WINDOWS.fromAxis);
    const y = deckY + WINDOWS.above;
    meshes.push(box(group, windowLength, WINDOWS.height, WINDOWS.depth, jetBridgeWindows, stripX, y, stripZ, yaw));
  }
  for (const mesh of meshes) mesh.userData.boardingSegment = key;
  return true;
}

/** Adds a rotunda, the round room at one end of a boarding bridge's passage, on a column. */
function addRotunda(
  { site, group, deckY, rotundaShapes, builtKeys }: BridgeTools,
  centre: PlanPoint,
  material: Material,
): void {
  const bridgeEndKey = bridgePointKey(centre);
  if (builtKeys.has(bridgeEndKey)) return;
  builtKeys.add(bridgeEndKey);
  const { box, mats } = site;
  const [x, z] = centre;
  const room = new Mesh(rotundaShapes.room, material);
  room.position.set(x, deckY, z);
  const roof = new Mesh(rotundaShapes.roof, mats.roof);
  roof.position.set(x, deckY + ROTUNDA_ROOF.above, z);
  group.add(room, roof);
  const columnHeight = deckY - COLUMN.belowDeck;
  const column = box(group, COLUMN.width, columnHeight, COLUMN.width, mats.steel, x, columnHeight / 2, z);
  for (const mesh of [room, roof, column]) mesh.userData.boardingTip = bridgeEndKey;
}

/** Adds a selectable group for each gate, with the painted markings of its stand. */
export function buildGateGroups({
  data,
  groups,
  features,
  selectables,
  planned,
  mats,
  addRibbons,
}: Pick<TaoyuanSite, 'data' | 'groups' | 'features' | 'selectables' | 'planned' | 'mats' | 'addRibbons'>): void {
  const disc = new CircleGeometry(STAND_DISC.radius, STAND_DISC.sides).rotateX(-Math.PI / 2);
  const { color, opacity } = STAND_DISC;
  const discPaint = new MeshBasicMaterial({ color, transparent: true, opacity, depthWrite: false });
  const plannedPaint = new Group();
  plannedPaint.name = 'Paint of planned stands';
  const paint = {
    existing: {
      lines: createMeshBatch(groups.gates, 'Lead-in lines'),
      discs: createMeshBatch(groups.gates, 'Stand discs'),
    },
    planned: {
      lines: createMeshBatch(plannedPaint, 'Lead-in lines'),
      discs: createMeshBatch(plannedPaint, 'Stand discs'),
    },
  };
  for (const gate of data.features) {
    if (gate.kind !== 'gate') continue;
    const group = new Group();
    group.name = gate.name ?? gate.id;
    groups.gates.add(group);
    features.set(gate.id, group);
    selectables.push(group);
    if (gate.status === 'planned') planned.push(group);

    if (gate.stand) {
      const batches = gate.status === 'planned' ? paint.planned : paint.existing;
      const plan = rctpGatePlanFor(data, gate);
      // `buildStands` paints the lead-in lines of existing stands that have a plan
      if (!plan || gate.status === 'planned') {
        const line = plan ? leadInLineOf(plan) : estimateLeadInLine(gate, gate.stand);
        const leadIn = addRibbons(group, [line], mats.yellow, LEAD_IN.width, surfaceLayerHeights.gatePaint);
        if (leadIn) batches.lines.add(leadIn);
      }
      const [x, z] = plan?.stop ?? gate.stand;
      const mark = new Mesh(disc, discPaint);
      mark.position.set(x, STAND_DISC.y, z);
      group.add(mark);
      batches.discs.add(mark);
    }
    group.traverse((object) => {
      object.userData.featureId = gate.id;
    });
  }
  for (const { lines, discs } of Object.values(paint)) {
    lines.refresh();
    discs.refresh();
  }
  if (plannedPaint.children.length === 0) return;
  groups.gates.add(plannedPaint);
  planned.push(plannedPaint);
}

function leadInLineOf({ stop: [x, z], u: [ux, uz] }: { stop: PlanPoint; u: PlanPoint }): PlanPoint[] {
  const { beforeStop, beyondStop } = LEAD_IN;
  return [
    [x - beforeStop * ux, z - beforeStop * uz],
    [x + beyondStop * ux, z + beyondStop * uz],
  ];
}

function estimateLeadInLine({ center, side = 0 }: SceneFeature, stand: PlanPoint): PlanPoint[] {
  return [center, stand, [stand[0], stand[1] + side * LEAD_IN.beyondStand]];
}

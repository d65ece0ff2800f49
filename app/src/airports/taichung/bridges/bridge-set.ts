/*
 * Builds the boarding bridges and moves their cabins between a rest position and the doors of
 * parked aircraft. The fixed tunnels are merged into one mesh, while the movable parts of each
 * bridge are kept in a record with its motion and current aircraft. `sync` decides from the list
 * of parked aircraft whether a bridge docks or retracts, and `update` then advances the motions
 * and places the meshes. Coordinates are those of the terminals, because the root group carries
 * their shift and rotation.
 */
import {
  type BufferGeometry,
  CylinderGeometry,
  Group,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  Vector3,
} from 'three';
import type { PlanPoint } from '../../../core/plan';
import type { BoardingBridgeHooks } from '../../../scene/blocks/airfield/boarding-bridges';
import { type BridgeTipMotion, createBridgeTipMotion } from '../../../scene/blocks/airfield/bridge-motion';
import {
  BRIDGE_COLORS,
  buildBridgeCabinGeometry,
  buildBridgeTunnelGeometry,
  buildDriveColumnGeometry,
  paintedBox,
  replaceUvWithColor,
} from '../../../scene/blocks/airfield/bridge-shapes';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import type { DistanceFlags } from '../../../scene/contracts/drawing';
import { updatePartMatrices } from '../../../scene/contracts/frozen-matrices';
import type { SceneModel } from '../../../scene/contracts/scene-model';
import type { TerminalPlacement } from '../terminals/appearance';
import { BRIDGE_FLOOR_M, pivotPoint, restPose, type TaichungBridge, taichungBridges } from './bridge-list';
import { type BridgeStandFit, cabinAtDoor, createStandFitting } from './stand-fitting';

export type TaichungBridgeSet = ReturnType<typeof buildTaichungBridges>;
export type ParkedAircraft = { object: Object3D; model: string; pose: BridgeStandFit };
export type TaichungBridgeRecord = Record<'tunnel' | 'cabin' | 'support', Mesh> & {
  bridge: TaichungBridge;
  pivot: PlanPoint;
  motion: BridgeTipMotion;
  /** The aircraft that the bridge is docked at or moves to. */
  owner: Object3D | null;
  /** An aircraft that is about to leave. The bridge does not dock at it again until `allowBoardingBridge` is called. */
  blockedOwner: Object3D | null;
};

const CABIN = { toTunnelM: 1.5, gapM: 0.15, minHeightM: 2 };
/**
 * Height of the tunnel's axis above its floor. With the floor at 6.2 m this gives 7.6 m, the
 * height at which the rotunda and the head are centred, so the parts line up.
 */
const TUNNEL_AXIS_M = 1.4;
const MIN_SUPPORT_M = 0.5;
const MOVING_PARTS = { maxCameraDistance: 4000 } satisfies DistanceFlags;

/**
 * Builds the eight boarding bridges of both terminals. They stay in their rest position until `sync` assigns aircraft
 * to them.
 */
export function buildTaichungBridges(
  { groups }: { groups: Pick<SceneModel['groups'], 'buildings'> },
  placement: TerminalPlacement,
) {
  const root = new Group();
  root.name = 'Estimated articulated passenger boarding bridges';
  root.position.set(placement.translation_xz[0], 0, placement.translation_xz[1]);
  root.rotation.y = -placement.yaw_radians;
  root.userData = { bridgeCount: taichungBridges.length, visualEstimate: true, gateStandMapping: null };
  groups.buildings.add(root);

  const material = new MeshStandardMaterial({ vertexColors: true, roughness: 0.65 });
  const fixed = mergeAndDispose(taichungBridges.flatMap(buildFixedParts));
  addSurface(root, 'Estimated fixed boarding tunnels', fixed, material).castShadow = true;
  // One geometry per kind of part, shared by all bridges. The order must match the destructuring
  // of `tunnel, cabin, support` below.
  const shapes = [buildBridgeTunnelGeometry(), buildBridgeCabinGeometry(), buildDriveColumnGeometry()];
  const allRecords = taichungBridges.map((bridge): TaichungBridgeRecord => {
    const [tunnel, cabin, support] = shapes.map((shape) =>
      Object.assign(new Mesh(shape, material), { userData: { ...MOVING_PARTS } }),
    );
    support.castShadow = support.receiveShadow = true;
    root.add(tunnel, cabin, support);
    const motion = createBridgeTipMotion(restPose(bridge));
    return { bridge, pivot: pivotPoint(bridge), tunnel, cabin, support, motion, owner: null, blockedOwner: null };
  });
  allRecords.forEach(poseMovingParts);

  function sync(aircraft: readonly ParkedAircraft[] = []): void {
    // Aircraft without a bridge share the key undefined, which no bridge looks up. If two aircraft
    // name the same bridge, the later one in the list wins.
    const aircraftByBridge = new Map(
      aircraft.filter(({ object }) => object.visible).map((parked) => [parked.pose.bridgeId, parked]),
    );
    for (const record of allRecords) {
      const { owner: dockedAircraft, blockedOwner: departingAircraft, motion } = record;
      const parked = aircraftByBridge.get(record.bridge.id);
      const mayDock = parked && parked.object !== departingAircraft;
      const isAlreadyDocked = parked?.object === dockedAircraft;
      const isRetracted = motion.ready;
      // A bridge that serves another aircraft must retract first. It is sent home in this call and
      // docks at the new aircraft in a later `sync`, once `motion.ready` is true.
      if (mayDock && (isAlreadyDocked || isRetracted)) dockBridge(record, parked);
      else retractBridge(record);
    }
  }

  function updateBridges(dt: number): void {
    for (let i = 0; i < allRecords.length; i++) if (allRecords[i].motion.update(dt)) poseMovingParts(allRecords[i]);
  }

  const records = new Map(allRecords.map((record) => [record.bridge.id, record]));
  return { root, count: allRecords.length, records, ...createStandFitting(placement), sync, update: updateBridges };
}

/**
 * Moves the bridge to the aircraft's door. Stores functions on the aircraft that retract the bridge for its departure.
 */
function dockBridge(bridge: TaichungBridgeRecord, { object: aircraft, model, pose }: ParkedAircraft): void {
  if (pose.bridgeId === undefined) return;
  const [x, z] = cabinAtDoor(model, pose);
  const doorSillY = aircraft.position.y + pose.bridgeDoor.y - pose.bridgeDoor.height / 2;
  // With a fuselage 4 m wide, the cabin's centre lies 2 + 2.05 + 0.15 = 4.2 m from the aircraft's
  // centre line. The lower limit matters for low sills: one at 1.6 m gives a cabin at 2 m.
  const poseAtDoor = { x: x + CABIN.gapM, y: Math.max(CABIN.minHeightM, doorSillY), z, yaw: Math.PI / 2 };
  const isDocking = true;
  bridge.owner = aircraft;
  bridge.motion.set(poseAtDoor, isDocking);

  const departureHooks = aircraft.userData as BoardingBridgeHooks;
  // Can be called repeatedly until it returns true. The block is set first because the aircraft
  // may still be in the list that `sync` gets, which would otherwise send the bridge back to it.
  departureHooks.releaseBoardingBridge = () => {
    bridge.blockedOwner = aircraft;
    retractBridge(bridge);
    const isRetracted = bridge.motion.ready;
    return isRetracted;
  };
  departureHooks.allowBoardingBridge = () => {
    bridge.blockedOwner = null;
  };
}

/**
 * The owner is cleared at once, not when the bridge arrives. From then on, even the same aircraft
 * has to wait until the bridge is ready before it can dock again.
 */
function retractBridge(bridge: TaichungBridgeRecord): void {
  bridge.owner = null;
  bridge.motion.home();
}

const tunnelSpan = new Vector3();

function poseMovingParts({ pivot, tunnel, cabin, support, motion }: TaichungBridgeRecord): void {
  const { x, y, z, yaw } = motion.pose;
  // Runs from the rotunda to the near end of the cabin. At rest, yaw is π/2, so that end lies 1.5
  // m from the cabin's centre in x: the span is (-10 + 1.5, 0, -4), and the tunnel is about 9.4 m
  // long.
  tunnelSpan.set(
    x + CABIN.toTunnelM * Math.sin(yaw) - pivot[0],
    y - BRIDGE_FLOOR_M,
    z + CABIN.toTunnelM * Math.cos(yaw) - pivot[1],
  );
  tunnel.position.set(pivot[0], BRIDGE_FLOOR_M + TUNNEL_AXIS_M, pivot[1]).addScaledVector(tunnelSpan, 0.5);
  // The length serves as the scale, which requires a tunnel shape that is one metre long in z.
  tunnel.scale.z = tunnelSpan.length();
  // Yaw first, then pitch. The shortest rotation would also roll a sloping tunnel onto its side.
  tunnel.rotation.set(-Math.asin(tunnelSpan.y / tunnel.scale.z), Math.atan2(tunnelSpan.x, tunnelSpan.z), 0, 'YXZ');
  cabin.position.set(x, y, z);
  cabin.rotation.y = yaw;
  cabin.userData.docked = motion.state === 'docked';
  cabin.userData.dockingState = motion.state;
  support.position.set(x, 0, z);
  support.scale.y = Math.max(MIN_SUPPORT_M, y);
  updatePartMatrices(tunnel);
  updatePartMatrices(cabin);
  updatePartMatrices(support);
}

function buildFixedParts(bridge: TaichungBridge): BufferGeometry[] {
  const { x, z, length } = bridge;
  const { wall: shell, glass, steel } = BRIDGE_COLORS;
  const [middleZ, headZ] = [z - length / 2, z - length];
  const [pivotX, pivotZ] = pivotPoint(bridge);
  const floor = paintedBox([3.4, 0.25, length], [x, BRIDGE_FLOOR_M, middleZ], shell);
  const roof = paintedBox([3.6, 0.2, length], [x, 9, middleZ], shell);
  const sideWalls = [x - 1.65, x + 1.65].flatMap((wallX) => [
    paintedBox([0.15, 1.1, length], [wallX, 6.9, middleZ], shell),
    paintedBox([0.12, 1.45, length], [wallX, 8.15, middleZ], glass),
  ]);
  const columnsAndFeet = [z - 10, headZ + 2].flatMap((columnZ) => [
    paintedBox([0.65, BRIDGE_FLOOR_M, 1], [x, BRIDGE_FLOOR_M / 2, columnZ], steel),
    paintedBox([3.8, 0.4, 1.4], [x, 0.4, columnZ], steel),
  ]);
  // The head is 3 m deep, so it reaches 1.5 m past `length`. This must agree with `END_PIECE_M`,
  // by which `tunnelLine` extends the fixed tunnel.
  const head = paintedBox([3.8, 2.9, 3], [x, 7.6, headZ], shell);
  const headWindow = paintedBox([3.2, 1.3, 0.13], [x, 8.1, headZ - 1.55], glass);
  // The radius of 2 m exceeds the rotunda's offset of 1.8 m from the centre line, so it cuts into
  // the fixed tunnel and leaves no gap.
  const rotunda = replaceUvWithColor(new CylinderGeometry(2, 2, 2.9, 12).translate(pivotX, 7.6, pivotZ), shell);
  return [floor, roof, ...sideWalls, ...columnsAndFeet, head, headWindow, rotunda];
}

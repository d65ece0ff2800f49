import { type AircraftDoor, aircraftDoorsFor } from '../../../aircraft/airframe/doors-windows';
import {
  aircraftFootprint,
  boundsOfParts,
  type Footprint,
  footprintPart,
} from '../../../aircraft/placement/footprints';
import { footprintsOverlap, rectangleAlong } from '../../../aircraft/placement/ground-obstacles';
import { createStandPlacer, type StandFit, type StandPlacer } from '../../../aircraft/placement/stand-placement';
import { aircraftFamilyOf } from '../../../aircraft/types/families';
import { aircraftProfileFor } from '../../../aircraft/types/profiles';
import { type PlanPoint, pointInPolygon } from '../../../core/plan';
import type { AirportSceneData, SceneFeature } from '../../../scene/contracts/scene-data';
import { type TerminalPlacement, terminalFrame } from '../terminals/appearance';
import { BRIDGE_FLOOR_M, DOCKING, pivotPoint, type TaichungBridge, taichungBridges, tunnelLine } from './bridge-list';

type Docking = { bridgeId: string; bridgeDoor: AircraftDoor; bridgeCenterLocal: PlanPoint };
/**
 * Pose of a parked aircraft. At a bridge stand it also has the bridge, the door that the bridge serves, and the
 * aircraft's centre in terminal coordinates.
 */
export type BridgeStandFit = StandFit & { stand_id: string } & (Docking | Partial<Record<keyof Docking, undefined>>);

const LARGEST = { span: 36.5, length: 45 };
const FIRST_REMOTE_STAND_NUMBER = 100;
/** In terminal coordinates, the x at which the two terminals meet. */
const TERMINAL_BORDER_X = -105;
/** In terminal coordinates, the z up to which aircraft without a bridge approach the terminal. */
const MAX_REMOTE_Z = -100;
/** Distance from the fuselage to the centre of the bridge's cabin. */
const CABIN_REACH_M = 2.05;
/** The `model` of footprints that are not those of aircraft, but for example of boarding bridges. */
const NO_AIRCRAFT = 'SERVICE';
const BRIDGE_SWEEP = { halfTunnelM: 1.8, halfCabinM: 2, heights: { minY: 0, maxY: 9.2 } };

/**
 * Returns the door through which passengers board: the first on the left that is neither a cargo door nor an emergency
 * exit.
 */
export function boardingDoorOf(aircraftType: string): AircraftDoor | undefined {
  const doors = aircraftDoorsFor(aircraftProfileFor(aircraftType), aircraftFamilyOf(aircraftType));
  return doors.find(({ id, side }) => side !== 1 && !/HOLD|CARGO|OVERWING/.test(id));
}

/** Returns the centre of an aircraft that is parked at a bridge, in terminal coordinates. */
export const centerAtBridge = ({ x, z }: TaichungBridge, door: AircraftDoor): PlanPoint => [
  x - DOCKING.centreLineM,
  z - DOCKING.doorM - door.x,
];

export const cabinAtDoor = (aircraftType: string, { bridgeCenterLocal: [x, z], bridgeDoor }: Docking): PlanPoint => [
  x + aircraftProfileFor(aircraftType).width / 2 + CABIN_REACH_M,
  z + bridgeDoor.x,
];

/** Returns the functions that park aircraft at the stands next to the terminals. `configure` must be called first. */
export function createStandFitting(placement: TerminalPlacement) {
  const { toScene, toTerminal, towardsRoad } = terminalFrame(placement); // aircraft park with their nose to the road
  let bridgesByStand: ReadonlyMap<string, TaichungBridge> = new Map();
  let aprons: AirportSceneData['aprons'] = [];
  let aircraftPlacer: StandPlacer | undefined;

  function prepareStands(data: AirportSceneData): void {
    aprons = data.aprons ?? [];
    const fixedTunnels = taichungBridges.map((bridge) => ({
      id: bridge.id,
      gate_id: '',
      points: tunnelLine(bridge).map(toScene),
      floor_height: BRIDGE_FLOOR_M,
    }));
    aircraftPlacer = createStandPlacer({ ...data, aprons, bridges: [...data.bridges, ...fixedTunnels] });
    const stands = data.features.filter(({ kind, ref }) => kind === 'stand' && Number(ref) < FIRST_REMOTE_STAND_NUMBER);
    bridgesByStand = findBridgesOfStands(stands.map(({ id, center }) => ({ id, x: toTerminal(center)[0] })));
  }

  /** Returns the pose of an aircraft at a stand, or null if it doesn't fit there. */
  function placeAircraft(
    aircraftType: string,
    stand: SceneFeature,
    others: readonly Footprint[] = [],
  ): BridgeStandFit | null {
    const { span, length, turboprop } = aircraftProfileFor(aircraftType);
    const isRemoteStand = Number(stand.ref) >= FIRST_REMOTE_STAND_NUMBER;
    if (isRemoteStand || span > LARGEST.span || length > LARGEST.length) return null;
    const bridge = turboprop ? undefined : bridgesByStand.get(stand.id);
    const pose = bridge ? poseAtBridge(aircraftType, stand, bridge) : poseWithoutBridge(aircraftType, stand);
    const isOnApron = pose?.wheels.every(([x, z]) => aprons.some(({ points }) => pointInPolygon(points, x, z)));
    return pose && isOnApron && isClear(pose, others) ? pose : null;
  }

  function poseAtBridge(aircraftType: string, stand: SceneFeature, bridge: TaichungBridge): BridgeStandFit | undefined {
    const bridgeDoor = boardingDoorOf(aircraftType);
    if (!bridgeDoor) return undefined;
    const aircraftCenter = centerAtBridge(bridge, bridgeDoor);
    return {
      ...poseAt(aircraftCenter, aircraftType, stand),
      bridgeId: bridge.id,
      bridgeDoor,
      bridgeCenterLocal: aircraftCenter,
    };
  }

  function poseWithoutBridge(aircraftType: string, stand: SceneFeature): BridgeStandFit {
    const [x, z] = toTerminal(stand.center);
    return poseAt([x, Math.min(z, MAX_REMOTE_Z)], aircraftType, stand);
  }

  /**
   * Returns the pose of an aircraft with its centre at a point in terminal coordinates. Its nose points to the road.
   */
  const poseAt = (center: PlanPoint, aircraftType: string, stand: SceneFeature) => ({
    ...aircraftFootprint(aircraftType, toScene(center), towardsRoad),
    yaw: Math.atan2(-towardsRoad[1], towardsRoad[0]),
    adjusted: true,
    stand_id: stand.id,
  });

  /** Whether the aircraft touches nothing, and its extended bridge touches no other aircraft. */
  function isClear(pose: BridgeStandFit, others: readonly Footprint[] = []): boolean {
    const isAircraftClear = aircraftPlacer?.clear(pose, others);
    if (!isAircraftClear) return false;
    if (pose.bridgeId === undefined) return true;
    const bridgeFootprint = extendedBridgeFootprint(pose);
    return !others.some((other) => footprintsOverlap(bridgeFootprint, other));
  }

  /** Returns the ground that the movable part of a bridge covers while it is docked at a parked aircraft. */
  function extendedBridgeFootprint(aircraft: StandFit & Docking): Footprint {
    const [x, z] = cabinAtDoor(aircraft.model, aircraft);
    const { halfTunnelM, halfCabinM, heights } = BRIDGE_SWEEP;
    const bridge = taichungBridges.find(({ id }) => id === aircraft.bridgeId)!;
    const tunnel = rectangleAlong(pivotPoint(bridge), [x, z], halfTunnelM);
    const cabin = rectangleAlong([x - halfCabinM, z], [x + halfCabinM, z], halfCabinM);
    const parts = [tunnel, cabin].map((outline) => footprintPart(outline, heights, toScene));
    const [center, bounds] = [toScene([x, z]), boundsOfParts(parts)];
    return { model: NO_AIRCRAFT, center, u: towardsRoad, bounds, wheels: [], parts };
  }
  return { configure: prepareStands, place: placeAircraft, clear: isClear };
}

/**
 * Assigns each bridge to the nearest stand at its terminal that has none yet. The x of a stand is that in terminal
 * coordinates. Returns the bridges by the ids of their stands.
 */
function findBridgesOfStands(stands: readonly { id: string; x: number }[]): Map<string, TaichungBridge> {
  const bridgesByStand = new Map<string, TaichungBridge>();
  const terminalAt = (x: number): TaichungBridge['terminal'] => (x > TERMINAL_BORDER_X ? 'RCMQ-INT' : 'RCMQ-DOM');
  for (const bridge of taichungBridges.toSorted((one, other) => other.x - one.x)) {
    const [nearest] = stands
      .filter(({ id, x }) => !bridgesByStand.has(id) && terminalAt(x) === bridge.terminal)
      .sort((one, other) => Math.abs(one.x - bridge.x) - Math.abs(other.x - bridge.x));
    if (nearest) bridgesByStand.set(nearest.id, bridge);
  }
  return bridgesByStand;
}

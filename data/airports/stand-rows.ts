import { aircraftFamilyOf } from '../../app/src/aircraft/types/families';
import { aircraftProfileFor } from '../../app/src/aircraft/types/profiles';
import { distance, lerpPlanPoint, type PlanPoint, type Polyline } from '../../app/src/core/plan';
import {
  type BridgeLine,
  PLACED_BY_HEADING,
  type SceneFeature,
  type StandLine,
} from '../../app/src/scene/contracts/scene-data';
import { round2, roundPoint } from '../lib/plan';
import type { OccupiedStand } from './gate-check';
import { connectStandToTaxiway, GATE_TO_WALL_M, pointAtStand, type StopPose } from './gate-geometry';
import type { TaxiLine } from './taxi-network';

export type RouteType = 'domestic' | 'international';

/** A row of stands, or a single one. */
export type StandRow = {
  refs: readonly string[];
  /** Where the nose wheel of the first aircraft stops. */
  firstStop: PlanPoint;
  /** Where the nose wheel of the last aircraft stops. Missing if there is only one. */
  lastStop?: PlanPoint;
  /** Direction of the noses as a vector of any length. */
  facing: PlanPoint;
  /** Designator of the largest aircraft type that fits. */
  largestType: string;
  routes: readonly RouteType[];
  /** Metres from the nose wheel ahead to the building where the boarding bridge starts. Remote stands have none. */
  bridgeAheadM?: number;
  /** The stand is too close to its neighbours to be used at the same time. */
  alternate?: boolean;
  /** Name of the planned gate that will replace the stand. */
  replacedByGate?: string;
};

/**
 * A gate with the stands whose passengers board there. The gate is at its first stand. Two gates with the same first
 * stand share a boarding bridge, which the data only has for the gate that is listed first.
 */
export type GateRow = { ref: string; terminal: string; stands: readonly string[] };

export type PlacedStands = {
  features: SceneFeature[];
  bridges: BridgeLine[];
  stands: StandLine[];
  occupiedStands: OccupiedStand[];
};

const ESTIMATE = '停機位與空橋依航廈輪廓及停機坪推估，非實際配位';

/**
 * Returns the features of stands and gates, with lead-in lines and boarding bridges. `occupiedStands` lists all stands
 * that can be occupied at the same time.
 */
export function placeStands(
  rows: readonly StandRow[],
  gates: readonly GateRow[],
  taxiways: readonly TaxiLine[],
): PlacedStands {
  const stands = rows.flatMap((row) =>
    row.refs.map((ref, index): Stand => ({ ref, row, pose: findPoseInRow(row, index) })),
  );
  const placed: PlacedStands = { features: [], bridges: [], stands: [], occupiedStands: [] };
  for (const { ref, row, pose } of stands) {
    const feature = createStandFeature(ref, pose, row);
    placed.features.push(feature);
    placed.stands.push(...connectStandToTaxiway(`LEAD-${ref}`, ref, pose, taxiways));
    const isAtGate = gates.some((gate) => gate.stands[0] === ref);
    if (!isAtGate && !row.alternate)
      placed.occupiedStands.push({ gate: feature, ...pose, largest: row.largestType, until: row.replacedByGate });
  }

  const standsByRef = new Map(stands.map((stand) => [stand.ref, stand]));
  const occupiedStands = new Set<Stand>();
  for (const gate of gates) {
    const unknown = gate.stands.find((ref) => !standsByRef.has(ref));
    if (unknown) throw new Error(`Gate ${gate.ref} names the unknown stand ${unknown}`);
    const stand = standsByRef.get(gate.stands[0])!;
    const isSecondGateAtBridge = occupiedStands.has(stand);
    const feature = createGateFeature(gate, stand, isSecondGateAtBridge);
    placed.features.push(feature);
    if (isSecondGateAtBridge) continue;
    occupiedStands.add(stand);
    placed.occupiedStands.push({ gate: feature, ...stand.pose, largest: stand.row.largestType });
    if (stand.row.bridgeAheadM) placed.bridges.push(createBoardingBridge(gate.ref, stand.pose, stand.row.bridgeAheadM));
  }
  return placed;
}

type Stand = { ref: string; row: StandRow; pose: StopPose };

/** A boarding bridge beside a parked aircraft. */
const BRIDGE = {
  /** From the aircraft's axis to the fixed part of the bridge at the building. */
  leftM: 14,
  fixedPartM: 5,
  /** Where the movable part ends while the bridge is retracted: clear of a turboprop's propellers and of traffic. */
  retractedEnd: { leftM: 9, behindNoseWheelM: 3 },
  /** Below the roofs of the piers, and above the wings of a turboprop. */
  floorM: 5.2,
};
const DOORS_APART_M = 20; // between the doors of two gates that share a bridge
const BUILDING_AHEAD_M = 20; // from the nose wheel to the terminal, at gates without a bridge
const STAND_BEHIND_STOP_M = 15; // from the nose wheel back to the point that is stored as the gate's `stand`

function findPoseInRow({ refs, firstStop, lastStop = firstStop, facing }: StandRow, index: number): StopPose {
  const share = refs.length > 1 ? index / (refs.length - 1) : 0;
  const length = Math.hypot(facing[0], facing[1]);
  return {
    stop: roundPoint(lerpPlanPoint(firstStop, lastStop, share)),
    heading: [facing[0] / length, facing[1] / length],
  };
}

/** Creates the feature of a gate. The second gate at a boarding bridge has its door to the right of the first one's. */
function createGateFeature(
  { ref, terminal, stands }: GateRow,
  { row, pose }: Stand,
  isSecondGateAtBridge: boolean,
): SceneFeature {
  const buildingAheadM = row.bridgeAheadM ?? BUILDING_AHEAD_M;
  const firstDoorRightM = -BRIDGE.leftM;
  const doorRightM = isSecondGateAtBridge ? firstDoorRightM + DOORS_APART_M : firstDoorRightM;
  return {
    id: gateId(ref),
    kind: 'gate',
    name: `${ref} 登機門`,
    ref,
    terminal,
    center: pointAtStand(pose, buildingAheadM - GATE_TO_WALL_M, doorRightM),
    stand: pointAtStand(pose, -STAND_BEHIND_STOP_M, 0),
    boarding_type: row.bridgeAheadM ? 'bridge' : 'bus',
    candidate_stands: [...stands],
    accuracy: ESTIMATE,
  };
}

const gateId = (ref: string) => `GATE-${ref}`;

function createBoardingBridge(ref: string, pose: StopPose, buildingAheadM: number): BridgeLine {
  const { leftM, fixedPartM, retractedEnd, floorM } = BRIDGE;
  return {
    id: `BRIDGE-${ref}`,
    gate_id: gateId(ref),
    floor_height: floorM,
    end_floor_height: floorM,
    points: [
      pointAtStand(pose, buildingAheadM, -leftM),
      pointAtStand(pose, buildingAheadM - fixedPartM, -leftM),
      pointAtStand(pose, -retractedEnd.behindNoseWheelM, -retractedEnd.leftM),
    ],
  };
}

function createStandFeature(ref: string, { stop, heading }: StopPose, row: StandRow): SceneFeature {
  const { largestType } = row;
  const largestProfile = aircraftProfileFor(largestType);
  if (aircraftFamilyOf(largestType) === 'Unknown') throw new Error(`Stand ${ref}: unknown type ${largestType}`);
  return {
    id: `STAND-${ref}`,
    kind: 'stand',
    name: `${ref} 機位`,
    ref,
    center: stop,
    stand_heading: [Math.round(heading[0] * 1e4) / 1e4, Math.round(heading[1] * 1e4) / 1e4],
    max_span: largestProfile.span,
    max_length: largestProfile.length,
    max_aircraft: largestType,
    placement: PLACED_BY_HEADING,
    route_types: [...row.routes],
    boarding_type: row.bridgeAheadM ? 'bridge' : 'remote',
    accuracy: ESTIMATE,
  };
}

type SingleStandOptions = Pick<StandRow, 'largestType' | 'routes' | 'bridgeAheadM' | 'alternate'> & {
  /** How far before the end of the lead-in line the nose wheel stops. Defaults to 0. */
  beforeLineEndM?: number;
};

/** Creates a row with a single stand from its mapped lead-in line, which can start at the taxiway or at the stand. */
export function createSingleStandRow(
  ref: string,
  leadInLine: Polyline,
  taxiways: readonly TaxiLine[],
  { beforeLineEndM = 0, ...rest }: SingleStandOptions,
): StandRow {
  const distanceToTaxiway = (point: PlanPoint) =>
    Math.min(...taxiways.flatMap(({ points }) => points.map((node) => distance(node, point))));
  const startsAtTaxiway = distanceToTaxiway(leadInLine[0]) <= distanceToTaxiway(leadInLine.at(-1)!);
  const [previous, end] = (startsAtTaxiway ? leadInLine : leadInLine.toReversed()).slice(-2);
  const facing: PlanPoint = [round2(end[0] - previous[0]), round2(end[1] - previous[1])];
  const share = beforeLineEndM / distance(previous, end);
  const stop = roundPoint([end[0] - facing[0] * share, end[1] - facing[1] * share]);
  return { refs: [ref], firstStop: stop, facing, ...rest };
}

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
import type { ParkedGate } from './gate-check';
import { createLeadIn, pointAtStand, type StopPose } from './gate-geometry';
import type { TaxiLine } from './taxi-network';

export type RouteType = 'domestic' | 'international';

/** A row of stands. `from` and `to` are where the nose wheels of the first and the last aircraft stop. */
export type StandRow = {
  refs: readonly string[];
  from: PlanPoint;
  to: PlanPoint;
  /** Direction of the noses as a vector of any length. */
  facing: PlanPoint;
  /** Type designator of the largest aircraft that fits. */
  largest: string;
  routes: readonly RouteType[];
  /** Metres from the nose wheel ahead to the building where the boarding bridge starts. Remote stands have none. */
  bridgeAheadM?: number;
  /** The stand is too close to its neighbours to be used at the same time. */
  alternate?: boolean;
  /** Name of the planned gate that will replace the stand. */
  until?: string;
};

/**
 * A gate with the stands whose passengers board there. The first of them determines its position. Two gates with the
 * same first stand share its boarding bridge, which belongs to the gate listed first.
 */
export type GateRow = { ref: string; terminal: string; stands: readonly string[] };

export type PlacedStands = {
  features: SceneFeature[];
  bridges: BridgeLine[];
  stands: StandLine[];
  parked: ParkedGate[];
};

const ESTIMATE = '停機位與空橋依航廈輪廓及停機坪推估，非實際配位';

/**
 * Returns the features of stands and gates, with lead-in lines and boarding bridges. `parked` lists all positions that
 * can be occupied at the same time.
 */
export function placeStands(
  rows: readonly StandRow[],
  gates: readonly GateRow[],
  taxiways: readonly TaxiLine[],
): PlacedStands {
  const stands = rows.flatMap((row) =>
    row.refs.map((ref, index): Stand => ({ ref, row, pose: findPoseInRow(row, index) })),
  );
  const placed: PlacedStands = { features: [], bridges: [], stands: [], parked: [] };
  for (const { ref, row, pose } of stands) {
    const feature = createStandFeature(ref, pose, row);
    placed.features.push(feature);
    placed.stands.push(...createLeadIn(`LEAD-${ref}`, ref, pose, taxiways));
    const isAtGate = gates.some((gate) => gate.stands[0] === ref);
    if (!isAtGate && !row.alternate)
      placed.parked.push({ gate: feature, ...pose, largest: row.largest, until: row.until });
  }

  const standsByRef = new Map(stands.map((stand) => [stand.ref, stand]));
  const occupiedStands = new Set<Stand>();
  for (const gate of gates) {
    const unknown = gate.stands.find((ref) => !standsByRef.has(ref));
    if (unknown) throw new Error(`Gate ${gate.ref} names the unknown stand ${unknown}`);
    const stand = standsByRef.get(gate.stands[0])!;
    const sharesBridge = occupiedStands.has(stand);
    const feature = createGateFeature(gate, stand, sharesBridge);
    placed.features.push(feature);
    if (sharesBridge) continue;
    occupiedStands.add(stand);
    placed.parked.push({ gate: feature, ...stand.pose, largest: stand.row.largest });
    if (stand.row.bridgeAheadM) placed.bridges.push(createBridge(gate.ref, stand.pose, stand.row.bridgeAheadM));
  }
  return placed;
}

type Stand = { ref: string; row: StandRow; pose: StopPose };

const BRIDGE_LEFT_M = 14;
const DOORS_APART_M = 20;
const BUILDING_AHEAD_M = 20; // from the nose wheel to the terminal, at gates without a bridge
// Distance from an aircraft's axis to the end of its parked bridge, which must be clear of a turboprop's propellers and
// of passing traffic.
const BRIDGE_RESTS_M = 9;
const BRIDGE_FLOOR_M = 5.2; // below the roofs of the piers, and above the wings of a turboprop

function findPoseInRow({ refs, from, to, facing }: StandRow, index: number): StopPose {
  const share = refs.length > 1 ? index / (refs.length - 1) : 0;
  const length = Math.hypot(facing[0], facing[1]);
  return {
    stop: roundPoint(lerpPlanPoint(from, to, share)),
    heading: [facing[0] / length, facing[1] / length],
  };
}

/** A gate that shares its boarding bridge has its door to the right of the other gate's. */
function createGateFeature(
  { ref, terminal, stands }: GateRow,
  { row, pose }: Stand,
  sharesBridge: boolean,
): SceneFeature {
  const buildingAheadM = row.bridgeAheadM ?? BUILDING_AHEAD_M;
  const doorRightM = sharesBridge ? DOORS_APART_M - BRIDGE_LEFT_M : -BRIDGE_LEFT_M;
  return {
    id: gateId(ref),
    kind: 'gate',
    name: `${ref} 登機門`,
    ref,
    terminal,
    center: pointAtStand(pose, buildingAheadM - 1, doorRightM),
    stand: pointAtStand(pose, -15, 0),
    boarding_type: row.bridgeAheadM ? 'bridge' : 'bus',
    candidate_stands: [...stands],
    accuracy: ESTIMATE,
  };
}

const gateId = (ref: string) => `GATE-${ref}`;

function createBridge(ref: string, pose: StopPose, startAheadM: number): BridgeLine {
  return {
    id: `BRIDGE-${ref}`,
    gate_id: gateId(ref),
    floor_height: BRIDGE_FLOOR_M,
    end_floor_height: BRIDGE_FLOOR_M,
    points: [
      pointAtStand(pose, startAheadM, -BRIDGE_LEFT_M),
      pointAtStand(pose, startAheadM - 5, -BRIDGE_LEFT_M),
      pointAtStand(pose, -3, -BRIDGE_RESTS_M),
    ],
  };
}

function createStandFeature(ref: string, { stop, heading }: StopPose, row: StandRow): SceneFeature {
  const largest = aircraftProfileFor(row.largest);
  if (aircraftFamilyOf(row.largest) === 'Unknown') throw new Error(`Stand ${ref}: unknown type ${row.largest}`);
  return {
    id: `STAND-${ref}`,
    kind: 'stand',
    name: `${ref} 機位`,
    ref,
    center: stop,
    stand_heading: [Math.round(heading[0] * 1e4) / 1e4, Math.round(heading[1] * 1e4) / 1e4],
    max_span: largest.span,
    max_length: largest.length,
    max_aircraft: row.largest,
    placement: PLACED_BY_HEADING,
    route_types: [...row.routes],
    boarding_type: row.bridgeAheadM ? 'bridge' : 'remote',
    accuracy: ESTIMATE,
  };
}

/**
 * Returns a stand from a mapped lead-in line between a taxiway and the stand, in either direction. The nose wheel stops
 * `setBack` metres before the line's end.
 */
export function createRowFromLine(
  ref: string,
  line: Polyline,
  taxiways: readonly TaxiLine[],
  { setBack = 0, ...rest }: Pick<StandRow, 'largest' | 'routes' | 'bridgeAheadM' | 'alternate'> & { setBack?: number },
): StandRow {
  const distanceToTaxiway = (point: PlanPoint) =>
    Math.min(...taxiways.flatMap(({ points }) => points.map((node) => distance(node, point))));
  const startsAtTaxiway = distanceToTaxiway(line[0]) <= distanceToTaxiway(line.at(-1)!);
  const [previous, end] = (startsAtTaxiway ? line : line.toReversed()).slice(-2);
  const facing: PlanPoint = [round2(end[0] - previous[0]), round2(end[1] - previous[1])];
  const share = setBack / distance(previous, end);
  const stop = roundPoint([end[0] - facing[0] * share, end[1] - facing[1] * share]);
  return { refs: [ref], from: stop, to: stop, facing, ...rest };
}

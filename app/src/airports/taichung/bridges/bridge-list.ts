import type { PlanPoint } from '../../../core/plan';
import type { BridgePose } from '../../../scene/blocks/airfield/bridge-motion';

/**
 * A boarding bridge in terminal coordinates. Its fixed tunnel runs from (x, z) towards the apron and is `length` metres
 * long. The movable tunnel branches off `branchAt` metres from its start.
 */
export type TaichungBridge = {
  id: string;
  terminal: 'RCMQ-INT' | 'RCMQ-DOM';
  x: number;
  z: number;
  length: number;
  branchAt: number;
  /** Always null, because no data assigns bridges to gates or stands. */
  gate: null;
  stand: null;
};

export const BRIDGE_FLOOR_M = 6.2;
/** Distance of an aircraft's centre line from its bridge, and of its first door from the terminal. */
export const DOCKING = { centreLineM: 21, doorM: 29 };
const FACADE_Z = -26.1;
/** Distance of the rotunda's centre from the centre line of the fixed tunnel. */
const ROTUNDA_OFFSET_M = 1.8;
/** Position of the retracted cabin, relative to the rotunda. */
const RETRACTED_CABIN = { x: -10, z: -4 };
/** The fixed tunnel has an end piece, which makes it this much longer than the bridge's `length`. */
const END_PIECE_M = 1.5;

const createRow = (terminal: TaichungBridge['terminal'], positions: number[], length: number, branchAt: number) =>
  positions.map((x, i) => ({
    id: `${terminal}-BRIDGE-${i + 1}`,
    terminal,
    x,
    z: FACADE_Z,
    length,
    branchAt,
    gate: null,
    stand: null,
  }));

/** All positions and lengths are estimated. */
export const taichungBridges: readonly TaichungBridge[] = [
  ...createRow('RCMQ-INT', [-38, 0, 38, 76, 114], 30, 21),
  ...createRow('RCMQ-DOM', [-255, -203, -151], 26, 18),
];

/** Returns the centre of the rotunda, about which the movable tunnel swings. */
export const pivotPoint = ({ x, z, branchAt: distanceFromTerminal }: TaichungBridge): PlanPoint => [
  x - ROTUNDA_OFFSET_M,
  z - distanceFromTerminal,
];

export function restPose(bridge: TaichungBridge): BridgePose {
  const [x, z] = pivotPoint(bridge);
  return { x: x + RETRACTED_CABIN.x, y: BRIDGE_FLOOR_M, z: z + RETRACTED_CABIN.z, yaw: Math.PI / 2 };
}

/** Returns the centre line of the fixed tunnel with its end piece. */
export const tunnelLine = ({ x, z, length }: TaichungBridge): [PlanPoint, PlanPoint] => [
  [x, z],
  [x, z - length - END_PIECE_M],
];

import type { PlanPoint } from '../../../core/plan';
import type { BridgePose } from '../../../scene/blocks/airfield/bridge-motion';

/**
 * A boarding bridge in terminal coordinates. Its fixed tunnel runs from (x, z) towards the apron and is `length` metres
 * long. At `branchAt` metres, the movable tunnel branches off.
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
export const pivotPoint = ({ x, z, branchAt }: TaichungBridge): PlanPoint => [x - 1.8, z - branchAt];

export function restPose(bridge: TaichungBridge): BridgePose {
  const [x, z] = pivotPoint(bridge);
  return { x: x - 10, y: BRIDGE_FLOOR_M, z: z - 4, yaw: Math.PI / 2 };
}

/** Returns the centre line of the fixed tunnel, up to the front of its head. */
export const tunnelLine = ({ x, z, length }: TaichungBridge): [PlanPoint, PlanPoint] => [
  [x, z],
  [x, z - length - 1.5],
];

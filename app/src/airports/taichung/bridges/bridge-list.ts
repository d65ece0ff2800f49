import type { PlanPoint } from '../../../core/plan';
import type { BridgePose } from '../../../scene/blocks/airfield/bridge-motion';

/** In the study frame: a fixed tunnel of `length` metres from (x, z) towards the apron, which branches at `branchAt`. */
export type TaichungBridge = {
  id: string;
  terminal: 'RCMQ-INT' | 'RCMQ-DOM';
  x: number;
  z: number;
  length: number;
  branchAt: number;
  /** No bridge is tied to a gate or a stand by data. */
  gate: null;
  stand: null;
};

export const BRIDGE_FLOOR_M = 6.2;
/** An aircraft's middle line lies this far beside its bridge, and its first door this far from the terminal. */
export const DOCKING = { besideM: 21, doorOutM: 29 };
const FACADE_Z = -26.1;

const row = (terminal: TaichungBridge['terminal'], places: number[], length: number, branchAt: number) =>
  places.map((x, i) => ({
    id: `${terminal}-BRIDGE-${i + 1}`,
    terminal,
    x,
    z: FACADE_Z,
    length,
    branchAt,
    gate: null,
    stand: null,
  }));

/** All estimated. */
export const taichungBridges: readonly TaichungBridge[] = [
  ...row('RCMQ-INT', [-38, 0, 38, 76, 114], 30, 21),
  ...row('RCMQ-DOM', [-255, -203, -151], 26, 18),
];

/** The middle of the rotunda, round which the moving tunnel swings. */
export const pivotOf = ({ x, z, branchAt }: TaichungBridge): PlanPoint => [x - 1.8, z - branchAt];

export function homeOf(bridge: TaichungBridge): BridgePose {
  const [x, z] = pivotOf(bridge);
  return { x: x - 10, y: BRIDGE_FLOOR_M, z: z - 4, yaw: Math.PI / 2 };
}

/** The line of the fixed tunnel, to the front of its head. */
export const corridorOf = ({ x, z, length }: TaichungBridge): [PlanPoint, PlanPoint] => [
  [x, z],
  [x, z - length - 1.5],
];

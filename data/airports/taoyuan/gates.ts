import type { TerminalFrameName } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import { terminalToScene } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import type { BridgeLine, SceneFeature, StandLine } from '../../../app/src/scene/contracts/scene-data';
import { roundPoint } from '../../lib/plan';
import type { OccupiedStand } from '../gate-check';
import { connectStandToTaxiway, GATE_TO_WALL_M, pointAtStand, type StopPose, unitVector } from '../gate-geometry';
import type { TaxiLine } from '../taxi-network';

type GateRow = {
  refs: readonly string[];
  terminal: 'T1' | 'T2' | 'T3N' | 'T3S';
  frame: TerminalFrameName;
  /** −1 for the north concourses, 1 for the south ones. */
  side: -1 | 1;
  /** Position of the aircraft at each gate: x in the terminal's frame, along the concourse. */
  along: readonly number[];
  /** Distance of the concourse's front from the terminal's axis, for each gate or for all. */
  front: readonly number[] | number;
};

// Gates along the sides of the concourses. Those of Terminal 1 are measured one by one, because each has a projecting
// waiting room. Those of Terminals 2 and 3 are evenly spaced.
const FRONT_GATES: readonly GateRow[] = [
  {
    refs: ['A4', 'A5', 'A6', 'A7', 'A8', 'A9'],
    terminal: 'T1',
    frame: 'T1',
    side: -1,
    along: [204, 134.7, 50, -34, -119, -251],
    front: [203, 205, 205, 205, 205, 214.5],
  },
  {
    refs: ['B4', 'B5', 'B6', 'B7', 'B8', 'B9'],
    terminal: 'T1',
    frame: 'T1',
    side: 1,
    along: [133, 48, -35, -120, -196, -262],
    front: [206, 207.5, 208, 208, 208, 219],
  },
  {
    refs: gateNames('D', 1, 10),
    terminal: 'T2',
    frame: 'T2',
    side: -1,
    along: spaceEvenly(328, -72.5, 10),
    front: 206,
  },
  { refs: gateNames('C', 1, 10), terminal: 'T2', frame: 'T2', side: 1, along: spaceEvenly(367, -72.5, 10), front: 205 },
  { refs: gateNames('D', 11, 18), terminal: 'T3N', frame: 'T3', side: -1, along: spaceEvenly(280, -80, 8), front: 223 },
  { refs: gateNames('S', 1, 8, 2), terminal: 'T3S', frame: 'T3', side: 1, along: spaceEvenly(280, -80, 8), front: 217 },
];

// Gates around the ends of Terminal 1's concourses: where the nose wheels stop, in the frame of Terminal 1.
const HEAD_GATES: Record<string, { side: -1 | 1; stop: readonly [number, number] }> = {
  A1: { side: -1, stop: [322, -202] },
  A2: { side: -1, stop: [297, -231] },
  A3: { side: -1, stop: [258, -237] },
  B1: { side: 1, stop: [314, 215] },
  B2: { side: 1, stop: [286, 237] },
  B3: { side: 1, stop: [246, 240] },
};

// Largest aircraft types where spacing or shape of the concourse do not allow a 777-300ER.
const LARGEST: Record<string, string> = {
  A1: 'A321',
  A2: 'A333',
  A3: 'A333',
  A4: 'A321',
  B1: 'A321',
  B2: 'A359',
  B3: 'A321',
};

// Distance from the concourse's front to the nose wheel: room for the longest nose, a tug and a way around it.
const SETBACK_M = 21;
/** Distance from the nose wheel back to the point that is stored as the gate's `stand`. */
export const STAND_BEHIND_STOP_M = 20;
/**
 * The fixed part of a boarding bridge starts at the concourse's front, `leftM` to the left of the aircraft's axis, and
 * ends at a rotating joint, `jointAheadM` ahead of the nose wheel. The movable part leads from there to `movableEnd`.
 */
const BRIDGE = { leftM: 15, jointAheadM: 15.5, movableEnd: { leftM: 7, behindNoseWheelM: 3 } };

function gateNames(letter: string, first: number, last: number, digits = 1): string[] {
  return Array.from({ length: last - first + 1 }, (_, index) => letter + String(first + index).padStart(digits, '0'));
}

function spaceEvenly(first: number, step: number, count: number): number[] {
  return Array.from({ length: count }, (_, index) => first + step * index);
}

/**
 * Returns the heading of aircraft at a gate. They stand at right angles to the concourse, except around the ends of
 * Terminal 1's concourses, where they fan out.
 */
function headingAngle(ref: string, terminal: string, side: number): number {
  const square = (terminal.startsWith('T3') ? -Math.atan(0.063) : -0.068) - (side * Math.PI) / 2;
  return /^[AB][123]$/.test(ref) ? square - side * (((3 - Number(ref[1])) * Math.PI) / 4 - Math.PI / 12) : square;
}

export type TaoyuanGates = {
  features: SceneFeature[];
  bridges: BridgeLine[];
  stands: StandLine[];
  occupiedStands: OccupiedStand[];
};

/**
 * Returns all gates with their boarding bridges and lead-in lines. Adds points to the taxiways where the lines join
 * them.
 */
export function placeTaoyuanGates(taxiways: readonly TaxiLine[]): TaoyuanGates {
  const gates: TaoyuanGates = { features: [], bridges: [], stands: [], occupiedStands: [] };
  const addGate = (
    ref: string,
    terminal: string,
    side: -1 | 1,
    frame: TerminalFrameName,
    stop: readonly [number, number],
  ) => {
    const pose: StopPose = {
      stop: roundPoint(terminalToScene(frame, stop[0], stop[1])),
      heading: unitVector(headingAngle(ref, terminal, side)),
    };
    const id = `GATE-${ref}`;
    const planned = terminal.startsWith('T3') && { status: 'planned' };
    const gate: SceneFeature = {
      id,
      kind: 'gate',
      name: `${ref} 登機門`,
      ref,
      terminal,
      side,
      center: pointAtStand(pose, SETBACK_M - GATE_TO_WALL_M, -BRIDGE.leftM),
      stand: pointAtStand(pose, -STAND_BEHIND_STOP_M, 0),
      boarding_type: 'bridge',
      ...planned,
      max_aircraft: LARGEST[ref] ?? 'B77W',
      accuracy: '登機門名稱為真實編號；停機位置與空橋依廊廳輪廓推估',
    };
    gates.features.push(gate);
    gates.occupiedStands.push({ gate, ...pose, largest: gate.max_aircraft! });
    gates.bridges.push({
      id: `BRIDGE-${ref}`,
      gate_id: id,
      points: [
        pointAtStand(pose, SETBACK_M, -BRIDGE.leftM),
        pointAtStand(pose, BRIDGE.jointAheadM, -BRIDGE.leftM),
        pointAtStand(pose, -BRIDGE.movableEnd.behindNoseWheelM, -BRIDGE.movableEnd.leftM),
      ],
    });
    gates.stands.push(
      ...connectStandToTaxiway(`LEAD-${ref}`, ref, pose, taxiways).map((line) => ({ ...line, ...planned })),
    );
  };

  for (const [ref, { side, stop }] of Object.entries(HEAD_GATES)) addGate(ref, 'T1', side, 'T1', stop);
  for (const { refs, terminal, frame, side, along, front } of FRONT_GATES) {
    refs.forEach((ref, index) => {
      const distanceM = (typeof front === 'number' ? front : front[index]) + SETBACK_M;
      addGate(ref, terminal, side, frame, [along[index], side * distanceM]);
    });
  }
  return gates;
}

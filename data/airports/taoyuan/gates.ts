import type { TerminalFrameName } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import { terminalToScene } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import type { BridgeLine, SceneFeature, StandLine } from '../../../app/src/scene/contracts/scene-data';
import { roundPoint } from '../../lib/plan';
import type { ParkedGate } from '../gate-check';
import { besideStop, headingOf, leadIn, type StopPose } from '../gate-geometry';
import type { TaxiLine } from '../taxi-network';

type GateRow = {
  refs: readonly string[];
  terminal: 'T1' | 'T2' | 'T3N' | 'T3S';
  frame: TerminalFrameName;
  /** −1: the north concourses, 1: the south ones. */
  side: -1 | 1;
  /** Metres along the terminal's frame at which the aircraft of each gate stand. */
  along: readonly number[];
  /** Distance of the concourse's front from the terminal's axis, for each gate or for all. */
  front: readonly number[] | number;
};

// The gates of the concourses' straight fronts. Terminal 1 has a waiting room that juts out at each gate, so these
// places are measured; Terminals 2 and 3 have even fronts, and their gates are spaced evenly.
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
  { refs: names('D', 1, 10), terminal: 'T2', frame: 'T2', side: -1, along: spaced(328, -72.5, 10), front: 206 },
  { refs: names('C', 1, 10), terminal: 'T2', frame: 'T2', side: 1, along: spaced(367, -72.5, 10), front: 205 },
  { refs: names('D', 11, 18), terminal: 'T3N', frame: 'T3', side: -1, along: spaced(280, -80, 8), front: 223 },
  { refs: names('S', 1, 8, 2), terminal: 'T3S', frame: 'T3', side: 1, along: spaced(280, -80, 8), front: 217 },
];

// The gates round the heads of Terminal 1's concourses: nose wheel stops in the frame of Terminal 1.
const HEAD_GATES: Record<string, { side: -1 | 1; stop: readonly [number, number] }> = {
  A1: { side: -1, stop: [322, -202] },
  A2: { side: -1, stop: [297, -231] },
  A3: { side: -1, stop: [258, -237] },
  B1: { side: 1, stop: [314, 215] },
  B2: { side: 1, stop: [286, 237] },
  B3: { side: 1, stop: [246, 240] },
};

// The largest type where the spacing or the shape of the concourse allows no 777-300ER.
const LARGEST: Record<string, string> = {
  A1: 'A321',
  A2: 'A333',
  A3: 'A333',
  A4: 'A321',
  B1: 'A321',
  B2: 'A359',
  B3: 'A321',
};

// From the concourse's front to the nose wheel: the longest nose, a tug and a way round it.
const SETBACK_M = 21;
// The bridge's fixed part leaves the front this far left of the aircraft's axis and ends at a turning joint.
const BRIDGE = { leftM: 15, jointAheadM: 15.5 };

function names(letter: string, first: number, last: number, digits = 1): string[] {
  return Array.from({ length: last - first + 1 }, (_, index) => letter + String(first + index).padStart(digits, '0'));
}

function spaced(first: number, step: number, count: number): number[] {
  return Array.from({ length: count }, (_, index) => first + step * index);
}

/** The way every nose at a gate points: square to the concourses, turned at the heads of Terminal 1's. */
function noseAngle(ref: string, terminal: string, side: number): number {
  const square = (terminal.startsWith('T3') ? -Math.atan(0.063) : -0.068) - (side * Math.PI) / 2;
  return /^[AB][123]$/.test(ref) ? square - side * (((3 - Number(ref[1])) * Math.PI) / 4 - Math.PI / 12) : square;
}

export type TaoyuanGates = {
  features: SceneFeature[];
  bridges: BridgeLine[];
  stands: StandLine[];
  parked: ParkedGate[];
};

/** All contact gates with bridges and lead-in lines; the taxiways get the points where the lines join them. */
export function placeTaoyuanGates(taxiways: readonly TaxiLine[]): TaoyuanGates {
  const gates: TaoyuanGates = { features: [], bridges: [], stands: [], parked: [] };
  const add = (
    ref: string,
    terminal: string,
    side: -1 | 1,
    frame: TerminalFrameName,
    stop: readonly [number, number],
  ) => {
    const pose: StopPose = {
      stop: roundPoint(terminalToScene(frame, stop[0], stop[1])),
      heading: headingOf(noseAngle(ref, terminal, side)),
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
      center: besideStop(pose, SETBACK_M - 1, -BRIDGE.leftM),
      stand: besideStop(pose, -20, 0),
      boarding_type: 'bridge',
      ...planned,
      max_aircraft: LARGEST[ref] ?? 'B77W',
      accuracy: '登機門名稱為真實編號；停機位置與空橋依廊廳輪廓推估',
    };
    gates.features.push(gate);
    gates.parked.push({ gate, ...pose, largest: gate.max_aircraft! });
    gates.bridges.push({
      id: `BRIDGE-${ref}`,
      gate_id: id,
      points: [
        besideStop(pose, SETBACK_M, -BRIDGE.leftM),
        besideStop(pose, BRIDGE.jointAheadM, -BRIDGE.leftM),
        besideStop(pose, -3, -7),
      ],
    });
    gates.stands.push(...leadIn(`LEAD-${ref}`, ref, pose, taxiways).map((line) => ({ ...line, ...planned })));
  };

  for (const [ref, { side, stop }] of Object.entries(HEAD_GATES)) add(ref, 'T1', side, 'T1', stop);
  for (const { refs, terminal, frame, side, along, front } of FRONT_GATES) {
    refs.forEach((ref, index) => {
      const away = (typeof front === 'number' ? front : front[index]) + SETBACK_M;
      add(ref, terminal, side, frame, [along[index], side * away]);
    });
  }
  return gates;
}

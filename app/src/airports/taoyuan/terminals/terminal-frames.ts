import type { Object3D } from 'three';

export type TerminalFrameName = 'T1' | 'T2' | 'T3';
/**
 * Position and direction of a terminal: its origin in scene metres, and its rotation about the vertical axis in
 * radians.
 */
export type TerminalFrame = { readonly x: number; readonly z: number; readonly angle: number };

const TERMINAL_ANGLE = 0.068; // the three terminals are parallel

const terminalFrames: Readonly<Record<TerminalFrameName, TerminalFrame>> = Object.freeze({
  T1: Object.freeze({ x: 730, z: -61, angle: TERMINAL_ANGLE }),
  T2: Object.freeze({ x: 29, z: -16, angle: TERMINAL_ANGLE }),
  T3: Object.freeze({ x: -727, z: 42, angle: TERMINAL_ANGLE }),
});

/**
 * The annex of Terminal 2 in car park 4, in the terminal's coordinates: plan points [x, z] and sizes [x, height,
 * z], metres.
 */
export const p4AnnexLayout = {
  center: [-137, 5],
  size: [34, 23, 32],
  linkCenter: [-95, 5],
  linkSize: [50, 3.1, 32],
  linkBase: 4.3,
  frontageCenter: [-119.65, 5],
  frontageWidth: 15,
  frontageDepth: 136,
} as const;

export function terminalToScene(frame: TerminalFrameName, localX: number, localZ: number): [x: number, z: number] {
  const { x, z, angle } = getTerminalFrame(frame);
  const cos = Math.cos(angle);
  const sin = Math.sin(angle);
  return [x + localX * cos + localZ * sin, z - localX * sin + localZ * cos];
}

export function sceneToTerminal(frame: TerminalFrameName, x: number, z: number): [localX: number, localZ: number] {
  const origin = getTerminalFrame(frame);
  const cos = Math.cos(origin.angle);
  const sin = Math.sin(origin.angle);
  const dx = x - origin.x;
  const dz = z - origin.z;
  return [dx * cos - dz * sin, dx * sin + dz * cos];
}

/**
 * Moves an object to a terminal's origin and turns it. A child at (x, y, z) then appears at the height y above
 * `terminalToScene(frame, x, z)`.
 */
export function placeInTerminalFrame<T extends Object3D>(object: T, frame: TerminalFrameName): T {
  const { x, z, angle } = getTerminalFrame(frame);
  object.position.set(x, 0, z);
  object.rotation.y = angle;
  return object;
}

function getTerminalFrame(name: TerminalFrameName): TerminalFrame {
  if (!Object.hasOwn(terminalFrames, name)) throw new Error(`no terminal frame is named "${name}"`);
  return terminalFrames[name];
}

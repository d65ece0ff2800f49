import { terminalToScene } from '../../airports/taoyuan/terminals/terminal-frames';

/** The `layout` of the bus stop in the semi-basement coach station of Terminal 1. */
export const T1_BUS_LAYOUT = 'T1-B1';
export const T1_BUS_FLOOR_Y = -2.4;
export const T1_PLATFORM_RISE_M = 0.3;

/**
 * Floor of the coach station, in Terminal 1's frame: z runs along the terminal's front, and x at a right angle to it,
 * towards the hall.
 */
export const T1_BUS_PIT = {
  lane: { minX: -110, maxX: -92.5, minZ: -83, maxZ: 92 },
  platformSide: { minX: -101.1, maxX: -92.5, minZ: -104, maxZ: 104 },
};

const [x, z] = terminalToScene('T1', -96.5, 3);
/** Middle of the platform in the scene. */
export const T1_BUS_ANCHOR = { x, y: T1_BUS_FLOOR_Y + T1_PLATFORM_RISE_M, z };

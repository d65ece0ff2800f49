import { MAX_STEP_S } from '../../runtime/page/frame-time';

export const KMH_PER_MPS = 3.6;
export const MPS_PER_FPM = 0.3048 / 60;

/** Limits a frame's time step, so that nothing jumps after a long task. Returns 0 for a step that is not finite. */
export const clampTimeStep = (dt: number, maxS = MAX_STEP_S): number =>
  Number.isFinite(dt) ? Math.min(maxS, Math.max(0, dt)) : 0;

/**
 * Maximum of hypot(start speed, end speed) ÷ mean speed for a motion along a cubic curve. Above it, a part of the
 * motion would go backwards.
 */
export const MAX_END_SPEED_RATIO = 3;

/**
 * Returns the factor (at most 1) by which the start speed and the end speed must be multiplied, so that the motion
 * never goes backwards. All speeds in m/s.
 */
export const noReversalFactor = (startMps: number, meanMps: number, endMps: number): number =>
  Math.min(1, (MAX_END_SPEED_RATIO * meanMps) / Math.hypot(startMps, endMps));

/**
 * Metres that are covered after a share of the given seconds. The speed changes smoothly from the start speed to the
 * end speed, and averages the mean speed (all in m/s).
 */
export const cubicDistance = (
  share: number,
  seconds: number,
  startMps: number,
  meanMps: number,
  endMps: number,
): number =>
  seconds * share * ((1 - share) ** 2 * startMps + share * (3 - 2 * share) * meanMps - share * (1 - share) * endMps);

/** Normalises an angle to the range (−π, π]. */
export const wrapAngle = (radians: number): number => Math.atan2(Math.sin(radians), Math.cos(radians));

/** Converts a compass heading into a yaw of the scene. `sceneBearingDeg` is the heading of the scene's x axis. */
export const yawOfHeading = (headingDeg: number, sceneBearingDeg: number): number =>
  ((sceneBearingDeg - headingDeg) * Math.PI) / 180;

export const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);

/** Turns from one angle towards another, the shorter way round, by `maxTurn` radians at most. */
export const turnTowards = (from: number, to: number, maxTurn: number): number =>
  wrapAngle(from + Math.max(-maxTurn, Math.min(maxTurn, wrapAngle(to - from))));

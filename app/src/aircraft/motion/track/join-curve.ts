import { MathUtils } from 'three';

// Two curves for a gradual transition from the drawn motion to a new one. One removes the difference in position, and
// the other the difference in speed. Without them, the aircraft would jump.

/** Returns the remaining part of an offset, from 1 to 0, after a share of the blend's duration. */
export const remainingOffsetShare = (timeShare: number): number => 1 - MathUtils.smootherstep(timeShare, 0, 1);
/** Steepest slope of `remainingOffsetShare`, without its sign. */
export const MAX_OFFSET_SLOPE = 1.875;

/**
 * A drawn aircraft that is faster than its track gets ahead of it while it slows down to the track's speed, and then
 * falls back. Returns this lead as a share of speed difference × duration. At first the lead grows at the full
 * difference in speed (slope 1). At the end it is gone and no longer changes (value, slope and curvature 0).
 */
export function offsetShareFromSpeedDifference(timeShare: number): number {
  if (timeShare < 0) return timeShare; // extends the curve as a straight line
  if (timeShare > 1) return 0;
  return timeShare - 6 * timeShare ** 3 + 8 * timeShare ** 4 - 3 * timeShare ** 5;
}

const SPEED_FADES = { sPerMps: 1.2, minS: 4, maxS: 24 };

/** Returns the seconds in which a difference in speed (m/s) fades without an unnatural acceleration. */
export const speedFadingTime = (speedDifference: number): number =>
  MathUtils.clamp(SPEED_FADES.sPerMps * speedDifference, SPEED_FADES.minS, SPEED_FADES.maxS);

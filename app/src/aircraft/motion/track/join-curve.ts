import { MathUtils } from 'three';

// Two curves that blend a drawn motion into another one. One removes the difference in position, and the other the
// difference in speed, which would otherwise change from one frame to the next.

/** Returns the remaining part of an offset, from 1 to 0, after a share of the blend's duration. */
export const remainingOffset = (share: number): number => 1 - MathUtils.smootherstep(share, 0, 1);

/**
 * Returns how far the initial difference in speed has moved the aircraft, as a share of speed × duration. The
 * difference begins in full and fades to nothing.
 */
export function driftProgress(share: number): number {
  if (share < 0) return share;
  const t = Math.min(share, 1);
  return t - 6 * t ** 3 + 8 * t ** 4 - 3 * t ** 5;
}

const SETTLES = { sPerMps: 1.2, minS: 4, maxS: 24 };

/** Returns the seconds in which a difference in speed (m/s) fades without an unnatural acceleration. */
export const settlingTime = (speedOff: number): number =>
  MathUtils.clamp(SETTLES.sPerMps * speedOff, SETTLES.minS, SETTLES.maxS);

import { MathUtils } from 'three';

// Two curves that bring a drawn motion back to another one: the place where it is off, and the speed at which it is
// off. Both end in step with the other motion; without the second an aircraft would change its speed from one frame
// to the next.

/** What is left of an offset, from 1 to 0. `share` is the part of its time that has passed. */
export const offsetLeft = (share: number): number => 1 - MathUtils.smootherstep(share, 0, 1);

/** How far a difference in speed carries, in shares of speed × time: it begins in full and fades away. */
export function driftOf(share: number): number {
  if (share < 0) return share;
  const k = Math.min(share, 1);
  return k - 6 * k ** 3 + 8 * k ** 4 - 3 * k ** 5;
}

const SETTLES = { sPerMps: 1.2, minS: 4, maxS: 24 };

/** Seconds in which a difference in speed, in m/s, fades without throwing anyone out of his seat. */
export const settlingTime = (speedOff: number): number =>
  MathUtils.clamp(SETTLES.sPerMps * speedOff, SETTLES.minS, SETTLES.maxS);

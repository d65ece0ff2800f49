import { pick } from '../random';

/** What differs from one flight of a type to the next. */
export type Manner = {
  /** m/s², and metres past the threshold at which the wheels touch. */
  braking: number;
  touchdownM: number;
  /** m/s that it still has to lose between 5 and 2 km out. */
  slowsLateMps: number;
  /** Of the greatest take-off weight. */
  weight: number;
  /** Lined up, before it is cleared for take-off. */
  waitS: number;
};

// A few kinds, not a number for each flight: a way over the ground is worked out once for each.
export const MANNERS: readonly Manner[] = [
  { braking: 1.2, touchdownM: 300, slowsLateMps: 0, weight: 0.85, waitS: 0 },
  { braking: 1.6, touchdownM: 480, slowsLateMps: 8, weight: 1, waitS: 25 },
  { braking: 2, touchdownM: 380, slowsLateMps: 15, weight: 0.92, waitS: 0 },
  { braking: 2.5, touchdownM: 560, slowsLateMps: 4, weight: 0.72, waitS: 55 },
];

export const mannerOf = ({ seed }: { seed: number }): Manner => pick(MANNERS, seed, 17);

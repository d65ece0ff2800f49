import { series } from '../../core/plan';

/** The same values below and above zero, those below first. */
export const bothSides = (values: readonly number[]): number[] => [...values.map((value) => -value), ...values];

/** From 0 to exactly 1 in so many equal steps. */
export const fractions = (steps: number): number[] => Array.from({ length: steps + 1 }, (_, i) => i / steps);

/** As `series`, but short of `limit`. */
export const seriesBelow = (first: number, limit: number, step: number): number[] =>
  series(first, limit, step).filter((value) => value < limit);

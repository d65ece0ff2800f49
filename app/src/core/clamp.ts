/** Limits a value to the range from `min` to `max`. Code that uses three.js calls `MathUtils.clamp` instead. */
export const clamp = (value: number, min: number, max: number): number => Math.min(Math.max(value, min), max);

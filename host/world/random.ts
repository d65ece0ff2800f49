/**
 * Returns a whole number that is always the same for the same arguments. It can be used as the seed of random numbers.
 */
export function seedOf(...parts: readonly (string | number)[]): number {
  let hash = 0x811c9dc5;
  for (const character of parts.join('|')) hash = Math.imul(hash ^ character.charCodeAt(0), 0x01000193);
  return mix(hash);
}

/** Returns the nth random number of a seed, evenly distributed in [0, 1). */
export const seededRandom = (seed: number, n = 0): number => mix(seed + Math.imul(n, 0x9e3779b1)) / 2 ** 32;

/** Returns the nth random number of a seed, normally distributed around 0 with a standard deviation of 1. */
export function normalRandom(seed: number, n = 0): number {
  const first = 1 - seededRandom(seed, 2 * n + 101);
  return Math.sqrt(-2 * Math.log(first)) * Math.cos(2 * Math.PI * seededRandom(seed, 2 * n + 102));
}

export const pick = <T>(list: readonly T[], seed: number, n = 0): T =>
  list[Math.floor(seededRandom(seed, n) * list.length)];

function mix(value: number): number {
  value = Math.imul(value ^ (value >>> 16), 0x21f0aaad);
  value = Math.imul(value ^ (value >>> 15), 0x735a2d97);
  return (value ^ (value >>> 15)) >>> 0;
}

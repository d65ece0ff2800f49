/**
 * Returns a whole number that is always the same for the same arguments. It can be used as the seed of random numbers.
 */
export function seedOf(...parts: readonly (string | number)[]): number {
  let hash = 0x811c9dc5;
  for (const character of parts.join('|')) hash = Math.imul(hash ^ character.charCodeAt(0), 0x01000193);
  return scrambleBits(hash);
}

/**
 * Returns one of a seed's random numbers, evenly distributed in [0, 1). Callers that need several independent numbers
 * use a different `index` for each.
 */
export const seededRandom = (seed: number, index = 0): number =>
  scrambleBits(seed + Math.imul(index, 0x9e3779b1)) / 2 ** 32;

// `normalRandom` uses the random numbers from this index on, so that they differ from those that callers use directly
const FIRST_NORMAL_INDEX = 101;

/**
 * Returns one of a seed's normally distributed random numbers, with mean 0 and standard deviation 1. Two evenly
 * distributed numbers give a normally distributed one (Box–Muller transform).
 */
export function normalRandom(seed: number, index = 0): number {
  const uniformIndex = FIRST_NORMAL_INDEX + 2 * index;
  const uniformA = 1 - seededRandom(seed, uniformIndex); // never 0, which has no logarithm
  const uniformB = seededRandom(seed, uniformIndex + 1);
  return Math.sqrt(-2 * Math.log(uniformA)) * Math.cos(2 * Math.PI * uniformB);
}

/** Returns a random element of a list. */
export const pick = <T>(list: readonly T[], seed: number, index = 0): T =>
  list[Math.floor(seededRandom(seed, index) * list.length)];

/** Scrambles the bits of a whole number, so that similar numbers give very different results from 0 to 2³² − 1. */
function scrambleBits(value: number): number {
  let bits = value;
  bits = Math.imul(bits ^ (bits >>> 16), 0x21f0aaad);
  bits = Math.imul(bits ^ (bits >>> 15), 0x735a2d97);
  return (bits ^ (bits >>> 15)) >>> 0;
}

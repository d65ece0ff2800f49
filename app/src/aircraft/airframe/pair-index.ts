const INITIAL_CAPACITY = 1 << 15;
const FREE = -1;

/**
 * Gives each pair of integers (below 2³¹) a number, in the order in which the pairs first occur. Merging a model looks
 * up a hundred thousand pairs, for which a `Map` would take ten times as long.
 */
export function createPairIndex() {
  let slots = new Int32Array(INITIAL_CAPACITY).fill(FREE); // hash table with the number of the pair in each slot
  let firstMembers = new Int32Array(slots.length / 2); // first integer of each pair
  let secondMembers = new Int32Array(slots.length / 2);
  let size = 0;

  /** Returns the slot that holds a pair, or the free one where it belongs. */
  function findSlot(first: number, second: number): number {
    const lastSlot = slots.length - 1;
    let slot = hashPair(first, second) & lastSlot;
    while (slots[slot] !== FREE && !isPairAt(slots[slot], first, second)) slot = (slot + 1) & lastSlot;
    return slot;
  }

  const isPairAt = (index: number, first: number, second: number) =>
    firstMembers[index] === first && secondMembers[index] === second;

  function grow(): void {
    const [oldFirstMembers, oldSecondMembers] = [firstMembers, secondMembers];
    slots = new Int32Array(slots.length * 2).fill(FREE);
    firstMembers = new Int32Array(slots.length / 2);
    secondMembers = new Int32Array(slots.length / 2);
    firstMembers.set(oldFirstMembers);
    secondMembers.set(oldSecondMembers);
    for (let pair = 0; pair < size; pair++) slots[findSlot(firstMembers[pair], secondMembers[pair])] = pair;
  }

  return {
    /** Returns the pair's number. For a new pair, this is the `size` before the call. */
    add(first: number, second: number): number {
      if (size === firstMembers.length) grow();
      const slot = findSlot(first, second);
      if (slots[slot] !== FREE) return slots[slot];
      firstMembers[size] = first;
      secondMembers[size] = second;
      slots[slot] = size;
      return size++;
    },
    get size(): number {
      return size;
    },
  };
}

function hashPair(first: number, second: number): number {
  const hash = (Math.imul(first, 0x9e3779b1) ^ Math.imul(second, 0x85ebca6b)) >>> 0;
  return hash ^ (hash >>> 15);
}

const INITIAL_CAPACITY = 1 << 15;

/**
 * Gives each pair of integers (below 2³¹) a number, in the order in which the pairs first occur. Merging a model looks
 * up a hundred thousand pairs, for which a `Map` would take ten times as long.
 */
export function createPairIndex() {
  let capacity = INITIAL_CAPACITY;
  let slots = new Int32Array(capacity); // hash table: number of the pair in each slot, counted from 1; 0 where free
  let firsts = new Int32Array(capacity / 2);
  let seconds = new Int32Array(capacity / 2);
  let size = 0;

  function findSlot(first: number, second: number): number {
    let slot = (Math.imul(first, 0x9e3779b1) ^ Math.imul(second, 0x85ebca6b)) >>> 0;
    slot = (slot ^ (slot >>> 15)) & (capacity - 1);
    for (let entry = slots[slot]; entry > 0; entry = slots[slot]) {
      if (firsts[entry - 1] === first && seconds[entry - 1] === second) break;
      slot = (slot + 1) & (capacity - 1);
    }
    return slot;
  }

  function grow(): void {
    capacity *= 2;
    slots = new Int32Array(capacity);
    const [oldFirsts, oldSeconds] = [firsts, seconds];
    firsts = new Int32Array(capacity / 2);
    seconds = new Int32Array(capacity / 2);
    firsts.set(oldFirsts);
    seconds.set(oldSeconds);
    for (let entry = 0; entry < size; entry++) slots[findSlot(firsts[entry], seconds[entry])] = entry + 1;
  }

  return {
    /** Returns the pair's number. For a new pair, this is the `size` before the call. */
    add(first: number, second: number): number {
      if (size === firsts.length) grow();
      const slot = findSlot(first, second);
      if (slots[slot] > 0) return slots[slot] - 1;
      firsts[size] = first;
      seconds[size] = second;
      slots[slot] = ++size;
      return size - 1;
    },
    get size(): number {
      return size;
    },
  };
}

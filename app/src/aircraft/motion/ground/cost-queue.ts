/** A priority queue. Returns the cheapest entry first, and of equally cheap ones the oldest. */
export function createCostQueue<T>() {
  // A binary heap: no item comes before its parent, so the next one to take is at index 0.
  const heap: { cost: number; order: number; entry: T }[] = [];
  let count = 0;
  const isBefore = (left: (typeof heap)[number], right: (typeof heap)[number]) =>
    left.cost < right.cost || (left.cost === right.cost && left.order < right.order);

  return {
    add(cost: number, entry: T): void {
      const item = { cost, order: count++, entry };
      let index = heap.length;
      // Later parents move down into the gap until the item fits. From index 4, the parents are 1,
      // then 0.
      while (index > 0) {
        const parent = (index - 1) >> 1;
        if (isBefore(heap[parent], item)) break;
        heap[index] = heap[parent];
        index = parent;
      }
      heap[index] = item;
    },
    take(): T | undefined {
      const first = heap[0];
      const last = heap.pop();
      // When one item was left, `pop` has already removed it, and writing it back below would keep
      // it queued.
      if (!last || last === first) return first?.entry;
      let index = 0;
      for (let child = 1; child < heap.length; child = 2 * index + 1) {
        // The earlier child must move up, or it would end up below its sibling.
        if (child + 1 < heap.length && isBefore(heap[child + 1], heap[child])) child += 1;
        if (isBefore(last, heap[child])) break;
        heap[index] = heap[child];
        index = child;
      }
      heap[index] = last;
      return first.entry;
    },
  };
}

export function pushByCost<Item extends { cost: number }>(heap: Item[], item: Item): void {
  let index = heap.push(item) - 1;
  while (index) {
    const parent = (index - 1) >> 1;
    if (heap[parent].cost <= item.cost) break;
    heap[index] = heap[parent];
    index = parent;
  }
  heap[index] = item;
}

export function popCheapest<Item extends { cost: number }>(heap: Item[]): Item {
  const top = heap[0];
  const last = heap.pop()!;
  if (!heap.length) return top;
  let index = 0;
  for (;;) {
    let child = 2 * index + 1;
    if (child >= heap.length) break;
    if (child + 1 < heap.length && heap[child + 1].cost < heap[child].cost) child++;
    if (heap[child].cost >= last.cost) break;
    heap[index] = heap[child];
    index = child;
  }
  heap[index] = last;
  return top;
}

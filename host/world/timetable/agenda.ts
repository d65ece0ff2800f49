/** Creates a queue of tasks. They run in the order of their times, and may add further tasks. */
export function createTaskQueue() {
  const items: { time: number; order: number; act: () => void }[] = [];
  let order = 0;
  return {
    add(time: number, act: () => void): void {
      const item = { time, order: order++, act };
      let low = 0;
      let high = items.length;
      while (low < high) {
        const middle = (low + high) >> 1;
        // keep the list sorted by time, with the next task at its end
        if (items[middle].time > time || (items[middle].time === time && items[middle].order < item.order))
          low = middle + 1;
        else high = middle;
      }
      items.splice(low, 0, item);
    },
    /** Runs the next task. Returns false if the queue is empty. */
    runNext(): boolean {
      const item = items.pop();
      item?.act();
      return item !== undefined;
    },
  };
}

/** Creates a queue of tasks that run in the order of their times. A task may add others. */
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
        // sorted by time, the next task last
        if (items[middle].time > time || (items[middle].time === time && items[middle].order < item.order))
          low = middle + 1;
        else high = middle;
      }
      items.splice(low, 0, item);
    },
    /** Runs the next task. Returns false if there is none. */
    runNext(): boolean {
      const item = items.pop();
      item?.act();
      return item !== undefined;
    },
  };
}

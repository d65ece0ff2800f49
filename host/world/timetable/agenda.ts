/** Creates a queue of tasks. They run in the order of their times, and may add further tasks. */
export function createTaskQueue() {
  const tasks: { time: number; run: () => void }[] = [];
  return {
    /** Adds a task. It runs before other tasks of the same time. */
    add(time: number, run: () => void): void {
      const index = tasks.findLastIndex((task) => task.time < time) + 1;
      tasks.splice(index, 0, { time, run });
    },
    /** Runs the next task. Returns false if the queue is empty. */
    runNext(): boolean {
      const task = tasks.shift();
      if (!task) return false;
      task.run();
      return true;
    },
  };
}

const RETRY_STEP_MS = 1000;
const MAX_RETRY_MS = 5000;

export type UpdateGuardOptions = {
  /** Returns milliseconds. */
  clock?: () => number;
  onError?: (name: string, error: unknown) => void;
};
export type UpdateGuard = ReturnType<typeof createUpdateGuard>;

/** Runs the steps of a frame by name. A step that throws is paused for some seconds, and all others go on. */
export function createUpdateGuard({
  clock = () => performance.now(),
  onError = logUpdateFailure,
}: UpdateGuardOptions = {}) {
  const records = new Map<string, { failures: number; retryAt: number }>();

  return {
    /** Returns whether the step was run without an error. Never throws. */
    run(name: string, task: () => void): boolean {
      const now = clock();
      const record = records.get(name);
      if (record && now < record.retryAt) return false;
      try {
        task();
        if (record) records.delete(name);
        return true;
      } catch (error) {
        const failures = (record?.failures ?? 0) + 1;
        const retryAt = now + Math.min(MAX_RETRY_MS, failures * RETRY_STEP_MS);
        records.set(name, { failures, retryAt });
        if (!record) onError(name, error); // reported once, until the step succeeds again
        return false;
      }
    },
    /** Names of the steps that are failing, the one that has failed longest first. */
    get failed(): string[] {
      return [...records.keys()];
    },
  };
}

export function logUpdateFailure(name: string, error: unknown): void {
  console.error(`Scene update failed: ${name}`, error);
}

import type { KaohsiungDeparturePlan, KaohsiungDepartureRoutes, SlicedDeparturePlan } from '../routes/departure-routes';

type PreparationJob = {
  model: string;
  /** Name of the stand. */
  ref: string;
  /** The search for the plan. Null when the search has ended. */
  steps: SlicedDeparturePlan | null;
  status: 'pending' | 'ready' | 'rejected' | 'failed';
  plan: KaohsiungDeparturePlan | null;
  reason: string | null;
};

type PreparationQueueOptions = {
  departures: Pick<KaohsiungDepartureRoutes, 'routeSteps' | 'availableRefs'>;
  /** Milliseconds. */
  clock?: () => number;
  maxSteps?: number;
  maxMillis?: number;
};

/** Maximum number of stands that are tried for one aircraft. */
export const MAX_STANDS = 3;
export const LARGEST_BUDGET = { steps: 128, millis: 16 };

const pairKey = (model: string, ref: string): string => `${model}:${ref}`;

/** Whether a plan is marked as an estimate: it has no announced gate and no clearance by air traffic control. */
export const isMarkedAsEstimate = (plan: { gate: unknown; atcClearance: unknown; positionKind: unknown }): boolean =>
  plan.gate === null && plan.atcClearance === false && plan.positionKind === 'model_estimated';

/** Computes departure plans, a little in every frame. Keeps finished plans for later aircraft. */
export function createPreparationQueue({
  departures,
  clock = () => performance.now(),
  maxSteps = 32,
  maxMillis = 4,
}: PreparationQueueOptions) {
  const isStepLimitValid = Number.isInteger(maxSteps) && maxSteps >= 1 && maxSteps <= LARGEST_BUDGET.steps;
  const isTimeLimitValid = maxMillis > 0 && maxMillis <= LARGEST_BUDGET.millis;
  if (typeof departures?.routeSteps !== 'function' || !isStepLimitValid || !isTimeLimitValid) {
    throw new RangeError('Invalid preparation budget');
  }
  const jobs = new Map<string, PreparationJob>();
  const pending: PreparationJob[] = [];
  let nextJobIndex = 0;

  function endJob(job: PreparationJob, status: PreparationJob['status'], reason: string | null): void {
    job.status = status;
    job.reason = reason;
    job.steps = null;
    pending.splice(pending.indexOf(job), 1);
  }

  function advanceJob(job: PreparationJob): void {
    try {
      const next = job.steps!.next();
      if (!next.done) return;
      const { plan, reason } = next.value;
      const isForThisJob = plan?.model === job.model && plan.standRef === job.ref && isMarkedAsEstimate(plan);
      if (!isForThisJob) {
        endJob(job, 'rejected', reason ?? 'invalid-prepared-plan');
        return;
      }
      job.plan = plan;
      endJob(job, 'ready', null);
    } catch (cause) {
      console.warn('A departure could not be prepared', cause);
      endJob(job, 'failed', 'preparation-error');
    }
  }

  function cancelPreparation(model: string, standRef: string): void {
    const job = jobs.get(pairKey(model, standRef));
    jobs.delete(pairKey(model, standRef));
    if (!job?.steps) return;
    job.steps.return({ plan: null, reason: null, detail: null });
    pending.splice(pending.indexOf(job), 1);
  }

  return {
    /** Starts the preparation of plans for these stands. Returns the stands for which there can be a plan. */
    request(model: string, refs: readonly string[]): string[] {
      const offered = departures.availableRefs(model);
      const requested = [...new Set(refs)].slice(0, MAX_STANDS).filter((ref) => offered.includes(ref));
      for (const ref of requested) {
        if (jobs.has(pairKey(model, ref))) continue;
        const steps = departures.routeSteps(model, ref);
        if (!steps) continue;
        const job: PreparationJob = { model, ref, steps, status: 'pending', plan: null, reason: null };
        jobs.set(pairKey(model, ref), job);
        pending.push(job);
      }
      return requested;
    },
    /** Continues the unfinished plans in turn, until the limits for this frame are reached. */
    advance() {
      const start = clock();
      let steps = 0;
      while (steps < maxSteps && pending.length && clock() - start < maxMillis) {
        const job = pending[nextJobIndex % pending.length];
        nextJobIndex++;
        steps++;
        advanceJob(job);
      }
      return { steps, pending: pending.length, elapsed: clock() - start };
    },
    state(model: string, ref: string): Pick<PreparationJob, 'status' | 'reason'> | null {
      const job = jobs.get(pairKey(model, ref));
      return job ? { status: job.status, reason: job.reason } : null;
    },
    take: (model: string, ref: string) => jobs.get(pairKey(model, ref))?.plan ?? null,
    cancel: cancelPreparation,
    /** Cancels all unfinished plans, except those for which `isNeeded` returns true. */
    cancelAllExcept(isNeeded: (model: string, ref: string) => boolean): void {
      if (!pending.length) return;
      for (const { model, ref } of [...pending]) if (!isNeeded(model, ref)) cancelPreparation(model, ref);
    },
    get pendingCount() {
      return pending.length;
    },
    clear(): void {
      for (const { model, ref } of [...jobs.values()]) cancelPreparation(model, ref);
      nextJobIndex = 0;
    },
    get size() {
      return jobs.size;
    },
  };
}

import { framePerformanceNow } from '../../runtime/page/frame-time';
import { framesIn } from './search';

export type RouteJob<Route> = {
  status: 'pending' | 'ready' | 'failed';
  /** What the planner returned, once the job is ready. */
  value: Route | null;
  /** The steps that still have to be done. Null after the job has ended. */
  steps: Generator<unknown, Route> | null;
};

type RouteJobScheduler<Route> = {
  /** Returns the job with this key, or starts one. A failed job is not started again. */
  request(key: unknown, steps: Generator<unknown, Route>): RouteJob<Route>;
  /** Called in every frame. `elapsed` is in milliseconds. */
  advance(): { steps: number; pending: number; elapsed: number };
  /** Stops the job and removes it. */
  cancel(key: unknown): void;
  readonly size: number;
};

type RouteJobSchedulerOptions = {
  /** Returns the current time in milliseconds. Used to measure the work in a frame against `maxMillis`. */
  clock?(): number;
  /** Limits of the work in one frame. */
  maxMillis?: number;
  maxSteps?: number;
};

/** Plans the routes of aircraft and buses in small steps, some in each frame. All pending jobs take turns. */
export function createRouteJobScheduler<Route>({
  clock = framePerformanceNow,
  maxMillis = 2,
  maxSteps = 128,
}: RouteJobSchedulerOptions = {}): RouteJobScheduler<Route> {
  const jobs = new Map<unknown, RouteJob<Route>>();
  const pending: RouteJob<Route>[] = []; // in the order of the requests
  const report = { steps: 0, pending: 0, elapsed: 0 };
  let turn = 0;
  let advancedAt: number | undefined;

  function end(job: RouteJob<Route>, status: 'ready' | 'failed', value: Route | null): void {
    job.status = status;
    job.value = value;
    job.steps = null;
    const index = pending.indexOf(job);
    if (index >= 0) pending.splice(index, 1);
  }

  function resume(job: RouteJob<Route>): void {
    try {
      const step = job.steps!.next();
      if (step.done) end(job, 'ready', step.value);
    } catch (error) {
      console.error('Taxi route preparation failed', error);
      end(job, 'failed', null);
    }
  }

  return {
    request(key, steps) {
      const existingJob = jobs.get(key);
      if (existingJob) return existingJob;
      const job: RouteJob<Route> = { status: 'pending', value: null, steps };
      jobs.set(key, job);
      pending.push(job);
      return job;
    },
    advance() {
      const start = clock();
      const secondsSinceLastCall = advancedAt === undefined ? 0 : (start - advancedAt) / 1000;
      const frames = framesIn(secondsSinceLastCall);
      const stepLimit = maxSteps * frames;
      const limitMs = maxMillis * frames;
      advancedAt = start;
      report.steps = 0;
      while (pending.length > 0 && report.steps < stepLimit && clock() - start < limitMs) {
        const job = pending[turn % pending.length];
        turn++;
        resume(job);
        report.steps++;
      }
      report.pending = pending.length;
      report.elapsed = clock() - start;
      return report;
    },
    cancel(key) {
      const job = jobs.get(key);
      if (!job) return;
      jobs.delete(key);
      const { steps } = job;
      if (job.status === 'pending') end(job, 'failed', null);
      steps?.return(null as never); // runs the `finally` blocks of the generator
    },
    get size() {
      return jobs.size;
    },
  };
}

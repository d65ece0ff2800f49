import { yieldToMain } from '../../../runtime/page/yield-to-main';

/**
 * A build that can be paused: a generator that yields wherever a pause is possible, and returns the result at the end.
 */
export type BuildSteps<Result> = Generator<unknown, Result, void>;
/** Type of the result of a function that returns such a build. */
export type Built<Build extends (...args: never) => BuildSteps<unknown>> =
  ReturnType<Build> extends BuildSteps<infer Result> ? Result : never;

const SLICE_MS = 4; // a quarter of a 60 Hz frame, so that time is left to draw it and to respond to input

/** Runs a build to its end without a pause, and returns its result. */
export function finishSteps<Result>(steps: BuildSteps<Result>): Result {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** Runs a build, and yields `progress` at each of its pauses. For callers that report how far they are. */
export function* reportSteps<Progress, Result>(
  steps: BuildSteps<Result>,
  progress: Progress,
): Generator<Progress, Result, void> {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
    yield progress;
  }
}

/** Turns a function whose build can be paused into one that builds without a pause. */
export function atOnce<Args extends unknown[], Result>(
  build: (...args: Args) => BuildSteps<Result>,
): (...args: Args) => Result {
  return (...args) => finishSteps(build(...args));
}

export type SliceOptions = { pause?(): Promise<unknown>; clock?(): number };

/**
 * Runs a build in time slices of 4 ms. Each slice is a task of its own, apart from what the caller does before and
 * after.
 */
export async function finishInSlices<Result>(
  steps: BuildSteps<Result>,
  { pause = yieldToMain, clock = () => performance.now() }: SliceOptions = {},
): Promise<Result> {
  for (;;) {
    await pause();
    const sliceEnd = clock() + SLICE_MS;
    let step = steps.next();
    while (!step.done && clock() < sliceEnd) step = steps.next();
    if (!step.done) continue;
    await pause();
    return step.value;
  }
}

/**
 * Returns a function that runs the build. Calls during a build share one further build, which starts when the current
 * one has ended.
 */
export function oneAtATime(build: () => BuildSteps<void>, options?: SliceOptions): () => Promise<void> {
  let currentBuild = Promise.resolve();
  let queuedBuild: Promise<void> | null = null;
  const startBuild = () => {
    queuedBuild = null;
    currentBuild = finishInSlices(build(), options);
    return currentBuild;
  };
  return () => (queuedBuild ??= currentBuild.then(startBuild, startBuild));
}

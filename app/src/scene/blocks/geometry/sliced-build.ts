import { yieldToMain } from '../../../runtime/page/yield-to-main';

/**
 * A build that can be paused: a generator that yields wherever a pause is possible, and returns the result at the end.
 */
export type SlicedBuild<Result> = Generator<unknown, Result, void>;
/** Type of the result of a function that returns a `SlicedBuild`. */
export type BuildResult<Build extends (...args: never) => SlicedBuild<unknown>> =
  ReturnType<Build> extends SlicedBuild<infer Result> ? Result : never;

const SLICE_MS = 4; // a quarter of a 60 Hz frame, so that time is left to draw it and to respond to input

/** Runs a build to its end without a pause, and returns its result. */
export function finishNow<Result>(build: SlicedBuild<Result>): Result {
  for (;;) {
    const step = build.next();
    if (step.done) return step.value;
  }
}

/** Runs a build, and yields `progress` at each of its pauses, so that the caller can report how far the work is. */
export function* withProgress<Progress, Result>(
  build: SlicedBuild<Result>,
  progress: Progress,
): Generator<Progress, Result, void> {
  for (;;) {
    const step = build.next();
    if (step.done) return step.value;
    yield progress;
  }
}

/** Turns a function whose build can be paused into one that builds without a pause. */
export function withoutPauses<Args extends unknown[], Result>(
  build: (...args: Args) => SlicedBuild<Result>,
): (...args: Args) => Result {
  return (...args) => finishNow(build(...args));
}

export type SliceOptions = { yieldControl?(): Promise<unknown>; clock?(): number };

/**
 * Runs a build in time slices of 4 ms. Each slice is a task of its own, separate from what the caller does before and
 * after the build.
 */
export async function finishInSlices<Result>(
  build: SlicedBuild<Result>,
  { yieldControl = yieldToMain, clock = () => performance.now() }: SliceOptions = {},
): Promise<Result> {
  for (;;) {
    await yieldControl();
    const sliceEnd = clock() + SLICE_MS;
    let step = build.next();
    while (!step.done && clock() < sliceEnd) step = build.next();
    if (!step.done) continue;
    await yieldControl();
    return step.value;
  }
}

/**
 * Returns a function that runs the build. Calls during a build share one further build, which starts when the current
 * one has ended.
 */
export function coalesceBuilds(build: () => SlicedBuild<void>, options?: SliceOptions): () => Promise<void> {
  let currentBuild = Promise.resolve();
  let queuedBuild: Promise<void> | null = null;
  const startBuild = () => {
    queuedBuild = null;
    currentBuild = finishInSlices(build(), options);
    return currentBuild;
  };
  return () => (queuedBuild ??= currentBuild.then(startBuild, startBuild));
}

import { yieldToMain } from '../../../runtime/page/yield-to-main';

/** A build that can be paused wherever it yields, so that it does not block the main thread. */
export type SlicedBuild<Result> = Generator<unknown, Result, void>;
/** What a function that returns a sliced build finally produces. */
export type BuildResult<Build extends (...args: never) => SlicedBuild<unknown>> =
  ReturnType<Build> extends SlicedBuild<infer Result> ? Result : never;

const SLICE_MS = 4; // a quarter of a frame, so that the page can go on drawing meanwhile

/** Runs a build to its end without a pause. */
export function finishNow<Result>(build: SlicedBuild<Result>): Result {
  for (;;) {
    const step = build.next();
    if (step.done) return step.value;
  }
}

/** Runs a build as a part of one that yields its progress: yields `progress` at every pause. */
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

/** Turns a function that returns a sliced build into one that builds at once. For callers that cannot wait. */
export function withoutPauses<Args extends unknown[], Result>(
  build: (...args: Args) => SlicedBuild<Result>,
): (...args: Args) => Result {
  return (...args) => finishNow(build(...args));
}

export type SliceOptions = { yieldControl?(): Promise<unknown>; clock?(): number };

/** Runs a build in time slices. Each slice is a task of its own, separate from the caller's code before and after it. */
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
 * Returns a function that runs the build in time slices, one run at a time. All calls during a run share one further run,
 * which starts when the present one ends.
 */
export function coalesceBuilds(build: () => SlicedBuild<void>, options?: SliceOptions): () => Promise<void> {
  let last = Promise.resolve();
  let next: Promise<void> | null = null;
  const begin = () => {
    next = null;
    last = finishInSlices(build(), options);
    return last;
  };
  return () => (next ??= last.then(begin, begin));
}

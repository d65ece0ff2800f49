import { yieldToMain } from '../../../runtime/page/yield-to-main';

/** A build that may be interrupted wherever it yields. */
export type SlicedBuild<Result> = Generator<unknown, Result, void>;
/** What the function's steps have made in the end. */
export type BuildResult<Build extends (...args: never) => SlicedBuild<unknown>> =
  ReturnType<Build> extends SlicedBuild<infer Result> ? Result : never;

const SLICE_MS = 4; // a quarter of a frame: the rest is for whatever the page shows meanwhile

export function finishNow<Result>(build: SlicedBuild<Result>): Result {
  for (;;) {
    const step = build.next();
    if (step.done) return step.value;
  }
}

/** Says the same of each step, for builds that tell how far they are. */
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

/** The same build in one piece, for those who cannot wait. */
export function withoutPauses<Args extends unknown[], Result>(
  build: (...args: Args) => SlicedBuild<Result>,
): (...args: Args) => Result {
  return (...args) => finishNow(build(...args));
}

export type SliceOptions = { yieldControl?(): Promise<unknown>; clock?(): number };

/** Gives each slice of time a task of its own, between what its caller did before and what he does next. */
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

/** A build that is wanted again and again, one at a time: whoever asks during one gets the next when it is done. */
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

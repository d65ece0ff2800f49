import { yieldToMain } from '../../../runtime/page/yield-to-main';

/** A build that may be interrupted wherever it yields. */
export type BuildSteps<Result> = Generator<unknown, Result, void>;
/** What the function's steps have made in the end. */
export type Built<Build extends (...args: never) => BuildSteps<unknown>> =
  ReturnType<Build> extends BuildSteps<infer Result> ? Result : never;

const SLICE_MS = 4; // a quarter of a frame: the rest is for whatever the page shows meanwhile

export function finishSteps<Result>(steps: BuildSteps<Result>): Result {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** Says the same of each step, for builds that tell how far they are. */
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

/** The same build in one piece, for those who cannot wait. */
export function atOnce<Args extends unknown[], Result>(
  build: (...args: Args) => BuildSteps<Result>,
): (...args: Args) => Result {
  return (...args) => finishSteps(build(...args));
}

export type SliceOptions = { pause?(): Promise<unknown>; clock?(): number };

/** Gives each slice of time a task of its own, between what its caller did before and what he does next. */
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

/** A build that is wanted again and again, one at a time: whoever asks during one gets the next when it is done. */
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

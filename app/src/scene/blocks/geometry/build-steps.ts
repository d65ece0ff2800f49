import { yieldToMain } from '../../../runtime/page/yield-to-main';

/** A build that may be interrupted wherever it yields. */
export type BuildSteps<Result> = Generator<unknown, Result, void>;
/** What the function's steps have made in the end. */
export type Built<Build extends (...args: never) => BuildSteps<unknown>> =
  ReturnType<Build> extends BuildSteps<infer Result> ? Result : never;

const SLICE_MS = 8; // what is left of a frame for the loading screen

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

/** Lets the page paint and answer whenever a slice of time is over, and before its caller goes on. */
export async function finishInSlices<Result>(
  steps: BuildSteps<Result>,
  { pause = yieldToMain, clock = () => performance.now() }: SliceOptions = {},
): Promise<Result> {
  let sliceEnd = clock() + SLICE_MS;
  for (;;) {
    const step = steps.next();
    if (!step.done && clock() < sliceEnd) continue;
    await pause();
    if (step.done) return step.value;
    sliceEnd = clock() + SLICE_MS;
  }
}

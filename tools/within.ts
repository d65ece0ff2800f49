/** Rejects if `work` takes longer than `limitMs`, so that nothing can hang. Does not cancel the work. */
export async function within<Result>(limitMs: number, work: Promise<Result>): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const tooLong = new Promise<never>((_, failed) => {
    timer = setTimeout(() => failed(new Error(`not done after ${limitMs / 1000} s`)), limitMs);
  });
  return Promise.race([work, tooLong]).finally(() => clearTimeout(timer));
}

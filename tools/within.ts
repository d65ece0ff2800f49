/** Only against hanging: fails when the work is not done after so long. The work itself goes on. */
export async function within<Result>(limitMs: number, work: Promise<Result>): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const tooLong = new Promise<never>((_, failed) => {
    timer = setTimeout(() => failed(new Error(`not done after ${limitMs / 1000} s`)), limitMs);
  });
  return Promise.race([work, tooLong]).finally(() => clearTimeout(timer));
}

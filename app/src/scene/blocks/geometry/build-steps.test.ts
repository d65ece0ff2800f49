/*
 * Checks the order and sharing of builds with a fake one that logs its progress and throws the
 * first time.
 */
import { expect, test } from 'vitest';
import { oneAtATime } from './build-steps';

test('whoever asks during a build gets the next one, also after one that failed', async () => {
  const log: string[] = [];
  let builds = 0;
  const ask = oneAtATime(
    function* () {
      const build = ++builds;
      log.push(`${build} begins`);
      yield;
      if (build === 1) throw new Error('spoilt');
      log.push(`${build} is done`);
    },
    { pause: async () => {}, clock: () => 0 },
  );
  const first = ask();
  // Until the first build has started, `ask` would return the same promise as `first`, and no
  // second build would be queued.
  while (builds === 0) await Promise.resolve();
  const [second, third] = [ask(), ask()];
  expect(third).toBe(second);
  await expect(first).rejects.toThrow('spoilt');
  await second;
  expect(log).toEqual(['1 begins', '2 begins', '2 is done']);
});

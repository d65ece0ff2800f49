/*
 * Checks how builds run in time slices and how overlapping requests share a build. Both tests pass
 * in their own clock and pause, so nothing depends on real time, and they compare the order of
 * logged events.
 */
import { expect, test } from 'vitest';

import { coalesceBuilds, finishInSlices, type SlicedBuild, withoutPauses } from './sliced-build';

test('pauses a build after each time slice, and returns the same result without pauses', async () => {
  let now = 0;
  const done: string[] = [];
  function* build(name: string): SlicedBuild<string> {
    for (const part of ['ground', 'walls', 'roof']) {
      now += 3;
      done.push(part);
      yield;
    }
    return name;
  }
  const pause = async () => done.push('pause');
  // The clock moves 3 ms for each part. The first slice ends at 4, so it runs on at 3 and stops at
  // 6, after the walls.
  expect(await finishInSlices(build('hangar'), { yieldControl: pause, clock: () => now })).toBe('hangar');
  expect(done).toEqual(['pause', 'ground', 'walls', 'pause', 'roof', 'pause']);

  done.length = 0;
  expect(withoutPauses(build)('tower')).toBe('tower');
  expect(done).toEqual(['ground', 'walls', 'roof']);
});

test('calls during a build share the next one, even if the current one fails', async () => {
  const log: string[] = [];
  let builds = 0;
  const requestBuild = coalesceBuilds(
    function* () {
      const build = ++builds;
      log.push(`${build} begins`);
      yield;
      if (build === 1) throw new Error('spoilt');
      log.push(`${build} is done`);
    },
    { yieldControl: async () => {}, clock: () => 0 },
  );
  const first = requestBuild();
  // Before the build begins, another call would still get the promise `first`.
  while (builds === 0) await Promise.resolve();
  const [second, third] = [requestBuild(), requestBuild()];
  expect(third).toBe(second);
  await expect(first).rejects.toThrow('spoilt');
  await second;
  expect(log).toEqual(['1 begins', '2 begins', '2 is done']);
});

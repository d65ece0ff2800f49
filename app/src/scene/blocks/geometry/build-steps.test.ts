import { expect, test } from 'vitest';
import { atOnce, type BuildSteps, finishInSlices } from './build-steps';

test('a build pauses when its slice of time is over, and gives the same result at once', async () => {
  let now = 0;
  const done: string[] = [];
  function* build(name: string): BuildSteps<string> {
    for (const part of ['ground', 'walls', 'roof']) {
      now += 3;
      done.push(part);
      yield;
    }
    return name;
  }
  const pause = async () => done.push('pause');
  expect(await finishInSlices(build('hangar'), { pause, clock: () => now })).toBe('hangar');
  expect(done).toEqual(['pause', 'ground', 'walls', 'pause', 'roof', 'pause']);

  done.length = 0;
  expect(atOnce(build)('tower')).toBe('tower');
  expect(done).toEqual(['ground', 'walls', 'roof']);
});

// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { keepCollectionsShort } from './early-collections';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('room is reserved until something is collected, and a phone without room goes on', () => {
  vi.useFakeTimers();
  let [reserved, isCollected] = [0, false];
  // Counts attempts, not successes: the second one throws, yet raises the count. No real memory is
  // taken.
  vi.stubGlobal(
    'ArrayBuffer',
    class {
      constructor() {
        if (++reserved === 2) throw new RangeError('Array buffer allocation failed');
      }
    },
  );
  // Lets the test decide when a collection seems to have happened.
  vi.stubGlobal(
    'WeakRef',
    class {
      deref = () => (isCollected ? undefined : {});
    },
  );
  const after = (seconds: number) => {
    vi.advanceTimersByTime(seconds * 1000);
    return reserved;
  };
  const collections = keepCollectionsShort();
  // Looks come every 20 s. The one at 20 s has no old sign yet; those at 40, 60, 80 and 100 s each
  // try once. With one failure, four attempts fill the three places.
  expect([after(35), after(6), after(20), after(20)]).toEqual([0, 1, 2, 3]); // the second one failed
  expect([after(20), after(100)]).toEqual([4, 4]); // enough
  isCollected = true;
  // This look empties the list, and the next one reserves again.
  expect(after(20)).toBe(4);
  isCollected = false;
  expect(after(20)).toBe(5);
  collections.dispose();
  expect(after(100)).toBe(5);
});

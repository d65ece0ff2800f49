// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { keepCollectionsShort } from './early-collections';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('room is reserved when nothing was collected from one look to the next, and a phone without room goes on', () => {
  vi.useFakeTimers();
  let [reserved, isCollected] = [0, false];
  vi.stubGlobal(
    'ArrayBuffer',
    class {
      constructor() {
        if (++reserved === 2) throw new RangeError('Array buffer allocation failed');
      }
    },
  );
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
  expect([after(45), after(5), after(50)]).toEqual([0, 1, 1]);
  isCollected = true;
  expect(after(25)).toBe(1);
  isCollected = false;
  expect([after(25), after(25)]).toEqual([2, 3]); // the first of these failed, and is tried again
  collections.dispose();
  expect(after(100)).toBe(3);
});

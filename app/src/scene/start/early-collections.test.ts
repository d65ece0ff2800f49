// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { keepCollectionsShort } from './early-collections';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('room is reserved only after a while without a collection, no more than a phone has, and anew after the next one', () => {
  vi.useFakeTimers();
  let [reserved, isCollected] = [0, false];
  vi.stubGlobal(
    'ArrayBuffer',
    class {
      constructor() {
        if (++reserved === 9) throw new RangeError('Array buffer allocation failed');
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
  expect([after(50), after(10), after(60)]).toEqual([0, 2, 6]);
  isCollected = true;
  after(5);
  isCollected = false;
  expect([after(45), after(15), after(45)]).toEqual([6, 9, 9]);
  collections.dispose();
  expect(after(100)).toBe(9);
});

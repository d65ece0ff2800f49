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
  expect([after(60), after(30), after(60)]).toEqual([0, 1, 3]);
  isCollected = true;
  expect(after(60)).toBe(3);
  isCollected = false;
  expect(after(30)).toBe(4);
  collections.dispose();
  expect(after(100)).toBe(4);
});

import type { ElementRange } from './shapes';

/** Allocates ranges of a buffer. Freed ranges are merged with free neighbours and reused. */
export function createRangeAllocator() {
  /** Free ranges, sorted by `start`. */
  const gaps: ElementRange[] = [];
  let size = 0;

  /** Returns the smallest gap that is large enough, so that large gaps remain for large shapes. */
  function findGap(count: number): ElementRange | undefined {
    let smallest: ElementRange | undefined;
    for (const gap of gaps) {
      const isLargeEnough = gap.count >= count;
      if (isLargeEnough && (!smallest || gap.count < smallest.count)) smallest = gap;
    }
    return smallest;
  }

  function free({ start, count }: ElementRange): void {
    let index = 0;
    while (index < gaps.length && gaps[index].start < start) index++;
    const previousGap = gaps[index - 1];
    const nextGap = gaps[index];

    let end = start + count;
    if (nextGap?.start === end) {
      end += nextGap.count;
      gaps.splice(index, 1);
    }
    const isNextToPrevious = previousGap && previousGap.start + previousGap.count === start;
    if (isNextToPrevious) previousGap.count = end - previousGap.start;
    else gaps.splice(index, 0, { start, count: end - start });
  }

  return {
    free,
    fits: (count: number): boolean => findGap(count) !== undefined,
    /** Call this only if `fits(count)` is true. */
    allocate(count: number): ElementRange {
      const gap = findGap(count)!;
      const allocated = { start: gap.start, count };
      gap.start += count;
      gap.count -= count;
      if (gap.count === 0) gaps.splice(gaps.indexOf(gap), 1);
      return allocated;
    },
    size: () => size,
    /** End of the last allocated range. */
    usedEnd(): number {
      const lastGap = gaps.at(-1);
      const isEndFree = lastGap && lastGap.start + lastGap.count === size;
      return isEndFree ? lastGap.start : size;
    },
    extendTo(newSize: number): void {
      if (newSize > size) free({ start: size, count: newSize - size });
      size = Math.max(size, newSize);
    },
  };
}

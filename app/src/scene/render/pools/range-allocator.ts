import type { ElementRange } from './shapes';

/** Allocates ranges of a buffer. Freed ranges are merged with free neighbours and reused. */
export function createRangeAllocator() {
  const gaps: ElementRange[] = []; // sorted by start
  let size = 0;

  /**
   * Returns the smallest gap that is large enough. Large gaps are kept for large shapes, such as an aircraft that
   * returns.
   */
  function findGap(count: number): ElementRange | undefined {
    let best: ElementRange | undefined;
    for (const gap of gaps) if (gap.count >= count && !(best && best.count <= gap.count)) best = gap;
    return best;
  }

  function free({ start, count }: ElementRange): void {
    const next = gaps.findIndex((gap) => gap.start > start);
    const at = next < 0 ? gaps.length : next;
    const [before, after] = [gaps[at - 1], gaps[at]];
    const touchesAfter = after && start + count === after.start;
    const end = touchesAfter ? after.start + after.count : start + count;
    if (touchesAfter) gaps.splice(at, 1);
    if (before && before.start + before.count === start) before.count = end - before.start;
    else gaps.splice(at, 0, { start, count: end - start });
  }

  return {
    free,
    fits: (count: number): boolean => findGap(count) !== undefined,
    /** Call this only if `fits(count)` is true. */
    allocate(count: number): ElementRange {
      const gap = findGap(count)!;
      const taken = { start: gap.start, count };
      gap.start += count;
      gap.count -= count;
      if (gap.count === 0) gaps.splice(gaps.indexOf(gap), 1);
      return taken;
    },
    size: () => size,
    /** End of the last allocated range. */
    usedEnd(): number {
      const last = gaps.at(-1);
      return last && last.start + last.count === size ? last.start : size;
    },
    extendTo(newSize: number): void {
      if (newSize > size) free({ start: size, count: newSize - size });
      size = Math.max(size, newSize);
    },
  };
}

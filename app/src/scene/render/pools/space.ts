import type { Stretch } from './shapes';

/** Shares out a row of places. What is given back takes others in again, together with what is free beside it. */
export function createSpace() {
  const gaps: Stretch[] = []; // in order
  let size = 0;

  /** The smallest that is large enough: a small shape must not take the place of an aircraft that comes again. */
  function gapFor(count: number): Stretch | undefined {
    let best: Stretch | undefined;
    for (const gap of gaps) if (gap.count >= count && !(best && best.count <= gap.count)) best = gap;
    return best;
  }

  function free({ start, count }: Stretch): void {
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
    fits: (count: number): boolean => gapFor(count) !== undefined,
    /** Only what fits. */
    take(count: number): Stretch {
      const gap = gapFor(count)!;
      const taken = { start: gap.start, count };
      gap.start += count;
      gap.count -= count;
      if (gap.count === 0) gaps.splice(gaps.indexOf(gap), 1);
      return taken;
    },
    size: () => size,
    /** Where the last thing ends. */
    end(): number {
      const last = gaps.at(-1);
      return last && last.start + last.count === size ? last.start : size;
    },
    extend(to: number): void {
      if (to > size) free({ start: size, count: to - size });
      size = Math.max(size, to);
    },
  };
}

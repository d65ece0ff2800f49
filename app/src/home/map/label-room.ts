import type { Point } from './boxes';

export type Rect = { left: number; top: number; width: number; height: number };

export const overlaps = (one: Rect, other: Rect): boolean =>
  one.left < other.left + other.width &&
  one.left + one.width > other.left &&
  one.top < other.top + other.height &&
  one.top + one.height > other.top;

/**
 * The least shift that takes a label's box clear of what lies on the map, by `gap`, and leaves it within `view`.
 * None where it is clear already, or where there is no such place.
 */
export function stepAside(box: Rect, taken: readonly Rect[], view: Rect, gap: number): Point {
  const isClear = (x: number, y: number) => {
    const moved = { ...box, left: box.left + x, top: box.top + y };
    return !taken.some((other) => overlaps(moved, other));
  };
  let best = { x: 0, y: 0 };
  if (isClear(0, 0)) return best;
  const shifts = (start: 'left' | 'top', size: 'width' | 'height') =>
    [
      0,
      view[start] + view[size] - gap - box[size] - box[start],
      ...taken.flatMap((other) => [
        other[start] - gap - box[size] - box[start],
        other[start] + other[size] + gap - box[start],
      ]),
    ].filter(
      (shift) => box[start] + shift >= view[start] && box[start] + shift + box[size] <= view[start] + view[size],
    );
  let min = Number.POSITIVE_INFINITY;
  const downs = shifts('top', 'height');
  for (const x of shifts('left', 'width')) {
    for (const y of downs) {
      if (Math.hypot(x, y) >= min || !isClear(x, y)) continue;
      min = Math.hypot(x, y);
      best = { x, y };
    }
  }
  return best;
}

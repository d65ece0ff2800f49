import type { Point } from './boxes';

export type Rect = { left: number; top: number; width: number; height: number };

export const overlaps = (one: Rect, other: Rect): boolean =>
  one.left < other.left + other.width &&
  one.left + one.width > other.left &&
  one.top < other.top + other.height &&
  one.top + one.height > other.top;

/**
 * Returns the shortest shift that moves a label at least `gap` away from all obstacles and keeps it inside `view`.
 * Returns { x: 0, y: 0 } if the label is free already, or if there is no room for it.
 */
export function findFreeShift(box: Rect, obstacles: readonly Rect[], view: Rect, gap: number): Point {
  const isClear = (x: number, y: number) => {
    const moved = { ...box, left: box.left + x, top: box.top + y };
    return !obstacles.some((other) => overlaps(moved, other));
  };
  let best = { x: 0, y: 0 };
  if (isClear(0, 0)) return best;
  const possibleShifts = (start: 'left' | 'top', size: 'width' | 'height') =>
    [
      0,
      view[start] + view[size] - gap - box[size] - box[start],
      ...obstacles.flatMap((other) => [
        other[start] - gap - box[size] - box[start],
        other[start] + other[size] + gap - box[start],
      ]),
    ].filter(
      (shift) => box[start] + shift >= view[start] && box[start] + shift + box[size] <= view[start] + view[size],
    );
  let minDistance = Number.POSITIVE_INFINITY;
  const verticalShifts = possibleShifts('top', 'height');
  for (const x of possibleShifts('left', 'width')) {
    for (const y of verticalShifts) {
      if (Math.hypot(x, y) >= minDistance || !isClear(x, y)) continue;
      minDistance = Math.hypot(x, y);
      best = { x, y };
    }
  }
  return best;
}

import type { Point } from './boxes';

export type Rect = { left: number; top: number; width: number; height: number };

export const overlaps = (one: Rect, other: Rect): boolean =>
  one.left < other.left + other.width &&
  one.left + one.width > other.left &&
  one.top < other.top + other.height &&
  one.top + one.height > other.top;

/** Names the members of a `Rect` that belong to one axis. */
type Axis = { startSide: 'left' | 'top'; sizeName: 'width' | 'height' };
const HORIZONTAL: Axis = { startSide: 'left', sizeName: 'width' };
const VERTICAL: Axis = { startSide: 'top', sizeName: 'height' };

/**
 * Returns how far `box` could move along one axis to get clear of the obstacles: 0, the shifts that put it `gap` before
 * or after each obstacle, and the one that puts it `gap` before the end of the view. Leaves out shifts that would move
 * it out of the view.
 */
function possibleShifts(
  { startSide, sizeName }: Axis,
  box: Rect,
  obstacles: readonly Rect[],
  view: Rect,
  gap: number,
): number[] {
  const endOf = (rect: Rect) => rect[startSide] + rect[sizeName];
  const shiftBoxBefore = (edge: number) => edge - gap - endOf(box);
  const shiftBoxAfter = (edge: number) => edge + gap - box[startSide];
  const shifts = [0, shiftBoxBefore(endOf(view))];
  for (const obstacle of obstacles) shifts.push(shiftBoxBefore(obstacle[startSide]), shiftBoxAfter(endOf(obstacle)));
  const isInsideView = (shift: number) =>
    box[startSide] + shift >= view[startSide] && endOf(box) + shift <= endOf(view);
  return shifts.filter(isInsideView);
}

/**
 * Returns the shortest shift that moves a label at least `gap` away from all obstacles and keeps it inside `view`.
 * Returns { x: 0, y: 0 } if the label is free already, or if there is no room for it.
 */
export function findFreeShift(box: Rect, obstacles: readonly Rect[], view: Rect, gap: number): Point {
  const isFree = (x: number, y: number) => {
    const movedBox = { ...box, left: box.left + x, top: box.top + y };
    return !obstacles.some((obstacle) => overlaps(movedBox, obstacle));
  };
  let shortestShift = { x: 0, y: 0 };
  if (isFree(0, 0)) return shortestShift;
  let minDistance = Number.POSITIVE_INFINITY;
  const verticalShifts = possibleShifts(VERTICAL, box, obstacles, view, gap);
  for (const x of possibleShifts(HORIZONTAL, box, obstacles, view, gap)) {
    for (const y of verticalShifts) {
      const distance = Math.hypot(x, y);
      if (distance >= minDistance || !isFree(x, y)) continue;
      minDistance = distance;
      shortestShift = { x, y };
    }
  }
  return shortestShift;
}

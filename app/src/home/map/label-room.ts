import type { Point } from './boxes';

export type Rect = { left: number; top: number; width: number; height: number };

export const overlaps = (one: Rect, other: Rect): boolean =>
  one.left < other.left + other.width &&
  one.left + one.width > other.left &&
  one.top < other.top + other.height &&
  one.top + one.height > other.top;

type Axis = { start: 'left' | 'top'; size: 'width' | 'height' };
const HORIZONTAL: Axis = { start: 'left', size: 'width' };
const VERTICAL: Axis = { start: 'top', size: 'height' };

/**
 * Returns the shifts to try along one axis: none, to either side of each obstacle, and to the right or lower edge of
 * the view. All but the first keep the distance `gap`.
 */
function possibleShifts(
  { start, size }: Axis,
  box: Rect,
  obstacles: readonly Rect[],
  view: Rect,
  gap: number,
): number[] {
  const endOf = (rect: Rect) => rect[start] + rect[size];
  const shiftBefore = (edge: number) => edge - gap - endOf(box);
  const shiftBehind = (edge: number) => edge + gap - box[start];
  const shiftToFarEdge = shiftBefore(endOf(view));
  const shifts = [0, shiftToFarEdge];
  for (const obstacle of obstacles) shifts.push(shiftBefore(obstacle[start]), shiftBehind(endOf(obstacle)));
  const isInsideView = (shift: number) => box[start] + shift >= view[start] && endOf(box) + shift <= endOf(view);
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

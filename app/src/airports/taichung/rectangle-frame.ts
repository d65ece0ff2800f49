import { edgesOf, meanPoint, offsetPoint, type PlanPoint, type Polyline, planLine } from '../../core/plan';

/**
 * Returns a coordinate system with its origin at the centre of a rectangle. Its first axis lies along the longest side,
 * or, if `endSideIndex` is the index of a side, at a right angle to that side.
 */
export function createRectangleCoordinates(corners: Polyline, endSideIndex?: number) {
  const sides = edgesOf(corners).map(([from, to]) => planLine(from, to));
  const [longestSide, , , shortestSide] = sides.toSorted((one, other) => other.length - one.length);
  const [lengthwiseSide, crosswiseSide] =
    endSideIndex === undefined
      ? [longestSide, shortestSide]
      : [sides[(endSideIndex + 1) % sides.length], sides[endSideIndex]];
  const centre = meanPoint(corners);
  const direction: PlanPoint = [lengthwiseSide.ux, lengthwiseSide.uz];
  const pointAt = (along: number, across: number) => offsetPoint(centre, direction, along, across);
  return { length: lengthwiseSide.length, width: crosswiseSide.length, yaw: lengthwiseSide.yaw, pointAt };
}

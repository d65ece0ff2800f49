import { edgesOf, meanPoint, offsetPoint, type PlanPoint, type Polyline, planLine } from '../../core/plan';

/**
 * Returns a coordinate system with its origin at the centre of a rectangle. `ahead` is the direction of the longest
 * side. If `endSideIndex` is the index of a side, `ahead` points away from that side instead.
 */
export function createRectangleCoordinates(corners: Polyline, endSideIndex?: number) {
  const sides = edgesOf(corners).map(([from, to]) => planLine(from, to));
  const [longestSide, , , shortestSide] = sides.toSorted((one, other) => other.length - one.length);
  const hasEndSide = endSideIndex !== undefined;
  const sideAcross = hasEndSide ? sides[endSideIndex] : shortestSide;
  const sideAhead = hasEndSide ? sides[(endSideIndex + 1) % sides.length] : longestSide;
  const centre = meanPoint(corners);
  const direction: PlanPoint = [sideAhead.ux, sideAhead.uz];
  const pointAt = (ahead: number, right: number) => offsetPoint(centre, direction, ahead, right);
  return { length: sideAhead.length, span: sideAcross.length, yaw: sideAhead.yaw, pointAt };
}

import { edgesOf, meanPoint, offsetPoint, type PlanPoint, type Polyline, planLine } from '../../core/plan';

/**
 * Returns coordinates with their origin at the centre of a rectangle. `ahead` runs along its longest side or, if `end`
 * is given, away from the side with that index. `right` is to the right of that.
 */
export function createRectangleFrame(corners: Polyline, end?: number) {
  const sides = edgesOf(corners).map(([from, to]) => planLine(from, to));
  const [longest, , , shortest] = [...sides].sort((one, other) => other.length - one.length);
  const [along, across] = end === undefined ? [longest, shortest] : [sides[(end + 1) % sides.length], sides[end]];
  const middle = meanPoint(corners);
  const direction: PlanPoint = [along.ux, along.uz];
  const pointAt = (ahead: number, right: number) => offsetPoint(middle, direction, ahead, right);
  return { length: along.length, span: across.length, yaw: along.yaw, pointAt };
}

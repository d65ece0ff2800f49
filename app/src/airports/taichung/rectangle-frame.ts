import { edgesOf, mean, type PlanPoint, type Polyline, placeFrom, planLine } from '../../core/plan';

/** The frame of a rectangle: metres along its longest side and to the right of that, from its middle. */
export function rectangleFrame(corners: Polyline) {
  const sides = edgesOf(corners).map(([from, to]) => planLine(from, to));
  const [longest, , , shortest] = sides.sort((one, other) => other.length - one.length);
  const middle = mean(corners);
  const direction: PlanPoint = [longest.ux, longest.uz];
  const at = (ahead: number, right: number) => placeFrom(middle, direction, ahead, right);
  return { length: longest.length, span: shortest.length, yaw: longest.yaw, at };
}

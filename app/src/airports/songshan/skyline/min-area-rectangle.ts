import { boundsAtAngle, edgeAngles, minBy, type PlanFrame, type Ring } from '../landmarks/kit';

export type FittedRectangle = PlanFrame & { area: number };

/**
 * Returns the smallest rectangle around the outline that is parallel to one of its edges. The rectangle's x axis runs
 * along that edge, which need not be the building's front.
 */
export function fitMinAreaRectangle(points: Ring): FittedRectangle {
  const rectangles = edgeAngles(points)
    .map((angle) => boundsAtAngle(points, angle))
    .map((frame) => ({ ...frame, area: frame.width * frame.depth }));
  return minBy(rectangles, ({ area }) => area);
}

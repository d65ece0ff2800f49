import { boundsAtAngle, edgeAngles, maxBy, type PlanFrame, type Ring } from '../landmarks/kit';

export type FittedRectangle = PlanFrame & { area: number };

/**
 * Returns the smallest rectangle that lies along an edge of the outline. Its x axis has the direction of that edge, so
 * any of its sides may be the front.
 */
export function fitMinAreaRectangle(points: Ring): FittedRectangle {
  const rectangles = edgeAngles(points)
    .map((angle) => boundsAtAngle(points, angle))
    .map((frame) => ({ ...frame, area: frame.width * frame.depth }));
  return maxBy(rectangles, ({ area }) => -area);
}

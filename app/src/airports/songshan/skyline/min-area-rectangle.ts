import { bestOf, edgeAngles, enclose, type PlanFrame, type Ring } from '../landmarks/kit';

export type FittedRectangle = PlanFrame & { area: number };

/** The smallest rectangle along an edge of the outline. It knows no front: its x axis runs the way that edge does. */
export function fitMinAreaRectangle(points: Ring): FittedRectangle {
  const rectangles = edgeAngles(points)
    .map((angle) => enclose(points, angle))
    .map((frame) => ({ ...frame, area: frame.width * frame.depth }));
  return bestOf(rectangles, ({ area }) => -area);
}

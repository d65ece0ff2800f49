import { boundsOf, type PlanBounds, projectOntoSegment } from '../../../core/plan';
import { finishNow } from '../../../scene/blocks/geometry/sliced-build';
import { indexRoadsInSlices, isWithinSpan, type RoadSpan } from '../../../scene/blocks/roads/road-index';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import { roadLine } from './lines';

/** Whether a place lies on a road or within `margin` (at most 2 m) of its edge. */
export type RoadProximity = (x: number, z: number, margin: number) => boolean;

export const isGroundRoad = ({ road, ya, yb }: RoadSpan): boolean =>
  !road.buried && Math.abs(ya) < 1 && Math.abs(yb) < 1;

/** For places in `area`; `counts` tells which pieces of the roads take part. */
export function createRoadProximity(
  roads: readonly RoadSegment[],
  [minX, maxX, minZ, maxZ]: PlanBounds,
  counts: (span: RoadSpan) => boolean,
): RoadProximity {
  const near = roads.map(roadLine).filter(({ points, width }) => {
    const [left, right, top, bottom] = boundsOf(points, width);
    return left < maxX && right > minX && top < maxZ && bottom > minZ;
  });
  const index = finishNow(indexRoadsInSlices(near));
  return (x, z, margin) =>
    index
      .spansAt(x, z)
      .some((span) => counts(span) && isWithinSpan(span, projectOntoSegment(span.a, span.b, x, z), x, z, margin));
}

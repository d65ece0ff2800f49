import { boundsOf, type PlanBounds, shareAtNearestPoint } from '../../../core/plan';
import { finishNow } from '../../../scene/blocks/geometry/sliced-build';
import { indexRoadsInSlices, isWithinRoadWidthAt, type RoadSpan } from '../../../scene/blocks/roads/road-index';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import { roadLine } from './lines';

/** Whether a position lies on a road or within `margin` metres of its edge. `margin` may be 2 m at most. */
export type RoadProximity = (x: number, z: number, margin: number) => boolean;

export const isGroundRoad = ({ road, ya, yb }: RoadSpan): boolean =>
  !road.buried && Math.abs(ya) < 1 && Math.abs(yb) < 1;

/** Creates a test for positions within the bounds. `isIncluded` selects the road segments that it considers. */
export function createRoadProximity(
  roads: readonly RoadSegment[],
  [minX, maxX, minZ, maxZ]: PlanBounds,
  isIncluded: (span: RoadSpan) => boolean,
): RoadProximity {
  const nearbyRoads = roads.map(roadLine).filter(({ points, width }) => {
    const [left, right, top, bottom] = boundsOf(points, width);
    return left < maxX && right > minX && top < maxZ && bottom > minZ;
  });
  const index = finishNow(indexRoadsInSlices(nearbyRoads));
  return (x, z, margin) =>
    index
      .spansAt(x, z)
      .some(
        (span) =>
          isIncluded(span) && isWithinRoadWidthAt(span, shareAtNearestPoint(span.a, span.b, x, z), x, z, margin),
      );
}

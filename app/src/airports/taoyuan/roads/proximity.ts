import { boundsOf, type PlanBounds, shareAtNearestPoint } from '../../../core/plan';
import { finishNow } from '../../../scene/blocks/geometry/sliced-build';
import { indexRoadsInSlices, isWithinRoadWidthAt, type RoadSpan } from '../../../scene/blocks/roads/road-index';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import { createRoadCourse } from './lines';

/** Whether a position lies on a road or within `margin` metres of its edge. `margin` may be 2 m at most. */
export type NearRoadTest = (x: number, z: number, margin: number) => boolean;

export const isGroundRoad = ({ road, ya: startY, yb: endY }: RoadSpan): boolean =>
  !road.buried && Math.abs(startY) < 1 && Math.abs(endY) < 1;

/**
 * Creates a test for whether a position within the bounds is near a road. Road segments for which `isIncluded` returns
 * false are ignored.
 */
export function createNearRoadTest(
  roads: readonly RoadSegment[],
  [minX, maxX, minZ, maxZ]: PlanBounds,
  isIncluded: (span: RoadSpan) => boolean,
): NearRoadTest {
  const nearbyRoads = roads.map(createRoadCourse).filter(({ points, width }) => {
    const [left, right, top, bottom] = boundsOf(points, width);
    return left < maxX && right > minX && top < maxZ && bottom > minZ;
  });
  const index = finishNow(indexRoadsInSlices(nearbyRoads));
  return function isNearRoad(x, z, margin) {
    return index.spansAt(x, z).some((span) => {
      if (!isIncluded(span)) return false;
      const share = shareAtNearestPoint(span.a, span.b, x, z);
      return isWithinRoadWidthAt(span, share, x, z, margin);
    });
  };
}

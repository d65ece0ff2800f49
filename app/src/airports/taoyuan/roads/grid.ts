import { type PlanPoint, shareAtNearestPoint } from '../../../core/plan';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { createLaneTest, type LaneTest } from '../../../scene/blocks/roads/bridge-railings';
import {
  heightOnSpan,
  indexRoadsInSlices,
  isEndOfRoad,
  isWithinRoadWidthAt,
  type RoadIndex,
  type RoadSpan,
} from '../../../scene/blocks/roads/road-index';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import { createRoadCourse, roadWidth } from './lines';
import { freeSunkenIntervals, type Interval, SUNKEN_BELOW_M } from './underpasses';

const MARGIN_M = { covered: 0.25, beside: 0.3, roof: 1.5 };
const SAME_PAVEMENT_M = 0.08;
const ROOF_OVERHANG_M = 1.2; // additional width of an underground road's roof
const PARALLEL = 0.98;
const SUNKEN_Y = -1; // height that all roads get in the search for cuttings; any value below `SUNKEN_BELOW_M` would do

/**
 * Finds the roads at a position. (x, z) is a plan point, and `y` the height of `road` there; `road` itself doesn't
 * count.
 */
export type RoadGrid = {
  coveredByOtherRoad(road: RoadSegment, x: number, z: number, y: number): boolean;
  /**
   * Whether the point lies on another road that runs alongside `road`, so that traffic can change between the two.
   * `direction` is the unit vector along `road`.
   */
  onLaneChangeNeighbour(road: RoadSegment, x: number, z: number, y: number, direction: PlanPoint): boolean;
  roadPassesBelow: RoadIndex['isAboveOtherRoad'];
  /** Whether a point lies in a traffic lane, where no barrier may stand. */
  isLane: LaneTest;
  /**
   * The line from `a` to `b` runs along the underground `road`. Returns the parts of the line where the road has a
   * roof, that is, where no open cutting of another road crosses it.
   */
  clearOfSunkenCrossings(road: RoadSegment, a: PlanPoint, b: PlanPoint): Interval[];
  /**
   * Returns the segments of other roads near the line from `a` to `b`. The caller must check which of them join `road`.
   */
  findNearbySpans(road: RoadSegment, a: PlanPoint, b: PlanPoint): Iterable<RoadSpan>;
};

export function* createRoadGridInSlices(roads: readonly RoadSegment[]): SlicedBuild<RoadGrid> {
  const index = yield* indexRoadsInSlices(roads.filter(({ pavementOnly }) => !pavementOnly).map(createRoadCourse));

  function isOnAdjacentRoad(road: RoadSegment, x: number, z: number, y: number, direction: PlanPoint): boolean {
    for (const span of index.spansAt(x, z)) {
      if (!road.laneChangeNeighbors?.includes(String(span.road.id))) continue;
      const [dx, dz] = [span.b[0] - span.a[0], span.b[1] - span.a[1]];
      if (Math.abs(dx * direction[0] + dz * direction[1]) <= PARALLEL * Math.hypot(dx, dz)) continue;
      const t = shareAtNearestPoint(span.a, span.b, x, z);
      if (Math.abs(y - heightOnSpan(span, t)) < SAME_PAVEMENT_M && isWithinRoadWidthAt(span, t, x, z, MARGIN_M.beside))
        return true;
    }
    return false;
  }

  function findIntervalsOutsideCuttings(road: RoadSegment, a: PlanPoint, b: PlanPoint): Interval[] {
    const roofWidth = roadWidth(road) + ROOF_OVERHANG_M;
    const otherCuttings = [...index.spansNear(a, b, roofWidth / 2 + MARGIN_M.roof)].filter((span) =>
      isOtherOpenCutting(span, road),
    );
    // `freeSunkenIntervals` ignores roads at other heights than the line, so the line and all cuttings get the same
    // height. The cuttings are widened by the roof's width, so that the roof also ends where a cutting only touches the
    // roof's edge.
    const widenedCuttings = otherCuttings.map((cutting) => ({
      ...cutting,
      width: cutting.width + roofWidth,
      ya: SUNKEN_Y,
      yb: SUNKEN_Y,
    }));
    return freeSunkenIntervals(a, b, SUNKEN_Y, SUNKEN_Y, widenedCuttings);
  }

  return {
    coveredByOtherRoad: (road, x, z, y) => index.touchesOtherRoad(road, x, z, y, MARGIN_M.covered),
    onLaneChangeNeighbour: isOnAdjacentRoad,
    roadPassesBelow: index.isAboveOtherRoad,
    isLane: createLaneTest(index),
    clearOfSunkenCrossings: findIntervalsOutsideCuttings,
    findNearbySpans: (road, a, b) => [...index.spansNear(a, b, 0)].filter((span) => span.road !== road),
  };
}

/** Whether `span` is an open cutting of another road, so that the roof of `undergroundRoad` must have a gap there. */
function isOtherOpenCutting(span: RoadSpan, undergroundRoad: RoadSegment): boolean {
  if (span.road === undergroundRoad || span.road.buried) return false;
  const isSunken = Math.min(span.ya, span.yb) < SUNKEN_BELOW_M;
  return isSunken && !isCuttingWhereRoadSurfaces(span, undergroundRoad);
}

/** Whether a cutting begins or ends where the underground road comes to the surface. */
const isCuttingWhereRoadSurfaces = ({ a, b, continuesAtA, continuesAtB }: RoadSpan, road: RoadSegment): boolean =>
  (continuesAtA === true && isEndOfRoad(road, a)) || (continuesAtB === true && isEndOfRoad(road, b));

import type { GeoPoint } from '../../core/geo-frame';
import { flatOffset, nearestToOriginOnSegment } from '../../flights/geo-helpers';

/** A ride of the planned journey, and the route that its vehicle takes. */
export type PlannedRide = {
  /** Index of the ride among the journey's legs. */
  legIndex: number;
  /** Points on the vehicle's route: the stops or, if it is known, the exact track. */
  line: readonly GeoPoint[];
  /** The vehicle's route between two neighbouring points is at most this many times as long as the straight line. */
  detourRatio: number;
  durationS: number;
  isBus?: boolean;
};

export type FlatPoint = [eastM: number, northM: number];

export type PathProgress = {
  /**
   * Distance from the traveller to the nearest place where the vehicle can be. 0 if the vehicle can be where the
   * traveller is.
   */
  offPathM: number;
  /** How far the traveller has come along the route, counted from the first stop. Negative before the first stop. */
  alongPathM: number;
};

export type PlannedPath = ReturnType<typeof createPlannedPath>;

const MAP_TOLERANCE_M = 25; // width of tracks and streets, plus errors in the map data
const MIN_UNKNOWN_DETOUR_M = 400; // if the vehicle may make a longer detour, its route counts as unknown

export const distanceBetweenM = ([east, north]: FlatPoint, [otherEast, otherNorth]: FlatPoint): number =>
  Math.hypot(otherEast - east, otherNorth - north);

const distanceToSegmentM = ([east, north]: FlatPoint, start: FlatPoint, end: FlatPoint): number =>
  nearestToOriginOnSegment([start[0] - east, start[1] - north], [end[0] - east, end[1] - north]).distance;

/**
 * A vehicle drives between two stops on an unknown path, which is at most `maxPathM` long. Returns 0 if the path may lead
 * through a certain point, otherwise how far the point is from all possible paths. `toStartM` and `toEndM` are the
 * distances from the point to the two stops.
 */
function distanceBeyondPossibleDetourM(toStartM: number, toEndM: number, maxPathM: number): number {
  const shortestPathThroughPointM = toStartM + toEndM;
  const excessPathM = shortestPathThroughPointM - maxPathM;
  const distanceFromPossiblePathM = excessPathM / 2; // the excess consists of the way to the point and the way back
  return Math.max(0, distanceFromPossiblePathM - MAP_TOLERANCE_M);
}

/**
 * Converts the route of a ride to a flat map in metres. `centre` is the origin of that map, and must be the same for
 * all rides of a journey.
 */
export function createPlannedPath(
  { legIndex, line, detourRatio, durationS, isBus = false }: PlannedRide,
  centre: GeoPoint,
) {
  const points = line.map((point) => flatOffset(point, centre));
  const segmentLengthsM = points.slice(1).map((point, index) => distanceBetweenM(points[index]!, point));
  const lengthM = segmentLengthsM.reduce((sum, segmentM) => sum + segmentM, 0);

  /**
   * Finds the part of the route that is nearest to the point. Returns the point's distance from the route and its
   * progress along it.
   */
  function measureProgress(point: FlatPoint): PathProgress {
    let progress: PathProgress = { offPathM: 0, alongPathM: 0 };
    let distanceToNearestSegmentM = Number.POSITIVE_INFINITY;
    let pathToSegmentEndM = 0;
    for (const [index, segmentLengthM] of segmentLengthsM.entries()) {
      const [segmentStart, segmentEnd] = [points[index]!, points[index + 1]!];
      pathToSegmentEndM += segmentLengthM;
      const segmentDistanceM = distanceToSegmentM(point, segmentStart, segmentEnd);
      const isNearestSegment = segmentDistanceM < distanceToNearestSegmentM;
      if (!isNearestSegment) continue;
      distanceToNearestSegmentM = segmentDistanceM;
      const toStartM = distanceBetweenM(point, segmentStart);
      const toEndM = distanceBetweenM(point, segmentEnd);
      const remainingOnSegmentM = toEndM; // the exact path is unknown, so the straight line is counted
      const maxPathM = detourRatio * segmentLengthM;
      progress = {
        offPathM: distanceBeyondPossibleDetourM(toStartM, toEndM, maxPathM),
        alongPathM: pathToSegmentEndM - remainingOnSegmentM,
      };
    }
    return progress;
  }

  const maxDetourM = (detourRatio - 1) * lengthM;
  /**
   * Within this radius around the first stop, the vehicle may drive in any direction. The radius is 0 if the vehicle's
   * route is known more exactly.
   */
  const unknownDirectionRadiusM = points.length === 2 && maxDetourM > MIN_UNKNOWN_DETOUR_M ? maxDetourM / 2 : 0;
  return {
    legIndex,
    isBus,
    start: points[0]!,
    end: points.at(-1)!,
    unknownDirectionRadiusM,
    hasUnknownStreets: unknownDirectionRadiusM > 0,
    lengthM,
    mps: lengthM / durationS,
    measureProgress,
  };
}

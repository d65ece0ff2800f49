import type { GeoPoint } from '../../core/geo-frame';
import { flatOffset, nearestToOriginOnSegment } from '../../flights/geo-helpers';

/** A ride of the planned journey, with what is known about its path. */
export type PlannedRide = {
  /** Index of the ride among the journey's legs. */
  legIndex: number;
  /** Points along the path: the stops, or the mapped track. */
  line: readonly GeoPoint[];
  /** Maximum length of the real path between two of these points, as a multiple of their distance. */
  detourRatio: number;
  durationS: number;
  isBus?: boolean;
};

export type FlatPoint = [eastM: number, northM: number];

export type PathProgress = {
  /** Distance from the measured point to the area in which the vehicle can be. 0 inside that area. */
  offPathM: number;
  /** Distance along the path from the first stop to the measured point. Negative before the first stop. */
  alongPathM: number;
};

export type PlannedPath = ReturnType<typeof createPlannedPath>;

const MAP_TOLERANCE_M = 25; // width of tracks and streets, plus errors of their maps
const MIN_UNKNOWN_DETOUR_M = 400; // if a longer detour is possible, the vehicle's path counts as unknown

export const distanceBetweenM = ([east, north]: FlatPoint, [otherEast, otherNorth]: FlatPoint): number =>
  Math.hypot(otherEast - east, otherNorth - north);

const distanceToSegmentM = ([east, north]: FlatPoint, start: FlatPoint, end: FlatPoint): number =>
  nearestToOriginOnSegment([start[0] - east, start[1] - north], [end[0] - east, end[1] - north]).distance;

/**
 * Distance from a point to the area that a vehicle can reach between two stops if its path is at most `maxPathM` long.
 * 0 inside that area. `toStartM` and `toEndM` are the distances from the point to the stops.
 */
function distanceOutsideReachableAreaM(toStartM: number, toEndM: number, maxPathM: number): number {
  const minPathThroughPointM = toStartM + toEndM;
  const outAndBackM = minPathThroughPointM - maxPathM; // the vehicle would leave the area and come back
  return Math.max(0, outAndBackM / 2 - MAP_TOLERANCE_M);
}

/**
 * The path of a ride on a flat map in metres. All rides of a journey must use the same `centre`, the origin of that
 * map.
 */
export function createPlannedPath(
  { legIndex, line, detourRatio, durationS, isBus = false }: PlannedRide,
  centre: GeoPoint,
) {
  const points = line.map((point) => flatOffset(point, centre));
  const segmentLengthsM = points.slice(1).map((point, index) => distanceBetweenM(points[index]!, point));
  const lengthM = segmentLengthsM.reduce((sum, segmentM) => sum + segmentM, 0);

  /**
   * Returns how far the point is from the path, and how far along the path. Uses the path's segment that is nearest to
   * the point.
   */
  function measureProgress(point: FlatPoint): PathProgress {
    let progress: PathProgress = { offPathM: 0, alongPathM: 0 };
    let smallestDistanceM = Number.POSITIVE_INFINITY;
    let pathToSegmentEndM = 0;
    for (const [index, segmentLengthM] of segmentLengthsM.entries()) {
      const [segmentStart, segmentEnd] = [points[index]!, points[index + 1]!];
      pathToSegmentEndM += segmentLengthM;
      const segmentDistanceM = distanceToSegmentM(point, segmentStart, segmentEnd);
      if (segmentDistanceM >= smallestDistanceM) continue;
      smallestDistanceM = segmentDistanceM;
      const toStartM = distanceBetweenM(point, segmentStart);
      const toEndM = distanceBetweenM(point, segmentEnd);
      const maxPathM = detourRatio * segmentLengthM;
      progress = {
        offPathM: distanceOutsideReachableAreaM(toStartM, toEndM, maxPathM),
        alongPathM: pathToSegmentEndM - toEndM,
      };
    }
    return progress;
  }

  const maxDetourM = (detourRatio - 1) * lengthM;
  /**
   * Radius around the first stop within which the vehicle may drive in any direction. 0 if the path is known better,
   * because it has more points than the two end stops or allows only short detours.
   */
  const startRadiusM = points.length === 2 && maxDetourM > MIN_UNKNOWN_DETOUR_M ? maxDetourM / 2 : 0;
  return {
    legIndex,
    isBus,
    start: points[0]!,
    end: points.at(-1)!,
    startRadiusM,
    hasUnknownStreets: startRadiusM > 0,
    lengthM,
    mps: lengthM / durationS,
    measureProgress,
  };
}

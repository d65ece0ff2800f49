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
  /** Distance from the nearest point that the vehicle can pass. */
  offPathM: number;
  /** Length of the path from the first stop up to there. Negative before the first stop. */
  travelledM: number;
};

export type PlannedPath = ReturnType<typeof createPlannedPath>;

const MAP_TOLERANCE_M = 25; // width of tracks and streets, plus errors of their maps
const MIN_UNKNOWN_DETOUR_M = 400; // if the vehicle may make a longer detour, its path counts as unknown

export const distanceBetweenM = ([east, north]: FlatPoint, [otherEast, otherNorth]: FlatPoint): number =>
  Math.hypot(otherEast - east, otherNorth - north);

const distanceToSegmentM = ([east, north]: FlatPoint, start: FlatPoint, end: FlatPoint): number =>
  nearestToOriginOnSegment([start[0] - east, start[1] - north], [end[0] - east, end[1] - north]).distance;

/**
 * How far a point is from the nearest one that a vehicle can pass between two stops. `toStartM` and `toEndM` are the
 * distances of the point from the stops, and `maxPathM` is the maximum length of the vehicle's path.
 */
function distanceOutsideDetourM(toStartM: number, toEndM: number, maxPathM: number): number {
  const minPathThroughPointM = toStartM + toEndM;
  return Math.max(0, (minPathThroughPointM - maxPathM) / 2 - MAP_TOLERANCE_M);
}

/** The path of a ride on a flat map in metres. All rides of a journey use the same `centre` as its origin. */
export function createPlannedPath(
  { legIndex, line, detourRatio, durationS, isBus = false }: PlannedRide,
  centre: GeoPoint,
) {
  const points = line.map((point) => flatOffset(point, centre));
  const segmentLengthsM = points.slice(1).map((point, index) => distanceBetweenM(points[index]!, point));
  const lengthM = segmentLengthsM.reduce((sum, segmentM) => sum + segmentM, 0);

  /** Measures by the segment of the path that is nearest to the point. */
  function measureProgress(point: FlatPoint): PathProgress {
    let progress: PathProgress = { offPathM: 0, travelledM: 0 };
    let nearestSegmentM = Number.POSITIVE_INFINITY;
    let pathToSegmentEndM = 0;
    for (const [index, segmentLengthM] of segmentLengthsM.entries()) {
      const [segmentStart, segmentEnd] = [points[index]!, points[index + 1]!];
      pathToSegmentEndM += segmentLengthM;
      const segmentDistanceM = distanceToSegmentM(point, segmentStart, segmentEnd);
      if (segmentDistanceM >= nearestSegmentM) continue;
      nearestSegmentM = segmentDistanceM;
      const toStartM = distanceBetweenM(point, segmentStart);
      const toEndM = distanceBetweenM(point, segmentEnd);
      progress = {
        offPathM: distanceOutsideDetourM(toStartM, toEndM, detourRatio * segmentLengthM),
        travelledM: pathToSegmentEndM - toEndM,
      };
    }
    return progress;
  }

  /**
   * Radius around the first stop within which the vehicle may drive in any direction. It is 0 unless only the two end
   * stops are known.
   */
  const maxDetourM = (detourRatio - 1) * lengthM;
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

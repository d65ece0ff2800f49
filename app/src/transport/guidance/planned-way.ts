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

/** Distance from the nearest point that the vehicle can pass, and the distance travelled up to there. */
export type PathProgress = { offPathM: number; travelledM: number };

export type PlannedPath = ReturnType<typeof createPlannedPath>;

const MAP_TOLERANCE_M = 25; // width of tracks and streets, plus errors of their maps
const MIN_UNKNOWN_DETOUR_M = 400; // above this, the path between two stops counts as unknown

export const distanceBetweenM = ([east, north]: FlatPoint, [otherEast, otherNorth]: FlatPoint): number =>
  Math.hypot(otherEast - east, otherNorth - north);

/** The path of a ride on a flat map in metres. All rides of a journey use the same `centre` as its origin. */
export function createPlannedPath(
  { legIndex, line, detourRatio, durationS, isBus = false }: PlannedRide,
  centre: GeoPoint,
) {
  const points = line.map((point) => flatOffset(point, centre));
  const segmentLengthsM = points.slice(1).map((point, index) => distanceBetweenM(points[index]!, point));
  const lengthM = segmentLengthsM.reduce((sum, segmentM) => sum + segmentM, 0);

  function measureProgress([east, north]: FlatPoint): PathProgress {
    const progress = { offPathM: 0, travelledM: 0 };
    let nearestM = Number.POSITIVE_INFINITY;
    let passedM = 0;
    let start: FlatPoint = [points[0]![0] - east, points[0]![1] - north];
    for (const [index, segmentM] of segmentLengthsM.entries()) {
      const [endEast, endNorth] = points[index + 1]!;
      const end: FlatPoint = [endEast - east, endNorth - north];
      const { distance } = nearestToOriginOnSegment(start, end);
      passedM += segmentM;
      if (distance < nearestM) {
        nearestM = distance;
        const toSegmentEndM = Math.hypot(...end);
        progress.offPathM = Math.max(
          0,
          (Math.hypot(...start) + toSegmentEndM - detourRatio * segmentM) / 2 - MAP_TOLERANCE_M,
        );
        progress.travelledM = passedM - toSegmentEndM;
      }
      start = end;
    }
    return progress;
  }

  /**
   * Radius around the first stop within which a vehicle may drive in any direction, because only its two end stops are
   * known.
   */
  const startRadiusM =
    points.length === 2 && (detourRatio - 1) * lengthM > MIN_UNKNOWN_DETOUR_M ? ((detourRatio - 1) * lengthM) / 2 : 0;
  return {
    legIndex,
    isBus,
    start: points[0]!,
    end: points.at(-1)!,
    startRadiusM,
    lengthM,
    mps: lengthM / durationS,
    measureProgress,
  };
}

import type { GeoPoint } from '../../core/geo-frame';
import { flatOffset, nearestToOriginOnSegment } from '../../flights/geo-helpers';

/** A ride of the planned journey, and the route that its vehicle takes. */
export type PlannedRide = {
  /** Index of the ride among the journey's legs. */
  legIndex: number;
  /** Points on the vehicle's route: the stops or, if it is known, the exact track. */
  routePoints: readonly GeoPoint[];
  /** The vehicle's route between two neighbouring points is at most this many times as long as the straight line. */
  maxDetourRatio: number;
  durationS: number;
  isBus?: boolean;
};

/** A point in metres east and north of an origin, which is the same for all rides and positions of a journey. */
export type FlatPoint = [eastM: number, northM: number];

/** A planned ride with its route as `FlatPoint`s. */
export type MappedRide = ReturnType<typeof createMappedRide>;

/** The straight line between two neighbouring `routePoints` of a ride. */
type Segment = {
  start: FlatPoint;
  end: FlatPoint;
  lengthM: number;
  /** Distance from the boarding stop to `end`, along the route. */
  endAlongRouteM: number;
};

export const AT_STOP_RADIUS_M = 100; // a traveller within this distance counts as being at the stop
const MAP_TOLERANCE_M = 25; // width of tracks and streets, plus errors in the map data
// If only the two ends of a route are known, the straight line between them is used instead. But if the real route may
// be longer than that line by more than this, it may run anywhere, and counts as unknown.
const MAX_KNOWN_DETOUR_M = 400;

export const distanceBetweenM = ([east, north]: FlatPoint, [otherEast, otherNorth]: FlatPoint): number =>
  Math.hypot(otherEast - east, otherNorth - north);

const distanceToSegmentM = ([east, north]: FlatPoint, { start, end }: Segment): number =>
  nearestToOriginOnSegment([start[0] - east, start[1] - north], [end[0] - east, end[1] - north]).distance;

function createSegments(points: readonly FlatPoint[]): Segment[] {
  let endAlongRouteM = 0;
  return points.slice(1).map((end, index) => {
    const start = points[index]!;
    const lengthM = distanceBetweenM(start, end);
    endAlongRouteM += lengthM;
    return { start, end, lengthM, endAlongRouteM };
  });
}

function findNearestSegment(segments: readonly Segment[], point: FlatPoint): Segment {
  let nearest = segments[0]!;
  let minDistanceM = Number.POSITIVE_INFINITY;
  for (const segment of segments) {
    const distanceM = distanceToSegmentM(point, segment);
    if (distanceM >= minDistanceM) continue;
    nearest = segment;
    minDistanceM = distanceM;
  }
  return nearest;
}

export function createMappedRide(
  { legIndex, routePoints, maxDetourRatio, durationS, isBus = false }: PlannedRide,
  origin: GeoPoint,
) {
  const points = routePoints.map((point) => flatOffset(point, origin));
  const segments = createSegments(points);
  const boardingStop = points[0]!;
  const exitStop = points.at(-1)!;
  const lengthM = segments.at(-1)!.endAlongRouteM;
  const averageMps = lengthM / durationS;
  const maxDetourM = (maxDetourRatio - 1) * lengthM;
  const isRouteKnown = points.length > 2 || maxDetourM <= MAX_KNOWN_DETOUR_M;

  /**
   * Returns the minimum distance between a point and the vehicle's route. The real distance may be larger, because the
   * exact course of the route may be unknown. 0 if the vehicle may pass the point.
   */
  function minDistanceFromRouteM(point: FlatPoint): number {
    const { start, end, lengthM: straightM } = findNearestSegment(segments, point);
    const maxRouteM = maxDetourRatio * straightM;
    const routeThroughPointM = distanceBetweenM(start, point) + distanceBetweenM(point, end);
    // A detour to a point that is d metres away from the route makes the way at most 2 d longer: d there, and d back.
    const minDistanceM = (routeThroughPointM - maxRouteM) / 2;
    return Math.max(0, minDistanceM - MAP_TOLERANCE_M);
  }

  /** Returns how far along the route a point is, counted from the boarding stop. Negative before it. */
  function distanceAlongRouteM(point: FlatPoint): number {
    const { end, endAlongRouteM } = findNearestSegment(segments, point);
    return endAlongRouteM - distanceBetweenM(point, end);
  }

  /**
   * Whether the route may lead in any direction at a point. This is the case near the boarding stop of a ride whose
   * route is unknown, because the vehicle may first drive away from the exit stop.
   */
  function isRouteDirectionUnknownAt(point: FlatPoint): boolean {
    return !isRouteKnown && distanceBetweenM(boardingStop, point) < maxDetourM / 2;
  }

  /** Returns how long the vehicle takes for a part of the ride, according to the plan. */
  const plannedMsFor = (distanceM: number): number => (1000 * distanceM) / averageMps;

  return {
    legIndex,
    isBus,
    boardingStop,
    exitStop,
    lengthM,
    isRouteKnown,
    minDistanceFromRouteM,
    distanceAlongRouteM,
    isRouteDirectionUnknownAt,
    plannedMsFor,
    durationMs: plannedMsFor(lengthM),
  };
}

import { distancesAlong, type Polyline } from '../../../core/plan';
/** A pose on a road. (dx, dz) is the unit vector of travel, `slope` the rise per metre. */
export type RoadPose = { x: number; z: number; y: number; dx: number; dz: number; slope: number };

const MIN_LENGTH_M = 0.001;
const distanceCache = new WeakMap<Polyline, number[]>();

export const createRoadPose = (): RoadPose => ({ x: 0, z: 0, y: 0, dx: 0, dz: 1, slope: 0 });

/** Returns the distance of each point along a line. Cached for each line. */
export function cachedDistances(points: Polyline): readonly number[] {
  const cached = distanceCache.get(points);
  if (cached) return cached;
  const distances = distancesAlong(points);
  distanceCache.set(points, distances);
  return distances;
}

/** Returns the index of the first point at or beyond the distance `along`, or that of the last point. */
export function findIndexAtDistance(distances: readonly number[], along: number, min = 1): number {
  let index = min;
  for (let high = distances.length - 1; index < high; ) {
    const middle = (index + high) >> 1;
    if (distances[middle] < along) index = middle + 1;
    else high = middle;
  }
  return index;
}

/** Whether the segment that ends at point `end` is too short to have a direction. */
const isTooShort = (distances: readonly number[], end: number): boolean =>
  distances[end] - distances[end - 1] < MIN_LENGTH_M;

/**
 * Returns the end index of the first segment from `firstEnd` on that has a direction. If only earlier segments have
 * one, returns the last of those.
 */
function findSegmentWithDirection(distances: readonly number[], firstEnd: number): number {
  const last = distances.length - 1;
  let end = firstEnd;
  while (end < last && isTooShort(distances, end)) end++;
  while (end > 1 && isTooShort(distances, end)) end--;
  return end;
}

/** Returns the pose at a distance along a line, clamped to its ends. Undefined for a line without length. */
export function poseAt(
  points: Polyline,
  elevations: readonly number[],
  distance: number,
  into = createRoadPose(),
): RoadPose | undefined {
  const distances = cachedDistances(points);
  const lineLength = distances[distances.length - 1];
  if (lineLength < MIN_LENGTH_M) return undefined;
  const along = Math.max(0, Math.min(lineLength, distance));
  const to = findSegmentWithDirection(distances, findIndexAtDistance(distances, along));
  const from = to - 1;
  const length = distances[to] - distances[from];
  const pastFrom = along - distances[from];
  into.dx = (points[to][0] - points[from][0]) / length;
  into.dz = (points[to][1] - points[from][1]) / length;
  into.slope = (elevations[to] - elevations[from]) / length;
  into.x = points[from][0] + into.dx * pastFrom;
  into.z = points[from][1] + into.dz * pastFrom;
  into.y = elevations[from] + into.slope * pastFrom;
  return into;
}

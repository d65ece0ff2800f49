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

/**
 * Returns the index of the first point at or beyond `distance`, or that of the last point. Searches from `firstIndex`
 * on.
 */
export function findFirstIndexAtOrAfter(distances: readonly number[], distance: number, firstIndex = 1): number {
  let index = firstIndex;
  for (let high = distances.length - 1; index < high; ) {
    const middle = (index + high) >> 1;
    if (distances[middle] < distance) index = middle + 1;
    else high = middle;
  }
  return index;
}

/** Whether the segment that ends at point `endIndex` is too short to have a direction. */
const isSegmentTooShort = (distances: readonly number[], endIndex: number): boolean =>
  distances[endIndex] - distances[endIndex - 1] < MIN_LENGTH_M;

/**
 * Finds the first segment that is long enough to have a direction, starting with the one that ends at point
 * `firstEndIndex`. If there is none, finds the last one before it. Returns the index of the segment's end point.
 */
function findEndOfLongEnoughSegment(distances: readonly number[], firstEndIndex: number): number {
  const lastIndex = distances.length - 1;
  let endIndex = firstEndIndex;
  while (endIndex < lastIndex && isSegmentTooShort(distances, endIndex)) endIndex++;
  while (endIndex > 1 && isSegmentTooShort(distances, endIndex)) endIndex--;
  return endIndex;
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
  const to = findEndOfLongEnoughSegment(distances, findFirstIndexAtOrAfter(distances, along));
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

import { distancesAlong, type Polyline } from '../../../core/plan';
/** A place on a road: (dx, dz) is the unit direction of travel, `slope` the rise for each metre of it. */
export type RoadPose = { x: number; z: number; y: number; dx: number; dz: number; slope: number };

const NO_LENGTH_M = 0.001;
const knownDistances = new WeakMap<Polyline, number[]>();

export const createRoadPose = (): RoadPose => ({ x: 0, z: 0, y: 0, dx: 0, dz: 1, slope: 0 });

/** The distances along a line, which are measured once. */
export function distancesOf(points: Polyline): readonly number[] {
  let distances = knownDistances.get(points);
  if (!distances) knownDistances.set(points, (distances = distancesAlong(points)));
  return distances;
}

/** The number of the first point that lies so far along a line, else of its last one. */
export function firstBeyond(distances: readonly number[], along: number, min = 1): number {
  let index = min;
  for (let high = distances.length - 1; index < high; ) {
    const middle = (index + high) >> 1;
    if (distances[middle] < along) index = middle + 1;
    else high = middle;
  }
  return index;
}

/** The pose so far along a line, held to its ends; none on a line without length. */
export function poseAt(
  points: Polyline,
  elevations: readonly number[],
  distance: number,
  into = createRoadPose(),
): RoadPose | undefined {
  const distances = distancesOf(points);
  const last = distances.length - 1;
  if (distances[last] < NO_LENGTH_M) return undefined;
  const along = Math.max(0, Math.min(distances[last], distance));
  let to = firstBeyond(distances, along);
  while (to < last && distances[to] - distances[to - 1] < NO_LENGTH_M) to++;
  while (to > 1 && distances[to] - distances[to - 1] < NO_LENGTH_M) to--;

  const from = to - 1;
  const length = distances[to] - distances[from];
  const gone = along - distances[from];
  into.dx = (points[to][0] - points[from][0]) / length;
  into.dz = (points[to][1] - points[from][1]) / length;
  into.slope = (elevations[to] - elevations[from]) / length;
  into.x = points[from][0] + into.dx * gone;
  into.z = points[from][1] + into.dz * gone;
  into.y = elevations[from] + into.slope * gone;
  return into;
}

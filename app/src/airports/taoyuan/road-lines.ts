import type { BufferGeometry } from 'three';
import type { RoadSegment } from '../../scene/blocks/road-surfaces';
import { buildRibbonGeometry, type PlanPoint, type Polyline } from '../../scene/blocks/surface-geometry';

const USUAL_WIDTH_M = 8;
const SAME_POINT_M = 0.001;

export function roadWidth(road: RoadSegment): number {
  return road.width ?? USUAL_WIDTH_M;
}

/** The height of the road's surface at each of its points. */
export function roadElevations({ points, elevations, height = 0 }: RoadSegment): readonly number[] {
  return elevations ?? points.map(() => height);
}

/** A line beside another one: on the side of (−dz, dx) when `distance` is positive. One distance, or one a point. */
export function offsetPolyline(points: Polyline, distance: number | readonly number[]): PlanPoint[] {
  const first = typeof distance === 'number' ? distance : distance[0];
  const width = typeof distance === 'number' ? 2 * Math.abs(distance) : distance.map((d) => 2 * Math.abs(d));
  const { array } = buildRibbonGeometry(points, width, 0).getAttribute('position');
  const line: PlanPoint[] = [];
  for (let i = first < 0 ? 3 : 0; i < array.length; i += 6) line.push([array[i], array[i + 2]]);
  return line;
}

/** A road whose lines all have one point for each of its own. */
export type RoadCourse = {
  road: RoadSegment;
  points: Polyline;
  elevations: readonly number[];
  /** How far along the road each point lies. */
  distances: readonly number[];
  /** The road's surface, `above` its elevations. */
  surface: BufferGeometry;
  /** A line along the road: `share` of its width from the middle, moved by `metres` towards the same side. */
  line(share: number, metres?: number): PlanPoint[];
};

/** Leaves out points that repeat the one before, as ribbons do. */
export function planRoadCourse(road: RoadSegment, above: number): RoadCourse {
  const heights = roadElevations(road);
  const kept = road.points.flatMap(([x, z], i) => {
    const before = road.points[i - 1];
    return !before || Math.hypot(x - before[0], z - before[1]) > SAME_POINT_M ? [i] : [];
  });
  const points = kept.map((i) => road.points[i]);
  const elevations = kept.map((i) => heights[i]);
  const widths = kept.map((i) => road.widths?.[i] ?? roadWidth(road));
  const surface = buildRibbonGeometry(
    points,
    widths,
    elevations.map((y) => y + above),
  );
  const distances = [0];
  for (let i = 1; i < points.length; i++) {
    distances.push(distances[i - 1] + Math.hypot(points[i][0] - points[i - 1][0], points[i][1] - points[i - 1][1]));
  }

  // Every line along the road bends where the surface's edges do.
  const { array: edges } = surface.getAttribute('position');
  const line = (share: number, metres = 0) =>
    points.map(([x, z], i): PlanPoint => {
      const reach = share + metres / widths[i];
      return [x + (edges[i * 6] - edges[i * 6 + 3]) * reach, z + (edges[i * 6 + 2] - edges[i * 6 + 5]) * reach];
    });
  return { road, points, elevations, distances, surface, line };
}

export function pointBetween(a: PlanPoint, b: PlanPoint, t: number): PlanPoint {
  return [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t];
}

export function between(from: number, to: number, t: number): number {
  return from + (to - from) * t;
}

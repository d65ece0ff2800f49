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
  const ribbon = buildRibbonGeometry(points, width, 0);
  const { array } = ribbon.getAttribute('position');
  const line: PlanPoint[] = [];
  for (let i = first < 0 ? 3 : 0; i < array.length; i += 6) line.push([array[i], array[i + 2]]);
  ribbon.dispose();
  return line;
}

/** A road whose lines all have one point for each of its own. */
export type RoadCourse = {
  road: RoadSegment;
  points: Polyline;
  elevations: readonly number[];
  /** How far along the road each point lies. */
  distances: readonly number[];
  /** One width, or one a point. */
  width: number | readonly number[];
  /** A line along the road: `share` of its width from the middle, moved by `metres` towards the same side. */
  line(share: number, metres?: number): PlanPoint[];
};

/** Leaves out points that repeat the one before, as ribbons do. */
export function planRoadCourse(road: RoadSegment): RoadCourse {
  const heights = roadElevations(road);
  const kept = road.points.flatMap(([x, z], i) => {
    const before = road.points[i - 1];
    return !before || Math.hypot(x - before[0], z - before[1]) > SAME_POINT_M ? [i] : [];
  });
  const { widths } = road;
  const width = widths ? kept.map((i) => widths[i]) : roadWidth(road);
  const points = kept.map((i) => road.points[i]);
  const line = (share: number, metres = 0) =>
    offsetPolyline(points, typeof width === 'number' ? share * width + metres : width.map((w) => share * w + metres));
  const distances = [0];
  for (let i = 1; i < points.length; i++) {
    distances.push(distances[i - 1] + Math.hypot(points[i][0] - points[i - 1][0], points[i][1] - points[i - 1][1]));
  }
  return { road, points, elevations: kept.map((i) => heights[i]), distances, width, line };
}

export function pointBetween(a: PlanPoint, b: PlanPoint, t: number): PlanPoint {
  return [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t];
}

export function between(from: number, to: number, t: number): number {
  return from + (to - from) * t;
}

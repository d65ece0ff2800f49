import { distance, type PlanPoint, type Polyline, ribbonCorners } from '../../../core/plan';
import type { RoadLine } from '../../../scene/blocks/roads/road-index';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';

const USUAL_WIDTH_M = 8;
const SAME_POINT_M = 0.001;

export function roadWidth(road: RoadSegment): number {
  return road.width ?? USUAL_WIDTH_M;
}

/** The height of the road's surface at each of its points. */
export function roadElevations({ points, elevations, height = 0 }: RoadSegment): readonly number[] {
  return elevations ?? points.map(() => height);
}

export const roadLine = (road: RoadSegment): RoadLine => ({
  road,
  points: road.points,
  heights: roadElevations(road),
  width: roadWidth(road),
});

/** A road whose lines all have one point for each of its own. */
export type RoadCourse = {
  road: RoadSegment;
  points: Polyline;
  elevations: readonly number[];
  /** How far along the road each point lies. */
  distances: readonly number[];
  /** The corners of the road's surface, as of a ribbon, `above` its elevations. */
  edges: Float32Array;
  /** A line along the road: `share` of its width from the middle, moved by `metres` towards the same side. */
  line(share: number, metres?: number): PlanPoint[];
};

/** Leaves out points that repeat the one before, as ribbons do. */
export function planRoadCourse(road: RoadSegment, above: number): RoadCourse {
  const heights = roadElevations(road);
  const width = roadWidth(road);
  const points: PlanPoint[] = [];
  const elevations: number[] = [];
  const surfaceHeights: number[] = [];
  const widths: number[] = [];
  const distances: number[] = [];
  for (let i = 0; i < road.points.length; i++) {
    const point = road.points[i];
    const before = i > 0 ? road.points[i - 1] : undefined;
    if (before && distance(before, point) <= SAME_POINT_M) continue;
    const last = points.length - 1;
    const step = last < 0 ? 0 : distance(points[last], point);
    distances.push(last < 0 ? 0 : distances[last] + step);
    points.push(point);
    elevations.push(heights[i]);
    surfaceHeights.push(heights[i] + above);
    widths.push(road.widths?.[i] ?? width);
  }
  const edges = ribbonCorners(points, widths, surfaceHeights);

  /** Every line along the road bends where the surface's edges do. */
  function line(share: number, metres = 0): PlanPoint[] {
    const course: PlanPoint[] = [];
    for (let i = 0, at = 0; i < points.length; i++, at += 6) {
      const reach = share + metres / widths[i];
      const x = points[i][0] + (edges[at] - edges[at + 3]) * reach;
      course.push([x, points[i][1] + (edges[at + 2] - edges[at + 5]) * reach]);
    }
    return course;
  }
  return { road, points, elevations, distances, edges, line };
}

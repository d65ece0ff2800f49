import { distance, type PlanPoint, type Polyline, ribbonCorners } from '../../../core/plan';
import type { RoadLine } from '../../../scene/blocks/roads/road-index';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';

const DEFAULT_WIDTH_M = 8;
const SAME_POINT_M = 0.001;

export function roadWidth(road: RoadSegment): number {
  return road.width ?? DEFAULT_WIDTH_M;
}

/** Returns the height of the road's surface at each of its points. */
export function roadElevations({ points, elevations, height = 0 }: RoadSegment): readonly number[] {
  return elevations ?? points.map(() => height);
}

/** Returns the course of a road's centre line, with its heights and the road's width. */
export const createRoadCourse = (road: RoadSegment): RoadLine => ({
  road,
  points: road.points,
  heights: roadElevations(road),
  width: roadWidth(road),
});

/** Whether a road runs around the roof of the parking podium. */
export const isParkingRoofRoad = ({ circulation }: RoadSegment): boolean => Boolean(circulation);

/** The geometry of a road. All arrays and lines have one entry for each of its points. */
export type RoadGeometry = {
  road: RoadSegment;
  points: Polyline;
  elevations: readonly number[];
  /** Distance of each point from the road's start, metres. */
  distances: readonly number[];
  /** Coordinates of the surface's right and left corners at each point, a little above `elevations`. */
  edgePositions: Float32Array;
  /**
   * Returns a line along the road. It runs to the right of the middle, by `roadWidthShare` of the road's width plus
   * `metresFurtherRight`. Negative values lead to the left.
   */
  offsetLine(roadWidthShare: number, metresFurtherRight?: number): PlanPoint[];
};

/** Computes a road's geometry. Points that repeat the previous one are left out. */
export function computeRoadGeometry(road: RoadSegment, above: number): RoadGeometry {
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
  const edgePositions = ribbonCorners(points, widths, surfaceHeights);

  /** Uses the edges of the drawn surface, so that the returned line bends at the same places as the surface. */
  function offsetLine(roadWidthShare: number, metresFurtherRight = 0): PlanPoint[] {
    return points.map(([x, z], i) => {
      const [rightX, rightZ] = [edgePositions[i * 6], edgePositions[i * 6 + 2]];
      const [leftX, leftZ] = [edgePositions[i * 6 + 3], edgePositions[i * 6 + 5]];
      const share = roadWidthShare + metresFurtherRight / widths[i];
      return [x + (rightX - leftX) * share, z + (rightZ - leftZ) * share];
    });
  }
  return { road, points, elevations, distances, edgePositions, offsetLine };
}

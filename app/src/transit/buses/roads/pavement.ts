import type { PlanPoint, Polyline } from '../../../core/plan';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { DrivingSurface } from '../../../scene/blocks/roads/surfaces';
import { createPlanGrid } from './grid';
import type { RoadPose } from './road-pose';

const MAX_AIRPORT_STOP_DISTANCE_M = 1400;
const SAME_LEVEL_M = 0.65;
const EDGE_SLACK = 0.00001;
const TRIANGLES_PER_SLICE = 2000;
/** Points under a coach that must lie on a road, in metres ahead of its middle and beside it. */
const POINTS_UNDER_COACH = [0, -5.9, 5.9, -3, 3].flatMap((ahead) =>
  [-1.3, 0, 1.3].map((beside) => ({ ahead, beside })),
);

/**
 * Each triangle is stored as ten numbers: one corner, the vectors from it to the corners B and C, and twice the area as
 * seen from above. These are their offsets from the triangle's first number.
 */
const OFFSET = { x: 0, y: 1, z: 2, toBx: 3, toBy: 4, toBz: 5, toCx: 6, toCy: 7, toCz: 8, doubleArea: 9 };

/**
 * Indexes the road surfaces near the airport's bus stops, so that the road's height can be found at any point there.
 */
export function* indexPavementInSlices(
  surfaces: readonly DrivingSurface[],
  airportStops: Polyline,
): SlicedBuild<Pavement> {
  /**
   * Ten numbers for each triangle, see `OFFSET`. One flat list instead of an object for each triangle, because there
   * can be 200,000.
   */
  const triangles: number[] = [];
  /** Finds the indices in `triangles` at which the triangles near a point begin. */
  const grid = createPlanGrid<number>();

  function addTriangleNearStops(positions: ArrayLike<number>, a: number, b: number, c: number): void {
    const x = positions[a];
    const z = positions[a + 2];
    const minX = Math.min(x, positions[b], positions[c]);
    const maxX = Math.max(x, positions[b], positions[c]);
    const minZ = Math.min(z, positions[b + 2], positions[c + 2]);
    const maxZ = Math.max(z, positions[b + 2], positions[c + 2]);
    const isStopNearTriangle = ([stopX, stopZ]: PlanPoint) => {
      const distanceX = Math.max(minX - stopX, 0, stopX - maxX);
      const distanceZ = Math.max(minZ - stopZ, 0, stopZ - maxZ);
      return distanceX ** 2 + distanceZ ** 2 <= MAX_AIRPORT_STOP_DISTANCE_M ** 2;
    };
    if (!airportStops.some(isStopNearTriangle)) return;
    const y = positions[a + 1];
    const bx = positions[b] - x;
    const by = positions[b + 1] - y;
    const bz = positions[b + 2] - z;
    const cx = positions[c] - x;
    const cy = positions[c + 1] - y;
    const cz = positions[c + 2] - z;
    const doubleArea = bx * cz - bz * cx;
    if (Math.abs(doubleArea) < 1e-8) return;
    grid.add(triangles.length, minX, maxX, minZ, maxZ);
    triangles.push(x, y, z, bx, by, bz, cx, cy, cz, doubleArea);
  }

  const indexed = new Set<unknown>();
  let triangleCount = 0;
  for (const { positions, index } of surfaces) {
    if (indexed.has(positions)) continue;
    indexed.add(positions);
    const corners = index?.length ?? positions.length / 3;
    const positionIndex = (corner: number) => 3 * (index ? index[corner] : corner);
    for (let i = 0; i + 2 < corners; i += 3) {
      addTriangleNearStops(positions, positionIndex(i), positionIndex(i + 1), positionIndex(i + 2));
      if (++triangleCount % TRIANGLES_PER_SLICE === 0) yield;
    }
  }

  /** Returns the height of a triangle at a point. NaN outside the triangle. */
  function triangleHeight(triangle: number, atX: number, atZ: number): number {
    const fromX = atX - triangles[triangle + OFFSET.x];
    const fromZ = atZ - triangles[triangle + OFFSET.z];
    const toBx = triangles[triangle + OFFSET.toBx];
    const toBz = triangles[triangle + OFFSET.toBz];
    const toCx = triangles[triangle + OFFSET.toCx];
    const toCz = triangles[triangle + OFFSET.toCz];
    const doubleArea = triangles[triangle + OFFSET.doubleArea];
    const towardsB = (fromX * toCz - fromZ * toCx) / doubleArea;
    const towardsC = (toBx * fromZ - toBz * fromX) / doubleArea;
    const isInside = towardsB >= -EDGE_SLACK && towardsC >= -EDGE_SLACK && towardsB + towardsC <= 1 + EDGE_SLACK;
    if (!isInside) return Number.NaN;
    const riseToB = triangles[triangle + OFFSET.toBy];
    const riseToC = triangles[triangle + OFFSET.toCy];
    return triangles[triangle + OFFSET.y] + towardsB * riseToB + towardsC * riseToC;
  }

  function findSurfaceHeight(x: number, z: number, expectedY: number): number | undefined {
    let nearestY = Infinity;
    for (const triangle of grid.at(x, z)) {
      const y = triangleHeight(triangle, x, z);
      if (Math.abs(y - expectedY) < Math.abs(nearestY - expectedY)) nearestY = y;
    }
    return Math.abs(nearestY - expectedY) <= SAME_LEVEL_M ? nearestY : undefined;
  }

  /**
   * The last triangle under each point of `POINTS_UNDER_COACH`. Tried first, because the next pose on a route is
   * mostly on the same one.
   */
  const lastTriangles: (number | undefined)[] = [];

  function isCoachOnRoad(pose: RoadPose | undefined): boolean {
    if (!pose) return false;
    return POINTS_UNDER_COACH.every(({ ahead, beside }, i) => {
      const x = pose.x + pose.dx * ahead - pose.dz * beside;
      const z = pose.z + pose.dz * ahead + pose.dx * beside;
      const y = pose.y + pose.slope * ahead;
      const isOnTriangle = (triangle: number) => Math.abs(triangleHeight(triangle, x, z) - y) <= SAME_LEVEL_M;
      const lastTriangle = lastTriangles[i];
      if (lastTriangle === undefined || !isOnTriangle(lastTriangle))
        lastTriangles[i] = grid.at(x, z).find(isOnTriangle);
      return lastTriangles[i] !== undefined;
    });
  }

  return { surface: findSurfaceHeight, supports: isCoachOnRoad };
}

export type Pavement = {
  /**
   * Returns the height of the road surface at (x, z) that is nearest to `y`. Undefined if there is none within 0.65 m.
   */
  surface(x: number, z: number, y: number): number | undefined;
  /** Whether a coach at this pose stands on roads with its whole length and width. */
  supports(pose: RoadPose | undefined): boolean;
};

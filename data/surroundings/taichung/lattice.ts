import { boundsOf, type PlanBounds, type PolygonSet } from '../../../app/src/core/plan';
import { intersectPolygons } from '../../lib/offset';
import { rectangle } from '../land-and-water';
import { STEP_M } from './extent';

const STEP = STEP_M.near;

/**
 * Cuts surfaces along the lines and diagonals of the fine grid. The terrain consists of two triangles in each cell of
 * this grid, so each piece lies on one of them and is flat.
 */
export function cutAlongTerrainTriangles(polygons: PolygonSet): PolygonSet {
  return polygons.flatMap((rings) => {
    const [minX, maxX, minZ, maxZ] = boundsOf(rings[0]);
    return cutAlongTrianglesWithin(
      [rings],
      [gridLineBefore(minX), gridLineAfter(maxX), gridLineBefore(minZ), gridLineAfter(maxZ)],
    );
  });
}

const gridLineBefore = (position: number) => Math.floor(position / STEP) * STEP;
const gridLineAfter = (position: number) => Math.ceil(position / STEP) * STEP;

/** Halves the area across its longer side until it is a single cell, and then cuts that into its two triangles. */
function cutAlongTrianglesWithin(surface: PolygonSet, bounds: PlanBounds): PolygonSet {
  if (!surface.length) return [];
  const [minX, maxX, minZ, maxZ] = bounds;
  const isSingleCell = maxX - minX <= STEP && maxZ - minZ <= STEP;
  if (isSingleCell) return cutAlongDiagonal(surface, bounds);
  return halveAlongGrid(bounds).flatMap((half) =>
    cutAlongTrianglesWithin(intersectPolygons(surface, rectangle(half)), half),
  );
}

function halveAlongGrid([minX, maxX, minZ, maxZ]: PlanBounds): PlanBounds[] {
  const middleLine = (from: number, to: number) => from + Math.floor((to - from) / STEP / 2) * STEP;
  if (maxX - minX >= maxZ - minZ) {
    const middleX = middleLine(minX, maxX);
    return [
      [minX, middleX, minZ, maxZ],
      [middleX, maxX, minZ, maxZ],
    ];
  }
  const middleZ = middleLine(minZ, maxZ);
  return [
    [minX, maxX, minZ, middleZ],
    [minX, maxX, middleZ, maxZ],
  ];
}

function cutAlongDiagonal(surface: PolygonSet, cell: PlanBounds): PolygonSet {
  const [[[a, b, c, d]]] = rectangle(cell);
  return [...intersectPolygons(surface, [[[a, b, d]]]), ...intersectPolygons(surface, [[[b, c, d]]])];
}
